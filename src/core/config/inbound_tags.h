// The tags that inbounds have in one run of the core.
//
// Routing rules, counters and the access log know an inbound by its tag, which mostly follows its port. So it
// keeps its first tag there as long as the core runs, and no other inbound gets that: to the core, the next
// "in-443-tcp" is "in-443-tcp~2". core::Names has one of these and tells how it is used.
//
// Thread-safe.
#pragma once

#include <map>
#include <optional>

#include "base/mutex.h"
#include "core/config/aliases.h"
#include "core/config/document.h"

namespace core {

class InboundTags {
 public:
  // Of the inbounds that are no stored ones, such as those of the template.
  static constexpr std::int64_t NoInbound = 0;

  // Gives a configuration the tags that its inbounds have in the core. New inbounds get theirs. If there are
  // no rules, only the inbounds change.
  void Enter(Config& stored);

  // Gives a configuration of the core the tags of today.
  void Leave(Config& running) const;

  // Whether the rules that Enter has returned last still mean the right inbounds.
  bool FitRules() const;

  // Whether these rules name an inbound with this tag in the core.
  bool AreRuled(const std::string& tagInCore) const;

  // Returns the tag in the core of a stored inbound, or "" if it has none.
  std::string Of(std::int64_t inboundId) const;

  // Returns the tag in the core of the inbound that is called so today.
  std::string Of(const std::string& tag) const;

  // Returns what an inbound is called today, or "" if it is gone and another has its tag.
  std::string TodayOf(const std::string& tagInCore) const;

  // Returns TodayOf, by tag in the core, for all whose tag there is another.
  Aliases::Map Today() const;

  // Returns the id of the inbound, NoInbound, or nullopt for a tag that nobody has had.
  std::optional<std::int64_t> OwnerOf(const std::string& tagInCore) const;

  // Rises whenever OwnerOf may answer differently.
  std::uint64_t Edition() const;

 private:
  // The id, and without one the tag.
  using Key = std::pair<std::int64_t, std::string>;

  static Key keyOf(const InboundConfig& inbound);
  std::string join(const InboundConfig& inbound) REQUIRES(mutex_);
  void follow(const std::string& from, const std::string& to) REQUIRES(mutex_);
  std::string tagFor(const std::string& tag) const REQUIRES(mutex_);
  std::string freeTag(const std::string& tag, const std::string& wanted) const REQUIRES(mutex_);

  mutable Mutex mutex_;
  std::map<Key, std::string> tags_ GUARDED_BY(mutex_);  // in the core
  std::unordered_map<std::string, std::int64_t> owners_ GUARDED_BY(mutex_);  // by tag in the core
  Aliases aliases_ GUARDED_BY(mutex_);
  std::map<std::string, std::string> ruled_ GUARDED_BY(mutex_);  // by the tag that rules and loopbacks name
};

}  // namespace core
