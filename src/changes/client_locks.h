// One lock for each client. An operation holds the locks of its clients from before it reads them until it
// has changed all their inbounds, so operations on one client take turns. A rename holds both emails.
//
// Take all that you need in one call, before any inbound's lock. A function with a Turn among its arguments
// expects the caller to hold the locks. Thread-safe.
#pragma once

#include <string>

#include "changes/turns.h"
#include "model/emails.h"

namespace changes {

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

}  // namespace changes
