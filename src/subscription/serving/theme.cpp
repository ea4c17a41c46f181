/*
 * Renders the operator's page with ctemplate. Render gets a parsed template from loadSubTemplate,
 * copies the data into a dictionary and expands the two into text. A failure is logged and gives
 * nullopt, which leaves the page to the caller. The template parsed last is kept for later
 * requests until its path or modification time differs.
 */
#include "subscription/serving/theme.h"

#include <ctemplate/template.h>
#include <ctemplate/template_cache.h>

#include "base/files/files.h"
#include "base/logging/logger.h"

namespace subscription {
namespace {

// One constant name is enough, since each Template has a cache of its own.
constexpr const char* templateKey = "page";

// Escapes every variable for the place where it stands: text, attribute, URL, script or style.
constexpr std::string_view autoEscape = R"({{%AUTOESCAPE context="HTML"}})";

void setValue(ctemplate::TemplateDictionary& dictionary, const std::string& key, const json::value& value) {
  dictionary.SetValue(key, value.is_string() ? std::string(value.get_string()) : CompactJson(value));
  // False, zero and empty text count as unset, so a template can offer an alternative: a
  // "deviceLimit" of 0 shows the section "no_deviceLimit", and 3 shows "deviceLimit".
  const bool isSet = value != false && value != 0 && value != "";
  dictionary.ShowSection(isSet ? key : "no_" + key);
}

// Each link also gets the email that belongs to it.
void fill(ctemplate::TemplateDictionary& dictionary, const json::object& data) {
  for (const auto& member : data)
    if (!member.value().is_array()) setValue(dictionary, member.key(), member.value());
  const auto links = Elements(data, "links"), emails = Elements(data, "emails");
  // Links and emails are paired by position. A subscription without links still has its owner's
  // email in the list, and the shorter length leaves that one out.
  for (std::size_t i = 0; i < std::min(links.size(), emails.size()); ++i) {
    ctemplate::TemplateDictionary& link = *dictionary.AddSectionDictionary("links");
    setValue(link, "link", links[i]);
    setValue(link, "email", emails[i]);
    setValue(*dictionary.AddSectionDictionary("emails"), "email", emails[i]);
  }
}

}  // namespace

// Requests share it through the pointer, so one that is still rendering keeps its template alive
// while another request replaces the cached one.
struct Theme::Template {
  std::filesystem::path Path;
  std::filesystem::file_time_type Modified;
  ctemplate::TemplateCache Parsed;
};

std::optional<std::string> Theme::Render(const std::string& folder, const json::object& data) {
  const auto found = loadSubTemplate(folder);
  if (!found) {
    logger::Error("sub: custom template parse failed, using default page: {}", found.error().Text);
    return std::nullopt;
  }
  if (!*found) {
    logger::Warning("sub: subThemeDir set but no usable template found, using default page: {}", folder);
    return std::nullopt;
  }
  ctemplate::TemplateDictionary dictionary(templateKey);
  fill(dictionary, data);
  std::string page;
  if ((*found)->Parsed.ExpandNoLoad(templateKey, ctemplate::DO_NOT_STRIP, &dictionary, nullptr, &page))
    return page;
  logger::Error("sub: custom template execution failed, using default page: {}", (*found)->Path.string());
  return std::nullopt;
}

Result<std::shared_ptr<Theme::Template>> Theme::loadSubTemplate(const std::filesystem::path& folder) {
  std::error_code error;
  const auto path =
      folder / (std::filesystem::exists(folder / "sub.html", error) ? "sub.html" : "index.html");
  const auto modified = std::filesystem::last_write_time(path, error);
  // A missing file ends here with null rather than an error, which lets Render tell an absent
  // template from a broken one.
  if (error) return nullptr;
  if (auto cached = cached_.Get(); cached && cached->Path == path && cached->Modified == modified)
    return cached;

  const auto loaded = std::make_shared<Template>();
  loaded->Path = path;
  // This time was taken before the file is read. If the file is edited in between, the older time
  // stays in the cache and the next request parses it again.
  loaded->Modified = modified;
  // The escaping mark has to stand at the very top of the template to take effect.
  const std::string text = std::string(autoEscape) + TRY(ReadFile(path));
  if (!loaded->Parsed.StringToTemplateCache(templateKey, text, ctemplate::DO_NOT_STRIP))
    return Fail("{}: syntax error", path.string());
  loaded->Parsed.Freeze();  // so that it never looks for a file by itself
  // Two requests may parse the same change at once; the later one's template stays, and each
  // renders with its own.
  cached_.Set(loaded);
  return loaded;
}

}  // namespace subscription
