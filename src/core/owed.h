// What the running core is still owed, each entry with its reason. Thread-safe.
//
//   owed.Add(Debt::Comparison, "inbound 7 was changed", Owed::Soon);
//   if (owed.IsDue(Debt::Comparison)) logger::Info("compared because {}", owed.Take(Debt::Comparison));
#pragma once

#include <array>
#include <chrono>
#include <string>
#include <vector>

#include "base/threads/guarded.h"

namespace core {

enum class Debt {
  Comparison,  // the core may lack something that is stored
  Retry,  // a part of what is stored doesn't run; to be tried again as long as the core runs
  Restart,  // only another process helps, even if nothing differs
};

// When the core is to catch up with what is stored: soon is within half a minute, together with other
// changes.
enum class Haste { Soon, AtOnce };

class Owed {
 public:
  // The wait for what isn't urgent, which so is done within half a minute.
  static constexpr std::chrono::seconds Soon{25};

  // The debt is due `wait` from now, or earlier if it was owed already. There must be a reason.
  void Add(Debt debt, const std::string& reason, std::chrono::milliseconds wait);

  bool IsDue(Debt debt) const;

  void MakeAllDue();

  // Removes the debt and returns its reasons, or "" if it isn't owed.
  std::string Take(Debt debt);

 private:
  using Moment = std::chrono::steady_clock::time_point;

  struct Entry {
    std::vector<std::string> Reasons;  // empty if nothing is owed
    Moment Due;
    std::size_t More = 0;  // reasons that are not listed
  };

  Guarded<std::array<Entry, 3>> entries_;  // by Debt
};

}  // namespace core
