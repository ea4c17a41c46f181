// The streams of one connection: their buffers, their flow control, and whose turn it is to send. Internal to
// net/quic.
//
// Write takes only bytes for which the peer has given credit. So a stream whose reader stalls holds no memory
// here, and whatever is queued can be sent.
#pragma once

#include "net/io/callback.h"
#include "net/quic/buffers.h"
#include "net/quic/library.h"
#include "net/quic/line.h"
#include "net/quic/terms.h"

namespace net::quic {

struct StreamState {
  enum class Output {
    Open,
    Closing,  // the end is yet to be sent
    Closed,  // the end was sent, or this side can't send at all
    Aborted,
  };

  std::int64_t Id = 0;
  ReceiveBuffer Incoming;
  SendBuffer Outgoing;
  Output Sending = Output::Open;
  std::size_t Undelivered = 0;  // bytes, when the output was aborted
  bool ReceivedAll = false;
  bool WantsRoom = false;  // the last Write was cut short
  bool Retired = false;  // the library has forgotten the stream
  bool Released = false;  // its Stream is destroyed
  std::optional<Error> Failure;
  Callback Changed;

  std::list<StreamState>::iterator InTable;
  LinePlace InArrived, InSending, InWaiting, InChanged;

  bool AtEnd() const { return ReceivedAll && Incoming.View().empty(); }
  bool EndsWithNext() const {
    return Sending == Output::Closing && Outgoing.Next().size() == Outgoing.Unsent();
  }
};

class StreamTable {
 public:
  // `wake` asks the connection for a turn, in which it calls Notify and sends.
  explicit StreamTable(std::function<void()> wake) : wake_(std::move(wake)) {}

  // Sets the library's connection, or null when it is gone.
  void Attach(ngtcp2_conn* native) { native_ = native; }

  // For Connection and Stream, which have the contracts.
  StreamState* Accept() { return arrived_.Take(); }
  StreamState* Open(Direction direction);
  void Consume(StreamState& stream, std::size_t count);
  std::size_t Write(StreamState& stream, std::string_view bytes);
  void CloseWrite(StreamState& stream);
  void Release(StreamState& stream);

  // What the library reports. A released stream may be destroyed by these calls.
  void Arrived(std::int64_t id);
  void Received(StreamState& stream, std::string_view bytes);
  void ReceivedAll(StreamState& stream);
  void WasReset(StreamState& stream);
  void WasStopped(StreamState& stream);
  void Credited(StreamState& stream);
  void Sent(StreamState& stream, std::size_t count);
  void Acknowledged(StreamState& stream, std::size_t count);
  void Retire(StreamState& stream);

  // Fails all streams, after the library has forgotten them.
  void FailAll(const std::string& why);

  // The stream whose turn it is, or null if none has anything to send.
  StreamState* NextToSend() { return sending_.First(); }

  // Has the stream's callback run by the next Notify.
  void Report(StreamState& stream);

  // Whether Notify has anything to do.
  bool HasNews() const;

  // Runs the callbacks of the streams that have changed. Never call it from inside the library.
  void Notify();

  // The bytes that the streams take without their buffers.
  std::size_t Memory() const { return streams_.size() * sizeof(StreamState); }

 private:
  StreamState& add(std::int64_t id);
  std::size_t share() const;
  std::size_t ownRoom(const StreamState& stream) const;
  std::size_t commonRoom() const;
  void offerRoom(StreamState& stream);
  void abortOutput(StreamState& stream);
  void fail(StreamState& stream, const std::string& why);
  void failIfStoppedAndRead(StreamState& stream);
  void removeIfDone(StreamState& stream);

  const std::function<void()> wake_;
  ngtcp2_conn* native_ = nullptr;
  std::list<StreamState> streams_;
  Line<StreamState, &StreamState::InArrived> arrived_;  // not accepted yet
  Line<StreamState, &StreamState::InSending> sending_;
  Line<StreamState, &StreamState::InWaiting> waiting_;  // for common room alone
  Line<StreamState, &StreamState::InChanged> changed_;
  std::size_t unsent_ = 0;  // of all send buffers
  std::size_t sendMemory_ = 0;  // of all send buffers
};

}  // namespace net::quic
