#include "notify/telegram/chat/button_list.h"

#include "base/json/json.h"
#include "base/text/unicode.h"
#include "notify/telegram/chat/limits.h"

namespace notify::telegram {
namespace {

// What is left of Telegram's limits is for the buttons that a screen adds.
constexpr std::size_t mostButtons = MostButtons - 4;
constexpr std::size_t mostBytes = MostButtonBytes - 1'000;

constexpr std::size_t longestLabel = 60;
constexpr std::size_t frame = sizeof(R"({"text":,"callback_data":},[])") - 1;

std::size_t sizeOf(const Button& button) {
  const auto quoted = [](const std::string& text) { return CompactJson(json::value(text)).size(); };
  return frame + quoted(button.Label) + quoted(button.Data);
}

}  // namespace

bool ButtonList::Add(Button button) {
  button.Label = CutText(button.Label, longestLabel);
  const std::size_t size = size_ + sizeOf(button);
  if (count_ == mostButtons || size > mostBytes) return false;
  if (count_++ % columns_ == 0) rows_.emplace_back();
  rows_.back().push_back(std::move(button));
  size_ = size;
  return true;
}

ButtonRow PageTurns(const std::string& code, std::size_t begin, std::size_t size, std::size_t count) {
  const auto turn = [&](const char* label, std::size_t to) {
    return Button{.Label = label, .Data = fmt::format("{} {}", code, to)};
  };
  ButtonRow row;
  if (begin > 0) row.push_back(turn("‹", begin - std::min(begin, size)));
  if (begin + size < count) row.push_back(turn("›", begin + size));
  return row;
}

}  // namespace notify::telegram
