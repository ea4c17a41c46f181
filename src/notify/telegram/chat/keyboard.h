// The buttons below a message, and the keyboard in place of the user's own.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace notify::telegram {

struct Button {
  std::string Label;
  std::string Data;  // what a press sends to the bot, of up to LongestButtonData

  // If set, the button has no Data: it types this search behind the bot's name, which opens the inline mode.
  std::optional<std::string> Search;
};

using ButtonRow = std::vector<Button>;
using ButtonRows = std::vector<ButtonRow>;

// Lets the user pick a Telegram user, who arrives as Message::Picked.
struct UserPicker {
  std::int64_t RequestId = 0;  // comes back with the answer
  std::string PickLabel;
  std::string CloseLabel;
};

// Takes a UserPicker away.
struct NoKeyboard {};

using Keyboard = std::variant<ButtonRows, UserPicker, NoKeyboard>;

}  // namespace notify::telegram
