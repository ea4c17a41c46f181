/*
 * Builds the button rows of a numeric keypad and of a picker with usual values, and works out what
 * a pressed key does to the number. The state travels in the buttons: NumericKeypad writes the
 * number so far and a key into each digit's data, PressKey gets both back as text, and the value
 * it returns is meant for drawing the next keypad. Picker and keypad confirm through the same
 * confirmData, so both send the same form. The value 0 stands for unlimited.
 */
#include "notify/telegram/chat/keypad.h"

#include "base/text/text.h"

namespace notify::telegram {
namespace {

using Rows = std::vector<std::vector<std::int64_t>>;

Rows usualValues(Limit limit) {
  switch (limit) {
    case Limit::Addresses: return {{1, 2}, {3, 4}, {5, 6, 7}, {8, 9, 10}};
    case Limit::Gigabytes: return {{1, 5, 10}, {20, 30, 40}, {50, 60, 80}, {100, 150, 200}};
    case Limit::Days:
    case Limit::MoreDays: return {{7, 10}, {14, 20}, {30, 90}, {180, 365}};
  }
  std::unreachable();
}

// Counts from 30 days on in months of 30 days, rounded down: 20 stays 20 days, 30 is 1 month, 90
// is 3 and 365 is 12.
std::string daysLabel(const Texts& texts, std::int64_t days) {
  if (days < 30) return fmt::format("{} {}", days, texts.Plain("tgbot.days"));
  const std::int64_t months = days / 30;
  return fmt::format("{} {}", months, texts.Plain(months == 1 ? "tgbot.month" : "tgbot.months"));
}

std::string labelOf(const Texts& texts, Limit limit, std::int64_t value) {
  switch (limit) {
    case Limit::Addresses: return std::to_string(value);
    case Limit::Gigabytes: return fmt::format("{} GB", value);
    case Limit::Days: return daysLabel(texts, value);
    case Limit::MoreDays: return texts.Plain("tgbot.add") + " " + daysLabel(texts, value);
  }
  std::unreachable();
}

// What the buttons of a keypad send between their code and the value.
std::string subjectOf(const Keypad& keypad) { return keypad.Subject.empty() ? "" : keypad.Subject + " "; }

// With the code "x", the subject "bob" and the value 30 this gives "x_c bob 30", and with the
// state "s" also " #s" at the end. Without a subject, the value follows the code directly.
std::string confirmData(const Keypad& keypad, std::int64_t value) {
  const std::string data = fmt::format("{}_c {}{}", keypad.Code, subjectOf(keypad), value);
  return keypad.State.empty() ? data : data + " #" + keypad.State;
}

}  // namespace

std::int64_t UpdateNumericInput(std::int64_t current, std::int64_t key) {
  if (key == KeypadClear) return 0;
  // The division drops the last digit: 12 becomes 1, and 5 becomes 0.
  if (key == KeypadErase) return current > 0 ? current / 10 : current;
  // Both numbers come from button data, so they are clamped before the arithmetic, which therefore
  // cannot overflow. The result may still exceed KeypadLimit, which PressKey checks.
  return std::clamp<std::int64_t>(current, 0, KeypadLimit) * 10 + std::clamp<std::int64_t>(key, 0, 9);
}

ButtonRows NumericKeypad(const Texts& texts, const Keypad& keypad, std::int64_t value) {
  const auto key = [&](std::string label, std::int64_t sent) {
    // The data holds the value before this press; PressKey applies the key to it.
    return Button{.Label = std::move(label),
                  .Data = fmt::format("{}_in {}{} {}", keypad.Code, subjectOf(keypad), value, sent)};
  };
  ButtonRows rows;
  rows.push_back({texts.MakeButton("tgbot.buttons.cancel", keypad.CancelData)});
  const std::string number = value ? std::to_string(value) : texts.Plain("tgbot.unlimited");
  rows.push_back(
      {{.Label = texts.Plain(keypad.ConfirmText, {{"Num", number}}), .Data = confirmData(keypad, value)}});
  for (std::int64_t first = 1; first < 10; first += 3)
    rows.push_back({key(std::to_string(first), first), key(std::to_string(first + 1), first + 1),
                    key(std::to_string(first + 2), first + 2)});
  rows.push_back({key("🔄", KeypadClear), key("0", 0), key("⬅️", KeypadErase)});
  return rows;
}

KeypadStep PressKey(std::span<const std::string> numbers) {
  const auto current = numbers.empty() ? std::nullopt : ParseInteger(numbers[0]);
  // Accepts one or two numbers, of which the first must parse.
  if (!current || numbers.size() > 2) return {.Answer = "tgbot.answers.errorOperation"};
  if (numbers.size() == 1) return {.Value = current};
  const auto key = ParseInteger(numbers[1]);
  // A key that does not parse leaves the value as it is, and so ends in the next line.
  const std::int64_t value = key ? UpdateNumericInput(*current, *key) : *current;
  // The keypad would look the same, as after erasing at 0, so the press gets an answer and no new
  // drawing.
  if (value == *current) return {.Answer = "tgbot.answers.successfulOperation"};
  // The limit itself is refused: 99999 and the key 9 give 999999, which fails, while the key 8
  // gives 999998, which passes.
  if (value >= KeypadLimit) return {.Answer = "tgbot.answers.errorOperation"};
  return {.Value = value};
}

ButtonRows LimitPicker(const Texts& texts, const Keypad& keypad, Limit limit, std::string_view cancelText) {
  ButtonRows rows;
  rows.push_back({texts.MakeButton(cancelText, keypad.CancelData)});
  // The custom button sends a 0 without a key, which PressKey takes as opening the keypad at 0.
  rows.push_back(
      {texts.MakeButton("tgbot.unlimited", confirmData(keypad, 0)),
       texts.MakeButton("tgbot.buttons.custom", fmt::format("{}_in {}0", keypad.Code, subjectOf(keypad)))});
  for (const auto& values : usualValues(limit)) {
    ButtonRow& row = rows.emplace_back();
    for (const std::int64_t value : values)
      row.push_back({.Label = labelOf(texts, limit, value), .Data = confirmData(keypad, value)});
  }
  return rows;
}

}  // namespace notify::telegram
