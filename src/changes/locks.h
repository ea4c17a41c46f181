// One lock for each client, and one for each inbound. Take all that you need of one kind in one call: first
// the clients, then the inbounds, and none inside a write. A function with a Turn among its arguments expects
// the caller to hold the locks. Thread-safe.
#pragma once

#include <cstdint>
#include <string>

#include "changes/turns.h"
#include "model/emails.h"

namespace changes {

// An operation holds the locks of its clients from before it reads them until it has changed all their
// inbounds, so operations on one client take turns. A rename holds both emails.
class ClientLocks {
 public:
  using Turn = Turns<std::string, LockRank::Client>::Turn;

  // The clients need not exist. Emails that differ only in letter case or outer blanks share a lock.
  Turn LockClients(std::vector<std::string> emails) {
    for (std::string& email : emails) email = FoldedEmail(email);
    return turns_.Take(emails);
  }

  // For an operation that learns only in its write which clients it changes. Hold it briefly.
  Turn LockAllClients() { return turns_.TakeAll(); }

 private:
  Turns<std::string, LockRank::Client> turns_;
};

// Code that changes an inbound or its clients holds the inbound's lock from before it reads it until the
// change is applied. So changes never interleave, and they reach the servers in the order of their commits.
class InboundLocks {
 public:
  using Turn = Turns<std::int64_t, LockRank::Inbound>::Turn;

  Turn LockInbound(std::int64_t inboundId) { return turns_.Take({inboundId}); }
  Turn LockInbounds(const std::vector<std::int64_t>& inboundIds) { return turns_.Take(inboundIds); }

  // For the charge, which changes the core without these locks: call it after the commit and before telling
  // the core. A change of the inbound that is under way may still send the core something older, so `catchUp`
  // runs when that change ends. It must not block.
  void Overtake(std::int64_t inboundId, std::function<void()> catchUp) {
    turns_.IfHeldOnRelease(inboundId, std::move(catchUp));
  }

 private:
  Turns<std::int64_t, LockRank::Inbound> turns_;
};

}  // namespace changes
