// What Telegram takes, all in one place: it refuses a message that goes beyond any of this. Lengths of texts
// are in visible characters, as VisibleLength counts them.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>

namespace notify::telegram {

inline constexpr std::size_t LongestMessage = 4096;
inline constexpr std::size_t LongestCaption = 1024;  // below a picture or document
inline constexpr std::size_t LongestPopup = 200;  // the answer to a press, over the chat
inline constexpr std::size_t MostTags = 100;  // in one text

inline constexpr std::size_t MostButtons = 100;  // below one message
inline constexpr std::size_t MostButtonBytes = 10'000;  // for all buttons of a message, as JSON
inline constexpr std::size_t LongestButtonData = 64;  // bytes

inline constexpr std::int64_t MostResults = 50;  // of a search, in one answer
inline constexpr std::size_t LongestResultId = 64;  // bytes
inline constexpr std::size_t LongestStartParameter = 64;  // of a link to the bot

// Telegram takes about 30 messages a second from a bot. Who writes to many chats lets so much time pass
// between the beginnings of two messages, and leaves some room to others.
inline constexpr std::chrono::milliseconds TimePerMessage(45);

}  // namespace notify::telegram
