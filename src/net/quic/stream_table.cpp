// A stream is in the table until its Stream is destroyed (`Released`) and the peer has all that was written
// to it, or can't get it any more. It stands in `sending_` while it has anything to send, in `waiting_` while
// its writer would go on if the connection had room for more, and in `changed_` while its callback is due.
// `unsent_` and `sendMemory_` are the sums over the send buffers of all streams.
#include "net/quic/stream_table.h"

namespace net::quic {
namespace {

using Output = StreamState::Output;

// Unacknowledged bytes of all streams: enough for 600 Mbit/s at a round trip of 200 ms.
constexpr std::size_t mostSendMemory = 16 << 20;

// The streams that are sending share an allowance of unsent bytes.
constexpr std::size_t unsentAllowance = 1 << 20;
constexpr std::size_t smallestShare = 4 << 10;
constexpr std::size_t largestShare = 256 << 10;

std::size_t beyond(std::uint64_t limit, std::uint64_t used) { return limit > used ? limit - used : 0; }

}  // namespace

StreamState* StreamTable::Open(Direction direction) {
  const auto open =
      direction == Direction::TwoWay ? ngtcp2_conn_open_bidi_stream : ngtcp2_conn_open_uni_stream;
  std::int64_t id;
  if (!native_ || open(native_, &id, nullptr) != 0) return nullptr;
  StreamState& stream = add(id);
  stream.ReceivedAll = direction == Direction::OneWay;
  return &stream;
}

void StreamTable::Consume(StreamState& stream, std::size_t count) {
  count = std::min(count, stream.Incoming.View().size());
  if (count == 0) return;
  stream.Incoming.Consume(count);
  failIfStoppedAndRead(stream);
  if (!native_) return;
  if (!stream.Retired) ngtcp2_conn_extend_max_stream_offset(native_, stream.Id, count);
  ngtcp2_conn_extend_max_offset(native_, count);
  wake_();
}

std::size_t StreamTable::Write(StreamState& stream, std::string_view bytes) {
  if (bytes.empty() || stream.Sending != Output::Open || stream.Failure) return 0;
  const std::size_t count = std::min({bytes.size(), ownRoom(stream), commonRoom()});
  if (count > 0) {
    const std::size_t before = stream.Outgoing.Memory();
    stream.Outgoing.Append(bytes.substr(0, count));
    sendMemory_ += stream.Outgoing.Memory() - before;
    unsent_ += count;
    sending_.Join(stream);
    wake_();
  }
  stream.WantsRoom = count < bytes.size();
  offerRoom(stream);
  return count;
}

void StreamTable::CloseWrite(StreamState& stream) {
  if (stream.Sending != Output::Open || stream.Failure) return;
  stream.Sending = Output::Closing;
  sending_.Join(stream);
  wake_();
}

void StreamTable::Release(StreamState& stream) {
  // What the callback has captured may call into this table as it is destroyed, so it goes last.
  const Callback callback = std::exchange(stream.Changed, {});
  Consume(stream, stream.Incoming.View().size());
  if (!stream.Retired && !stream.ReceivedAll) ngtcp2_conn_shutdown_stream_read(native_, 0, stream.Id, 0);
  if (stream.Sending == Output::Open) {
    ngtcp2_conn_shutdown_stream_write(native_, 0, stream.Id, 0);
    abortOutput(stream);
  }
  stream.Released = true;
  removeIfDone(stream);
  wake_();
}

void StreamTable::Arrived(std::int64_t id) {
  StreamState& stream = add(id);
  if (!ngtcp2_is_bidi_stream(id)) stream.Sending = Output::Closed;
  arrived_.Join(stream);
}

void StreamTable::Received(StreamState& stream, std::string_view bytes) {
  stream.Incoming.Append(bytes);
  Report(stream);
}

void StreamTable::ReceivedAll(StreamState& stream) {
  stream.ReceivedAll = true;
  failIfStoppedAndRead(stream);
  Report(stream);
}

// The other direction goes on: a reset is also the peer's answer when this side stops reading.
void StreamTable::WasReset(StreamState& stream) {
  if (!stream.ReceivedAll) fail(stream, "the peer has reset the stream");
}

void StreamTable::WasStopped(StreamState& stream) {
  abortOutput(stream);
  failIfStoppedAndRead(stream);
  removeIfDone(stream);
}

void StreamTable::Credited(StreamState& stream) { offerRoom(stream); }

void StreamTable::Sent(StreamState& stream, std::size_t count) {
  stream.Outgoing.Sent(count);
  unsent_ -= count;
  sending_.Leave(stream);
  if (stream.Outgoing.Unsent() > 0) sending_.Join(stream);
  else if (stream.Sending == Output::Closing) stream.Sending = Output::Closed;
  offerRoom(stream);
  removeIfDone(stream);
}

void StreamTable::Acknowledged(StreamState& stream, std::size_t count) {
  if (stream.Sending == Output::Aborted) {  // the bytes were on their way by then
    stream.Undelivered -= count;
    return;
  }
  const std::size_t before = stream.Outgoing.Memory();
  stream.Outgoing.Acknowledged(count);
  sendMemory_ -= before - stream.Outgoing.Memory();
  removeIfDone(stream);
}

void StreamTable::Retire(StreamState& stream) {
  stream.Retired = true;
  // The library doesn't report when the peer stops reading, but then it closes a stream that hasn't finished.
  if (stream.Sending != Output::Closed || stream.Outgoing.Memory() > 0) WasStopped(stream);
}

void StreamTable::FailAll(const std::string& why) {
  for (auto next = streams_.begin(); next != streams_.end();) {
    StreamState& stream = *next++;
    stream.Retired = true;
    abortOutput(stream);
    fail(stream, why);
    removeIfDone(stream);
  }
}

void StreamTable::Report(StreamState& stream) {
  changed_.Join(stream);
  wake_();
}

bool StreamTable::HasNews() const { return changed_.Size() > 0 || (waiting_.Size() > 0 && commonRoom() > 0); }

// Streams that join a line meanwhile wait for the next turn. Room is offered to one stream after the other,
// so that a little of it doesn't wake thousands.
void StreamTable::Notify() {
  for (std::size_t left = waiting_.Size(); left > 0 && waiting_.Size() > 0 && commonRoom() > 0; --left) {
    StreamState& stream = *waiting_.Take();
    stream.WantsRoom = false;
    changed_.Leave(stream);
    stream.Changed.Run();
  }
  for (std::size_t left = changed_.Size(); left > 0 && changed_.Size() > 0; --left)
    changed_.Take()->Changed.Run();
}

StreamState& StreamTable::add(std::int64_t id) {
  StreamState& stream = streams_.emplace_back();
  stream.Id = id;
  stream.InTable = std::prev(streams_.end());
  ngtcp2_conn_set_stream_user_data(native_, id, &stream);
  return stream;
}

std::size_t StreamTable::share() const {
  return std::clamp(unsentAllowance / (sending_.Size() + 1), smallestShare, largestShare);
}

std::size_t StreamTable::ownRoom(const StreamState& stream) const {
  const std::uint64_t credit = ngtcp2_conn_get_max_stream_data_left(native_, stream.Id);
  return beyond(std::min<std::uint64_t>(credit, share()), stream.Outgoing.Unsent());
}

std::size_t StreamTable::commonRoom() const {
  if (!native_) return 0;
  return std::min(beyond(ngtcp2_conn_get_max_data_left(native_), unsent_),
                  beyond(mostSendMemory, sendMemory_));
}

// A writer is woken when half of its share is free, not for each packet.
void StreamTable::offerRoom(StreamState& stream) {
  if (!stream.WantsRoom || stream.Sending != Output::Open) return;
  if (stream.Outgoing.Unsent() <= share() / 2 && ownRoom(stream) > 0) waiting_.Join(stream);
}

// The library must have reset or forgotten the stream: until then it reads the buffer to retransmit.
void StreamTable::abortOutput(StreamState& stream) {
  unsent_ -= stream.Outgoing.Unsent();
  sendMemory_ -= stream.Outgoing.Memory();
  stream.Undelivered += stream.Outgoing.Unacknowledged();
  stream.Outgoing.Clear();
  stream.Sending = Output::Aborted;
  sending_.Leave(stream);
  waiting_.Leave(stream);
}

void StreamTable::fail(StreamState& stream, const std::string& why) {
  if (stream.Failure) return;
  stream.Failure = Error{why};
  Report(stream);
}

void StreamTable::failIfStoppedAndRead(StreamState& stream) {
  if (stream.Sending == Output::Aborted && stream.AtEnd())
    fail(stream, "the peer has stopped reading the stream");
}

// The peer's credit goes back here, not when the library closes the stream. That is too early for a stream
// that is still being read, and never happens to a one-way stream whose reset arrives before its first byte.
void StreamTable::removeIfDone(StreamState& stream) {
  if (!stream.Released || stream.Sending == Output::Closing || stream.Outgoing.Memory() > 0) return;
  if (!stream.Retired) ngtcp2_conn_set_stream_user_data(native_, stream.Id, nullptr);
  if (native_ && !ngtcp2_conn_is_local_stream(native_, stream.Id)) {
    if (ngtcp2_is_bidi_stream(stream.Id)) ngtcp2_conn_extend_max_streams_bidi(native_, 1);
    else ngtcp2_conn_extend_max_streams_uni(native_, 1);
    wake_();
  }
  waiting_.Leave(stream);
  changed_.Leave(stream);
  streams_.erase(stream.InTable);
}

}  // namespace net::quic
