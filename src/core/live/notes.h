// Records the live changes that were made to the running core since its configuration was recorded.
//
// Comparing the recorded configuration with the next one is not enough. It would make every live change a
// second time, which for an inbound means dropping its connections. And it would find nothing to do for a
// client that was added live and then deleted from the database, or removed live and then restored.
//
//   const LiveChanges changes = notes.Read();  // first, so that `next` is at least as new as the notes
//   const Config next = TRY(builder.GetXrayConfig());
//   ...  // bring the core from changes.Apply(recorded, next) to next
//   notes.Settle(changes);
#pragma once

#include <map>
#include <memory>

#include "base/threads/guarded.h"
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
  Removed,
  Missing,  // it was to be removed, but didn't exist
  Unknown,  // the call failed
};

struct LiveNote {
  Presence Is;

  // Whether the core is known to be in this state. An unconfirmed note can only add work to a plan.
  bool IsConfirmed = false;

  std::string Account;  // of an added user, from LiveAccount
  std::shared_ptr<const InboundConfig> Inbound;  // as it was last added live
};

// Returns a text that is equal for two users if the core makes the same account of them. `user` is in the
// form of CoreApi::AddUser.
std::string LiveAccount(const std::string& protocol, const json::object& user);

// A snapshot of the notes.
class LiveChanges {
 public:
  // Returns `recorded` with the live changes, for a diff against `next`. Users that run as `next` wants them
  // are written as they stand there, so that the diff leaves them alone.
  Config Apply(const Config& recorded, const Config& next) const;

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

  // Makes those notes unconfirmed that a plan may have made untrue: on users, and on the inbounds in `known`,
  // which was read when the plan was made. Call it after the plan was applied.
  void Doubt(const LiveChanges& known);

  // Records that the core's state is unknown, so that only a restart can bring it back in sync.
  void LoseTrack();

  LiveChanges Read() const { return changes_.Get(); }

  // Whether this inbound was added or removed since `known` was read.
  bool HasChanged(const std::string& inboundTag, const LiveChanges& known) const;

  // Whether the core is known to have an inbound with this tag. `recorded` is the configuration that the
  // notes complete.
  bool HasInbound(const Config& recorded, const std::string& tag) const;

  // Returns the accounts that these users of an inbound have in the core, in the form of LiveAccount, or ""
  // for those who aren't known. `recorded` is the configuration that the notes complete. Ask for many at
  // once, as each call parses the inbound.
  std::vector<std::string> AccountsOf(const Config& recorded, const std::string& tag,
                                      std::span<const std::string> emails) const;

  // Discards the notes in `applied`, and keeps those that were made after it was read.
  void Settle(const LiveChanges& applied);

 private:
  Guarded<LiveChanges> changes_;
};

}  // namespace core
