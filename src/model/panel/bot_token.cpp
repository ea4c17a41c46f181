/*
 * Checks the form of a bot token without asking Telegram.
 */
#include "model/panel/bot_token.h"

#include <algorithm>

bool IsBotToken(std::string_view text) {
  const auto colon = text.find(':');
  // With the colon at 3, the size must be 39, as 39 - 3 - 1 = 35. A colon at 0 would leave no
  // number.
  if (colon == text.npos || colon == 0 || text.size() - colon - 1 != 35) return false;
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
  return std::ranges::all_of(text.substr(0, colon), isDigit) &&
         std::ranges::all_of(text.substr(colon + 1),
                             [&](char c) { return isDigit(c) || isLetter(c) || c == '_' || c == '-'; });
}
