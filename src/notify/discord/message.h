// A message to a Discord channel. Discord refuses a message whose texts are too long, and counts their length
// in UTF-16 units: an emoji is 2.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace notify {

enum class Color { None = 0, Green = 0x2ECC71, Blue = 0x3498DB, Red = 0xE74C3C, Orange = 0xF39C12 };

struct EmbedField {
  std::string Name;
  std::string Value;
  bool Inline = false;
};

// A framed card.
struct Embed {
  std::string Title;
  std::string Description;
  notify::Color Color = Color::None;
  std::vector<EmbedField> Fields;
  std::string Footer;
  std::string Timestamp;  // RFC 3339
};

struct MessagePayload {
  std::string Content;
  std::vector<Embed> Embeds;
};

struct FileAttachment {
  std::string Filename;  // to offer it under
  std::string Path;
};

// Leaves out what is empty, and cuts a content that is too long.
std::string ToDiscordJson(const MessagePayload& payload);

// Cuts a text that is longer than `limit` units, and ends it with "..." then.
std::string TruncateUnits(std::string_view text, std::size_t limit);

// Returns a field that Discord accepts: neither name nor value is empty or too long.
EmbedField CleanField(std::string_view name, std::string_view value, bool isInline);

}  // namespace notify
