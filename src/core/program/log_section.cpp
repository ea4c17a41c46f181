#include "core/program/log_section.h"

#include <arpa/inet.h>

#include "base/text/text.h"

namespace core {
namespace {

// The core ignores the letter case of keys, and the last one counts.
std::string take(json::object& section, std::string_view key) {
  std::string text;
  json::object rest;
  for (auto& [name, value] : section) {
    if (!EqualIgnoringCase(name, key)) rest[name] = std::move(value);
    else if (value.is_string()) text = value.get_string();
  }
  section = std::move(rest);
  return text;
}

LogTarget targetFor(const std::string& path) {
  if (path == "none") return {};
  // The core's own standard output is a pipe to the panel.
  if (path.empty() || path == "/dev/stdout" || path == "/dev/stderr") return {LogTarget::Console, ""};
  return {LogTarget::File, path};
}

std::optional<int> readBits(std::string_view text) {
  if (text.starts_with('/')) text.remove_prefix(1);
  const auto bits = ParseInteger(text);
  if (!text.empty() && (!bits || *bits < 0 || *bits > 128)) return std::nullopt;
  return text.empty() ? 0 : static_cast<int>(*bits);
}

std::string mask4(std::string_view address, int bits) {
  if (bits == 32) return std::string(address);
  if (bits == 0) return "[Masked IPv4]";
  std::vector<std::string> parts = Split(address, '.');
  for (std::size_t i = static_cast<std::size_t>(bits) / 8; i < parts.size(); ++i) parts[i] = "*";
  return Join(parts, ".");
}

std::string mask6(std::string_view address, int bits) {
  if (bits == 0) return "Masked IPv6";
  unsigned char bytes[16];
  if (bits == 128 || ::inet_pton(AF_INET6, std::string(address).c_str(), bytes) != 1)
    return std::string(address);
  for (int bit = bits; bit < 128; ++bit) bytes[bit / 8] &= static_cast<unsigned char>(~(0x80 >> bit % 8));
  char text[INET6_ADDRSTRLEN] = "";
  ::inet_ntop(AF_INET6, bytes, text, sizeof text);
  return fmt::format("{}/{}", text, bits);
}

}  // namespace

bool BeginsWithTime(std::string_view record) {
  constexpr std::string_view format = "0000/00/00 00:00:00.000000 ";
  static_assert(format.size() == TimeLength);
  return std::ranges::equal(record.substr(0, TimeLength), format,
                            [](char c, char like) { return like == '0' ? c >= '0' && c <= '9' : c == like; });
}

AddressMask::AddressMask(int bits4, int bits6)
    : bits4_(bits4),
      bits6_(bits6),
      v4_(Pattern::Compile(R"((?:\d{1,3}\.){3}\d{1,3})").value()),
      v6_(Pattern::Compile("(?:[0-9A-Fa-f]{0,4}:[0-9A-Fa-f]{0,4}){2,7}").value()) {}

std::optional<AddressMask> AddressMask::Read(std::string_view setting) {
  if (setting == "half") return AddressMask(16, 32);
  if (setting == "quarter") return AddressMask(8, 16);
  if (setting == "full") return AddressMask(0, 0);
  const std::vector<std::string> parts = Split(setting, '+');
  const auto bits4 = readBits(parts[0]);
  const auto bits6 = readBits(parts.size() > 1 ? parts[1] : "");
  if (!bits4 || !bits6 || *bits4 > 32 || *bits4 % 8 != 0) return std::nullopt;
  return AddressMask(*bits4, *bits6);
}

std::string AddressMask::Apply(std::string_view line) const {
  if (!BeginsWithTime(line)) return std::string(line);
  std::string masked =
      v4_.Replace(line.substr(TimeLength), [&](std::string_view address) { return mask4(address, bits4_); });
  masked = v6_.Replace(masked, [&](std::string_view address) { return mask6(address, bits6_); });
  return masked.insert(0, line.substr(0, TimeLength));
}

LogSection::LogSection(std::string_view text) {
  const auto section = ParseJsonObject(text);
  if (!section) {  // the core's defaults for a missing section
    Error.Is = LogTarget::Console;
    return;
  }
  rest_ = *section;
  Access = targetFor(take(rest_, "access"));
  Error = targetFor(take(rest_, "error"));
  Mask = take(rest_, "maskAddress");
  std::string level = take(rest_, "loglevel");
  if (EqualIgnoringCase(level, "none")) Access = Error = {};
  else if (!level.empty()) rest_["loglevel"] = level;
  // The access log has the DNS queries, too.
  if (Access.Is == LogTarget::None) take(rest_, "dnsLog");
}

std::string LogSection::ForCore() const {
  json::object section = rest_;
  section["access"] = "";
  section["error"] = Error.Is == LogTarget::None ? "none" : "";
  return CompactJson(section);
}

std::string WithoutLogFiles(const std::string& section) {
  auto tried = ParseJsonObject(section);
  if (!tried) return section;
  for (const char* key : {"access", "error"}) {
    take(*tried, key);
    (*tried)[key] = "none";
  }
  return CompactJson(*tried);
}

}  // namespace core
