#include "runtime/node/answer.h"

#include "base/encoding/compression.h"
#include "base/text/text.h"

namespace runtime {

using namespace std::chrono_literals;

Result<AnswerRoom> RoomForAnswer(const Context& context, std::size_t bytes) {
  constexpr std::size_t shortAnswer = 1 << 20;
  static MemoryRoom room(96 << 20);  // the panels of a process share its memory
  if (bytes <= shortAnswer) return nullptr;
  AnswerRoom share = room.Take(context, 30s, bytes);
  if (share) return share;
  TRY(context.Check());
  return FailAs(UnreadAnswer, "too many nodes report much at once");
}

Context Hurried(const Context& context, const AnswerRoom& room) {
  return room ? context.WithTimeout(5s) : context;
}

Result<NodeAnswer> Unpacked(const Context& context, net::Response answer, std::size_t longest) {
  const bool isPacked = EqualIgnoringCase(answer.GetHeader("Content-Encoding"), "gzip");
  const std::size_t size = isPacked ? GzipTextSize(answer.Body) : answer.Body.size();
  if (size > longest) return FailAs(net::TooLarge, "response body exceeds {} bytes", longest);
  AnswerRoom room = TRY(RoomForAnswer(context, size));
  if (isPacked && !answer.Body.empty()) {
    auto text = GzipDecompress(answer.Body);
    if (!text) return FailAs(UnreadAnswer, "{}", text.error().Text);
    answer.Body = *std::move(text);
  }
  return NodeAnswer{std::move(answer), std::move(room)};
}

std::size_t MostBesideAnswer(std::size_t bytes) {
  constexpr std::size_t most = 64 << 20;  // of the counters of 250,000 clients
  return std::min<std::size_t>(most, (1 << 20) + 16 * bytes);
}

}  // namespace runtime
