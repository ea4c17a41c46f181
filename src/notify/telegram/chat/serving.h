// Writing to many chats.
#pragma once

#include <deque>
#include <functional>

#include "base/threads/context.h"
#include "notify/telegram/chat/actor.h"

namespace notify::telegram {

// Calls `serve` for each chat until `life` ends; who is left in the list then has not been served. A chat for
// which Telegram demands a long wait goes to the end, so that it holds up nobody. If the next must wait too,
// then the whole bot must, and that is waited for.
//
// `serve` logs its failures, but returns one that a later call may not meet. Up to `atOnce` calls run at the
// same time, on threads of their own.
void ServeAll(const Context& life, std::deque<std::int64_t>& chats,
              const std::function<Result<void>(const Recipient& to)>& serve, int atOnce = 1);

}  // namespace notify::telegram
