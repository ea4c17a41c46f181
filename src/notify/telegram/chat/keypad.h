// A keypad of buttons for entering a number. It keeps no state: each key carries the number so far, and a
// press draws the keypad anew.
#pragma once

#include <span>

#include "notify/telegram/chat/texts.h"

namespace notify::telegram {

// Besides the digits 0 to 9.
inline constexpr std::int64_t KeypadErase = -1;
inline constexpr std::int64_t KeypadClear = -2;

// A keypad refuses values from here on.
inline constexpr std::int64_t KeypadLimit = 999'999;

// Returns the value after a press of the key.
std::int64_t UpdateNumericInput(std::int64_t current, std::int64_t key);

struct Keypad {
  // A key sends "CODE_in SUBJECT VALUE KEY", and the confirming button "CODE_c SUBJECT VALUE #STATE".
  std::string Code;

  std::string Subject;  // the client's word; "" for none
  std::string State = "";  // for which the confirming button is made; "" if that changes nothing yet
  std::string CancelData;
  std::string_view ConfirmText;  // the id of a text with the value "Num"
};

ButtonRows NumericKeypad(const Texts& texts, const Keypad& keypad, std::int64_t value);

// What follows the press of a key.
struct KeypadStep {
  std::optional<std::int64_t> Value;  // to draw the keypad with; nullopt leaves it as it is
  std::string_view Answer;  // the id of a text over the chat, or ""
};

// `numbers` are what the key sends behind its subject: the value so far and the key. A value alone opens the
// keypad.
KeypadStep PressKey(std::span<const std::string> numbers);

// What a number limits, in the units in which admins think.
enum class Limit { Addresses, Gigabytes, Days, MoreDays };

// Buttons with the usual values of a limit, one for none, and one that opens the keypad. They send what the
// keypad's confirming button sends.
ButtonRows LimitPicker(const Texts& texts, const Keypad& keypad, Limit limit,
                       std::string_view cancelText = "tgbot.buttons.cancel");

}  // namespace notify::telegram
