// What Telegram accepts in a message. Violations are errors with Telegram's own texts.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace test {

struct TelegramButton {
  std::string Label;
  std::string Data;
  std::optional<std::string> Search;  // starts an inline search instead

  bool operator==(const TelegramButton&) const = default;
};

struct TelegramKeyboard {
  std::vector<std::vector<TelegramButton>> Buttons;  // below the message
  json::value Reply;  // what replaces the user's keyboard, or null

  bool operator==(const TelegramKeyboard&) const = default;
};

// What a user sees of a text: cleaned, without tags, and the tags as "b", "code" ... with their place.
struct TelegramText {
  std::string Text;
  std::vector<std::string> Formats;

  bool operator==(const TelegramText&) const = default;
};

// Checks text, tags, their number, and the length, of which `limit` UTF-16 units are allowed.
Result<TelegramText> ReadTelegramText(std::string_view text, bool isHtml, std::size_t limit);

Result<TelegramKeyboard> ReadTelegramKeyboard(const json::value& markup);

// Fails unless the bytes are a picture that Telegram shows as a photo.
Result<void> CheckTelegramPhoto(std::string_view bytes);

std::size_t Utf16Length(std::string_view text);

}  // namespace test
