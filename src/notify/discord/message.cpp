/*
 * Builds the JSON body of a message and shortens texts to Discord's limits. ToDiscordJson cuts the
 * content alone and writes embeds as they are, so whoever fills an embed must bound its texts
 * first: fields with CleanField, others with TruncateUnits.
 */
#include "notify/discord/message.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "base/text/unicode.h"

namespace notify {
namespace {

constexpr std::size_t longestContent = 2000;
constexpr std::size_t longestName = 256;
constexpr std::size_t longestValue = 1024;
// Plain ASCII, so its size in bytes is also its length in units.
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

// Discord refuses an empty name or value, so a blank text becomes "-".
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

std::string TruncateUnits(std::string_view text, std::size_t limit) {
  if (CountUnits(text) <= limit) return std::string(text);
  // Makes room for the mark: a limit of 2000 leaves 1997 units of text. The limit must be at least
  // 3, or the unsigned subtraction wraps around.
  return CutText(text, limit - mark.size()).append(mark);
}

EmbedField CleanField(std::string_view name, std::string_view value, bool isInline) {
  return {filled(name, longestName), filled(value, longestValue), isInline};
}

}  // namespace notify
