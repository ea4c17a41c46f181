// Records the live changes that were made to the running core since its configuration was recorded.
//
// Comparing the recorded configuration with the next one is not enough. A client that was added live and then
// deleted from the database is in neither, and one that was removed live and then restored is in both, so the
// comparison would find nothing to do.
//
//   const LiveChanges changes = notes.Read();  // first, so that `next` is at least as new as the notes
//   const Config next = TRY(builder.GetXrayConfig());
//   ...  // bring the core from changes.Compare(recorded, next).Running to next
//   notes.Settle(changes);
#pragma once

#include <map>
#include <mutex>

#include "core/live/diff.h"

namespace core {

// An inbound, or one of its users.
struct LiveSubject {
  std::string Tag;
  std::optional<std::string> Email;  // nullopt for the inbound itself

  auto operator<=>(const LiveSubject&) const = default;
};

// The state of a subject in the core after a live change.
enum class Presence {
  Added,
  Removed,  // its connections may still be open
  Missing,  // it was to be removed, but didn't exist
  Unknown,  // the call failed
};

struct LiveNote {
  Presence Is;
  std::string Flow;  // of an added user; the only part of an account that can change without a live call
};

// A snapshot of the notes.
class LiveChanges {
 public:
  struct Drift {
    Config Running;  // the recorded configuration, corrected where it would hide a difference
    bool DropsClients = false;  // a client that is no longer in the configuration may still be connected
  };

  // Corrects `recorded` wherever the notes disagree with `next`, so that a diff against `next` undoes the
  // disagreement.
  Drift Compare(const Config& recorded, const Config& next) const;

  // Whether the core's state is unknown: after LoseTrack, or after a failed call whose subject the plan
  // doesn't add or remove.
  bool NeedsRestart(const HotDiff& plan, const Config& next) const;

  // Whether the last live change of this inbound added it.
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

// The notes for one run of the core. Thread-safe.
class LiveNotes {
 public:
  // Records the outcome of a live change, replacing the subject's earlier note.
  void Note(const LiveSubject& subject, LiveNote note);

  // Records that the core's state is unknown, so that only a restart can bring it back in sync.
  void LoseTrack();

  LiveChanges Read() const;

  // Discards the notes in `applied`, and keeps those that were made after it was read.
  void Settle(const LiveChanges& applied);

 private:
  mutable std::mutex mutex_;
  LiveChanges changes_;
};

}  // namespace core
