#include "servers/tuic/reply_streams.h"

namespace servers::tuic {
namespace {

constexpr std::size_t mostHeld = 256 << 10;

}  // namespace

// A message waits for a stream in `waiting_`, or for room on its own stream in `unsent_`. `held_` counts the
// bytes of both.

void ReplyStreams::Send(std::string message) {
  if (held_ + message.size() > mostHeld || (waiting_.empty() && begin(message))) return;
  held_ += message.size();
  waiting_.push_back(std::move(message));
}

void ReplyStreams::SendWaiting() {
  while (!waiting_.empty()) {
    const std::size_t size = waiting_.front().size();
    if (!begin(waiting_.front())) return;
    held_ -= size;
    waiting_.pop_front();
  }
}

// Returns false, and leaves the message, if the client allows no more streams.
bool ReplyStreams::begin(std::string& message) {
  auto stream = connection_.OpenStream(net::quic::Direction::OneWay);
  if (!stream) return false;
  held_ += message.size();
  const auto place = unsent_.insert(unsent_.end(), {std::move(stream), std::move(message)});
  place->Stream->OnChange([this, place] { proceed(place); });
  proceed(place);
  return true;
}

void ReplyStreams::proceed(std::list<Unsent>::iterator place) {
  const std::size_t taken = place->Stream->Write(place->Rest);
  place->Rest.erase(0, taken);
  held_ -= taken;
  if (!place->Rest.empty() && !place->Stream->Failure()) return;
  held_ -= place->Rest.size();
  place->Stream->CloseWrite();
  unsent_.erase(place);
}

}  // namespace servers::tuic
