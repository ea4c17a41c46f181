// What keeps the core, or a part of what is stored, from running. Thread-safe.
#pragma once

#include <chrono>

#include "base/mutex.h"
#include "core/trial/refusals.h"

namespace core {

class Troubles {
 public:
  struct Known {
    std::string Failure;  // why the core is down
    std::string HeldBack;  // why the stored configuration doesn't run
    RefusedInbounds LeftOut;
  };
  Known Read() const;

  // Records why the core is down: "" once it runs or was stopped on purpose.
  void SetFailure(std::string reason);

  // Like SetFailure, but an earlier reason stays.
  void AddFailure(const std::string& reason);

  // Records why the stored configuration doesn't run. Returns the error for whoever has stored it.
  tl::unexpected<Error> HoldBack(const Error& reason);

  // Logs the inbounds that are new in the list.
  void SetLeftOut(RefusedInbounds leftOut);
  void ForgetLeftOut(std::int64_t inboundId);

  // Records that the inbound isn't served because another program has its port.
  void AwaitPort(const InboundConfig& inbound);

  // Returns whether a port that an inbound waits for is free by now, once for each inbound.
  bool IsPortFreeAgain();

  // Records the outcome of an attempt to run what is stored. After a success nothing is held back. Returns
  // when to try again if it has failed or left an inbound out, or 0.
  std::chrono::seconds EndUpdate(bool hasSucceeded);

 private:
  mutable Mutex mutex_;
  Known known_ GUARDED_BY(mutex_);
  std::chrono::seconds retryAfter_ GUARDED_BY(mutex_){};
  std::vector<InboundConfig> awaitingPorts_ GUARDED_BY(mutex_);  // without clients
};

}  // namespace core
