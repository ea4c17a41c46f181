#include "subscription/clash/members.h"

#include "base/text.h"

namespace subscription::clash {

const json::value& FirstOf(const json::value& parent, std::string_view key) {
  static const json::value missing;
  const auto elements = Elements(parent, key);
  return elements.empty() ? missing : elements.front();
}

std::vector<std::string> TextsOf(const json::value& value) {
  if (value.is_string()) return CommaList(value.get_string());
  std::vector<std::string> texts;
  if (value.is_array())
    for (const json::value& element : value.get_array())
      if (element.is_string() && !element.get_string().empty()) texts.emplace_back(element.get_string());
  return texts;
}

std::int64_t IntegerOf(const json::value& value) {
  if (value.is_string()) return ParseInteger(value.get_string()).value_or(0);
  return value.is_number() ? static_cast<std::int64_t>(std::clamp(value.to_number<double>(), -1e18, 1e18))
                           : 0;
}

void Put(json::object& map, std::string_view key, std::string_view text) {
  if (!text.empty()) map[key] = text;
}

void PutList(json::object& map, std::string_view key, const std::vector<std::string>& texts) {
  if (!texts.empty()) map[key] = json::array(texts.begin(), texts.end());
}

void PutMap(json::object& map, std::string_view key, json::object value) {
  if (!value.empty()) map[key] = std::move(value);
}

void PutTexts(json::object& map, const json::value& source, std::span<const Renamed> keys) {
  for (const Renamed& key : keys) Put(map, key.Clash, FindText(source, key.Core));
}

}  // namespace subscription::clash
