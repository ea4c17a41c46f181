/*
 * Gives the owner of a stream its handle: changes go through the shared StreamTable, while simple
 * questions are answered from the StreamState. The table owns that state and keeps it at least
 * until the destructor releases it.
 */
#include "net/quic/stream.h"

#include "net/quic/stream_table.h"

namespace net::quic {

Stream::Stream(std::shared_ptr<StreamTable> table, StreamState& state)
    : table_(std::move(table)), state_(state) {}

Stream::~Stream() { table_->Release(state_); }

Direction Stream::Direction() const {
  return ngtcp2_is_bidi_stream(state_.Id) ? Direction::TwoWay : Direction::OneWay;
}

void Stream::OnChange(std::function<void()> changed) {
  state_.Changed = Callback(std::move(changed));
  // Report only puts the stream in line; the callback runs at the next Notify.
  if (!Peek().empty() || AtEnd() || state_.Failure) table_->Report(state_);
}

std::string_view Stream::Peek() { return state_.Incoming.View(); }

void Stream::Consume(std::size_t count) { table_->Consume(state_, count); }

bool Stream::AtEnd() const { return state_.AtEnd(); }

std::size_t Stream::Write(std::string_view bytes) { return table_->Write(state_, bytes); }

// When the output is aborted, the buffer's unacknowledged count moves to the field, so 300 + 0
// stays 300.
std::size_t Stream::Undelivered() const { return state_.Undelivered + state_.Outgoing.Unacknowledged(); }

void Stream::CloseWrite() { table_->CloseWrite(state_); }

std::optional<Error> Stream::Failure() const { return state_.Failure; }

}  // namespace net::quic
