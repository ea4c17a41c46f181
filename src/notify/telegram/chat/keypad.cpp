#include "notify/telegram/chat/keypad.h"

namespace notify::telegram {

std::int64_t UpdateNumericInput(std::int64_t current, std::int64_t key) {
  if (key == KeypadClear) return 0;
  if (key == KeypadErase) return current > 0 ? current / 10 : current;
  return std::clamp<std::int64_t>(current, 0, KeypadLimit) * 10 + std::clamp<std::int64_t>(key, 0, 9);
}

ButtonRows NumericKeypad(const Texts& texts, const Keypad& keypad, std::int64_t value) {
  const std::string subject = keypad.Subject.empty() ? "" : keypad.Subject + " ";
  const auto key = [&](std::string label, std::int64_t sent) {
    return Button{.Label = std::move(label),
                  .Data = fmt::format("{}_in {}{} {}", keypad.Code, subject, value, sent)};
  };
  ButtonRows rows;
  rows.push_back({texts.MakeButton("tgbot.buttons.cancel", keypad.CancelData)});
  rows.push_back({{.Label = texts.Plain(keypad.ConfirmText, {{"Num", std::to_string(value)}}),
                   .Data = fmt::format("{}_c {}{}", keypad.Code, subject, value)}});
  for (std::int64_t first = 1; first < 10; first += 3)
    rows.push_back({key(std::to_string(first), first), key(std::to_string(first + 1), first + 1),
                    key(std::to_string(first + 2), first + 2)});
  rows.push_back({key("🔄", KeypadClear), key("0", 0), key("⬅️", KeypadErase)});
  return rows;
}

}  // namespace notify::telegram
