// Sessions, which are the keys that one handshake yields, and the indices by which messages name them.
#pragma once

#include "base/flat_map.h"
#include "net/wireguard/noise.h"
#include "net/wireguard/random.h"
#include "net/wireguard/replay_window.h"
#include "net/wireguard/timers.h"

namespace net::wireguard {

using IndexTable = FlatMap<std::uint32_t, Peer*>;

// A random number that leads to a peer for as long as the object lives. The table must outlive it.
class Index {
 public:
  Index(IndexTable& table, Peer& peer, Random& random);
  Index(Index&& other) noexcept : table_(std::exchange(other.table_, nullptr)), number_(other.number_) {}
  ~Index();

  std::uint32_t Number() const { return number_; }

 private:
  IndexTable* table_;
  std::uint32_t number_ = 0;
};

enum class Role { Initiator, Responder };

struct Session {
  wireguard::Role Role;
  Moment Began;
  Index Own;
  std::uint32_t RemoteIndex;
  SessionKeys Keys;
  std::uint64_t NextCounter = 0;
  bool RenewalBegun = false;  // data was received shortly before the session expires
  ReplayWindow Received;
};

// The sessions of one peer: the current one, the one before it for messages that are still on their way, and
// one that the initiator has not used yet.
class Sessions {
 public:
  // The session to send with, or null. It may have expired.
  Session* Current() const { return current_.get(); }

  // Returns null if none has this index.
  Session* Find(std::uint32_t index) const;

  // An initiator's session becomes the current one at once, a responder's only through Confirm.
  void Add(std::unique_ptr<Session> session);

  // Call it when a message was received with `session`. Returns true if that makes it the current one.
  bool Confirm(const Session& session);

  void Clear() { *this = {}; }

 private:
  std::unique_ptr<Session> previous_;
  std::unique_ptr<Session> current_;
  std::unique_ptr<Session> unconfirmed_;
};

}  // namespace net::wireguard
