// What nodes answer, and the memory for it. All of them together have little more than one of the longest
// takes: what is made of an answer is several times as long.
#pragma once

#include "base/json/json.h"
#include "base/limits/memory_room.h"
#include "net/http_client.h"

namespace runtime {

// Whoever keeps a long answer, or most of what it holds, keeps its room as long. Null for a short one.
using AnswerRoom = MemoryRoom::Share;

struct NodeAnswer : net::Response {
  AnswerRoom Room;
};

struct NodeJson : RawJson {
  AnswerRoom Room;
};

// The node has answered, but the answer is damaged or there is no room for it.
inline constexpr ErrorKind UnreadAnswer;

// Waits until others leave enough memory for an answer of so many bytes, but no longer than half a minute.
Result<AnswerRoom> RoomForAnswer(const Context& context, std::size_t bytes);

// Returns the context for calls of a node by those who keep this room. They end soon, as others may need it.
Context Hurried(const Context& context, const AnswerRoom& room);

// Unpacks the answer of a node that has packed it. Fails with net::TooLarge if it is longer than `longest`.
Result<NodeAnswer> Unpacked(const Context& context, net::Response answer, std::size_t longest);

// Returns what reading an answer of so many bytes may take beside its text, or a hacked node would use up its
// master's memory: "[{},{},{}]" is short, but the records that are made of it aren't.
std::size_t MostBesideAnswer(std::size_t bytes);

}  // namespace runtime
