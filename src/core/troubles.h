// What keeps the core, or a part of what is stored, from running. Thread-safe.
#pragma once

#include <chrono>
#include <map>
#include <mutex>

#include "core/trial/refusals.h"

namespace core {

class Troubles {
 public:
  struct Known {
    std::string Failure;  // why the core is down
    std::string HeldBack;  // why the stored configuration is
    RefusedInbounds LeftOut;
  };
  Known Read() const;

  // "" once the core runs or was stopped on purpose.
  void SetFailure(std::string reason);

  // Has no effect while an earlier reason is set.
  void AddFailure(const std::string& reason);

  // Returns the error for the caller whose configuration is held back.
  tl::unexpected<Error> HoldBack(const Error& reason);

  // Logs the inbounds that are new in the list.
  void SetLeftOut(RefusedInbounds leftOut);
  void ForgetLeftOut(const std::string& tag);

  // The inbound isn't served because another program has its port.
  void AwaitPort(const InboundConfig& inbound);

  // Returns whether one of these ports is free by now, once for each.
  bool IsPortFreeAgain();

  // Records the outcome of an attempt to run what is stored. After a success nothing is held back. Returns
  // when to try again if it has failed or left an inbound out, or 0.
  std::chrono::seconds EndUpdate(bool hasSucceeded);

 private:
  mutable std::mutex mutex_;
  Known known_;
  std::chrono::seconds retryAfter_{};
  std::map<std::string, InboundConfig> awaitingPorts_;  // by tag; without clients
};

}  // namespace core
