// A keypad of buttons for entering a number. It keeps no state: each key carries the number so far, and a
// press draws the keypad anew.
#pragma once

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
  std::string
      Code;  // a key sends "CODE_in SUBJECT VALUE KEY", and the confirming button "CODE_c SUBJECT VALUE"
  std::string Subject;  // the client's email; "" for none
  std::string CancelData;
  std::string_view ConfirmText;  // the id of a text with the value "Num"
};

ButtonRows NumericKeypad(const Texts& texts, const Keypad& keypad, std::int64_t value);

}  // namespace notify::telegram
