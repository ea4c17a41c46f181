// Keeps the protocol servers from dialling a relay that the core does not have yet, or that is just being
// replaced. There is one gate for each relay port. Thread-safe.
//
// A server dials:
//
//   place_ = gate.Enter(loop, inboundId, email, [this](auto& account) { connectAndLogIn(account); });
//   ...
//   place_.reset();  // logged in
//
// The core's side replaces the relay:
//
//   RelayUpdate update = TRY(gate.BeginUpdate(deadline));
//   ...  // no dial is in the middle of its login now, and new ones wait
//   std::move(update).Finish(inboundId, accounts);
#pragma once

#include <condition_variable>
#include <list>
#include <map>
#include <unordered_set>

#include "base/mutex.h"
#include "net/io/loop.h"
#include "servers/relay/udp_ports.h"

namespace servers {

class RelayUpdate;

// A dial in the gate waits until it is admitted, and is admitted until it leaves. It is admitted while no
// update is in progress, if the relay is ready, belongs to the dial's inbound and has an account for its
// client. Nothing sends an admitted dial back. So an update begins only after the last of them has left, and
// whoever dials finds the relay as the last update described it, until he has logged in.
class RelayGate {
 public:
  explicit RelayGate(std::shared_ptr<UdpPorts> ports = std::make_shared<UdpPorts>())
      : ports_(std::move(ports)) {}

  // A dial that waits or has been admitted. Destroying it takes it out of the gate; do so when the dial has
  // logged in at the relay. It belongs to the thread of its loop, and must not outlive the gate.
  class Place;

  // Calls `admitted` from the loop once the relay is ready for this inbound and has an account for the email,
  // and tells the account's name. That may never happen, so the caller needs a timeout. Returns null if too
  // many dials are waiting.
  using Admitted = std::function<void(const std::string& account)>;
  std::unique_ptr<Place> Enter(net::Loop& loop, std::int64_t inboundId, const std::string& email,
                               Admitted admitted);

  // `accountOf` returns the name of a client's account by his email. Until the first call it is the email.
  // Call it again when emails have changed.
  using AccountOf = std::function<std::string(const std::string& email)>;
  void SetAccountOf(AccountOf accountOf);

  // All relays of a core share them.
  UdpPorts& Ports() const { return *ports_; }

  // Whether the relay was ready for this inbound at the end of the last update.
  bool ReadyFor(std::int64_t inboundId) const;

  // Marks the relay as not ready. An update in progress is not disturbed, and its outcome replaces this.
  void Invalidate(std::int64_t inboundId);

  // Holds back new dials, and waits until those that were admitted have left and no other update is in
  // progress. Fails with Expired at the deadline, and leaves the gate as it was.
  Result<RelayUpdate> BeginUpdate(net::Moment deadline);

 private:
  friend class RelayUpdate;

  struct Dial {
    net::Loop& Loop;
    const std::int64_t InboundId;
    const std::string Email;
    const RelayGate::Admitted Admitted;
    bool IsAdmitted = false;
  };
  using Dials = std::list<std::shared_ptr<Dial>>;

  bool admits(const Dial& dial) const REQUIRES(mutex_);
  void admit(const std::shared_ptr<Dial>& dial) REQUIRES(mutex_);
  void admitWaiting() REQUIRES(mutex_);
  void leave(Dials::iterator place);
  void endUpdate(const std::function<void()>& change);

  const std::shared_ptr<UdpPorts> ports_;
  mutable Mutex mutex_;
  std::condition_variable changed_;  // for BeginUpdate
  Dials dials_ GUARDED_BY(mutex_);
  std::size_t waiting_ GUARDED_BY(mutex_) = 0;
  std::size_t admitted_ GUARDED_BY(mutex_) = 0;
  bool updating_ GUARDED_BY(mutex_) = false;
  bool paused_ GUARDED_BY(mutex_) = false;
  bool ready_ GUARDED_BY(mutex_) = false;
  std::int64_t inboundId_ GUARDED_BY(mutex_) = 0;
  std::unordered_set<std::string> accounts_ GUARDED_BY(mutex_);
  AccountOf accountOf_ GUARDED_BY(mutex_) = std::identity();
};

class RelayGate::Place {
 public:
  Place(RelayGate& gate, Dials::iterator place) : gate_(gate), place_(place) {}
  Place(const Place&) = delete;
  ~Place() { gate_.leave(place_); }

 private:
  RelayGate& gate_;
  const Dials::iterator place_;
};

// An update in progress. Destroying it without Finish leaves the gate's state as it was before.
class RelayUpdate {
 public:
  explicit RelayUpdate(RelayGate& gate) : gate_(&gate) {}
  RelayUpdate(RelayUpdate&& other) noexcept : gate_(std::exchange(other.gate_, nullptr)) {}
  ~RelayUpdate();

  // Ends the update. The relay now belongs to this inbound and has these accounts.
  void Finish(std::int64_t inboundId, std::vector<std::string> accounts) &&;

  // Ends the update without a usable relay. The inbound may be 0 if none is to have one.
  void FinishUnready(std::int64_t inboundId) &&;

 private:
  RelayGate* gate_;
};

// The gates of all relays. Inbounds whose relays have the same port share a gate.
class RelayGates {
 public:
  // Returns null for a port that RelayPort (model/ports.h) never returns. The gate lives as long as this
  // object.
  RelayGate* At(std::int64_t port);

  // See RelayGate.
  void SetAccountOf(const RelayGate::AccountOf& accountOf);

 private:
  Mutex mutex_;
  const std::shared_ptr<UdpPorts> ports_ = std::make_shared<UdpPorts>();
  std::map<std::int64_t, RelayGate> gates_ GUARDED_BY(mutex_);  // by port
  RelayGate::AccountOf accountOf_ GUARDED_BY(mutex_) = std::identity();
};

}  // namespace servers
