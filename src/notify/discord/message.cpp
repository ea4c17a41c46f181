#include "notify/discord/message.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "base/text/unicode.h"

namespace notify {
namespace {

constexpr std::size_t longestContent = 2000;
constexpr std::size_t longestName = 256;
constexpr std::size_t longestValue = 1024;
constexpr std::string_view mark = "...";

json::object toJson(const EmbedField& field) {
  json::object object{{"name", field.Name}, {"value", field.Value}};
  if (field.Inline) object["inline"] = true;
  return object;
}

json::object toJson(const Embed& embed) {
  json::object object;
  SetIfGiven(object, "title", embed.Title);
  SetIfGiven(object, "description", embed.Description);
  if (embed.Color != Color::None) object["color"] = static_cast<int>(embed.Color);
  if (!embed.Fields.empty()) {
    json::array fields;
    for (const EmbedField& field : embed.Fields) fields.push_back(toJson(field));
    object["fields"] = std::move(fields);
  }
  if (!embed.Footer.empty()) object["footer"] = json::object{{"text", embed.Footer}};
  SetIfGiven(object, "timestamp", embed.Timestamp);
  return object;
}

struct Character {
  std::string_view Text;
  std::size_t Units = 1;
};

// An invalid byte is shown as U+FFFD.
Character firstOf(std::string_view text) {
  const std::size_t size = CharacterSize(text);
  return {text.substr(0, std::max<std::size_t>(size, 1)), size == 4 ? 2u : 1u};
}

std::string filled(std::string_view text, std::size_t limit) {
  const std::string trimmed = Trim(text);
  return trimmed.empty() ? "-" : TruncateUnits(trimmed, limit);
}

}  // namespace

std::string ToDiscordJson(const MessagePayload& payload) {
  json::object object;
  SetIfGiven(object, "content", TruncateUnits(payload.Content, longestContent));
  if (!payload.Embeds.empty()) {
    json::array embeds;
    for (const Embed& embed : payload.Embeds) embeds.push_back(toJson(embed));
    object["embeds"] = std::move(embeds);
  }
  return CompactJson(object);
}

std::size_t DiscordLength(std::string_view text) {
  std::size_t units = 0;
  while (!text.empty()) {
    const Character next = firstOf(text);
    units += next.Units;
    text.remove_prefix(next.Text.size());
  }
  return units;
}

std::string TruncateUnits(std::string_view text, std::size_t limit) {
  if (DiscordLength(text) <= limit) return std::string(text);
  const bool marked = limit > mark.size();
  std::size_t room = marked ? limit - mark.size() : limit;
  std::size_t size = 0;
  while (size < text.size()) {
    const Character next = firstOf(text.substr(size));
    if (next.Units > room) break;
    room -= next.Units;
    size += next.Text.size();
  }
  return std::string(text.substr(0, size)).append(marked ? mark : "");
}

EmbedField CleanField(std::string_view name, std::string_view value, bool isInline) {
  return {filled(name, longestName), filled(value, longestValue), isInline};
}

}  // namespace notify
