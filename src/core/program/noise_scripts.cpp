/*
 * Parses a handler's JSON, walks down through streamSettings and finalmask to the list udp, and
 * rewrites the script of the noise masks in it. Each step down gives null if its member is
 * missing, so a handler of another shape falls through and comes back as it was.
 */
#include <filesystem>

#include "base/text/text.h"
#include "core/program/loader.h"

namespace core {
namespace {

std::string childLuaScriptPath(std::string_view path, const std::string& binFolder) {
  std::error_code failure;
  // A script found from the working directory wins over one in `binFolder`. With `failure` passed,
  // a path that can't be examined counts as missing instead of throwing.
  if (path.empty() || path.starts_with('/') || std::filesystem::exists(path, failure))
    return std::string(path);
  const std::filesystem::path candidate = std::filesystem::absolute(binFolder, failure) / path;
  return std::filesystem::exists(candidate, failure) ? candidate.string() : std::string(path);
}

bool localize(json::value& mask, const std::string& binFolder) {
  json::object* settings = FindObject(mask, "settings");
  if (!settings || !EqualIgnoringCase(FindText(mask, "type"), "noise")) return false;
  const std::string script(FindText(*settings, "script"));
  const std::string path = childLuaScriptPath(script, binFolder);
  if (path == script) return false;
  (*settings)["script"] = path;
  return true;
}

}  // namespace

RawJson LocalizeNoiseScripts(const RawJson& handler, const std::string& binFolder) {
  if (!handler.Text.contains("\"script\"")) return handler;
  Result<json::value> document = ParseJson(handler.Text);
  json::object* stream = document ? FindObject(*document, "streamSettings") : nullptr;
  json::object* finalmask = stream ? FindObject(*stream, "finalmask") : nullptr;
  json::array* masks = finalmask ? FindArray(*finalmask, "udp") : nullptr;
  bool changed = false;
  if (masks)
    for (json::value& mask : *masks) changed |= localize(mask, binFolder);
  // Only a changed document is written anew, so other handlers keep their exact text.
  return changed ? RawJson{CompactJson(*document)} : handler;
}

}  // namespace core
