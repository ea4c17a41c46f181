// What happened to the running core beside its recorded configuration. A client that came and went live is in
// neither that one nor the next, and one that went live and is back in the tables is in both: comparing the
// two would find nothing to do.
//
//   const LiveChanges changes = notes.Read();  // first, so that the configuration knows of them all
//   const Config next = TRY(builder.GetXrayConfig());
//   ...  // from changes.Compare(recorded, next).Running to next
//   notes.Settle(changes);
#pragma once

#include <map>
#include <mutex>

#include "core/live/diff.h"

namespace core {

// An inbound, or one of its users.
struct LiveSubject {
  std::string Tag;
  std::optional<std::string> Email;  // absent for the inbound itself

  auto operator<=>(const LiveSubject&) const = default;
};

enum class Presence {
  Added,
  Removed,  // its connections may run on
  Missing,  // it was not there to be removed
  Unknown,  // the call failed
};

struct LiveNote {
  Presence Is;
  std::string Flow;  // of a user who was added: the one part of an account that also changes without a call
};

// The notes of one moment.
class LiveChanges {
 public:
  struct Drift {
    Config Running;  // the recorded configuration, corrected where it would hide a difference
    bool DropsClients = false;  // somebody who is no longer listed may still be connected
  };
  Drift Compare(const Config& recorded, const Config& next) const;

  // Whether a call failed that the plan doesn't make up for.
  bool NeedsRestart(const HotDiff& plan, const Config& next) const;

  bool AddedInbound(const std::string& tag) const;

 private:
  friend class LiveNotes;
  struct Numbered : LiveNote {
    std::uint64_t Number;
  };

  std::map<LiveSubject, Numbered> notes_;
  std::uint64_t lastNumber_ = 0;
  bool lostTrack_ = false;
};

// It belongs to one run of the core. Any thread may use it.
class LiveNotes {
 public:
  void Note(const LiveSubject& subject, LiveNote note);
  void LoseTrack();  // of what the core runs: only a restart will tell

  LiveChanges Read() const;
  void Settle(const LiveChanges& applied);  // keeps what was noted since

 private:
  mutable std::mutex mutex_;
  LiveChanges changes_;
};

}  // namespace core
