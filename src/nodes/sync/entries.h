// Compares and merges the clients that a panel and its node list in the settings of one inbound.
#pragma once

#include "model/clients/dates.h"
#include "model/inbounds/document.h"

namespace nodes {

// A missing member equals null, 0 and "".
bool HasSameMember(const json::object& a, const json::object& b, const char* key);

// Gives the entry the member as `from` has it. Returns whether that has changed anything.
bool TakeMember(const json::object& from, const char* key, json::object& entry);

// Returns when the client was created, or 0. Panels tell each other.
UnixMs CreationIn(const json::object& entry);

// The two forms that a client has, at the node and here. Each of his values is decided for itself: the later
// one counts.
class Rivals {
 public:
  // `seen` is his form as the node has last reported it, or null. `latest` is the latest present time. The
  // forms must outlive this object.
  Rivals(const json::object& there, const json::object& here, const json::object* seen, UnixMs latest);

  // Whether the node's value counts, which differs from the one here. If the dates don't tell, that is the
  // one that only the node has changed: nobody has decided it, or the node's program or clock dates it wrong.
  bool CountsThere(const char* key) const;

  // Whether the node's value was decided later, be it the same.
  bool IsLaterThere(const char* key) const { return datesThere_.Of(key) > datesHere_.Of(key); }

  // Returns the dates of the node's values. One that is ahead of this panel's clock says nothing, and is as
  // here.
  const ValueDates& There() const { return datesThere_; }

  // Returns the dates that all values have once the later ones count. Those that the node must take back have
  // its own date, however far ahead: it takes none that is earlier than what it has.
  ValueDates Later(const ValueKeys& putBack) const;

 private:
  const json::object& there_;
  const json::object& here_;
  const json::object* const seen_;
  const ValueDates datesToldThere_;
  const ValueDates datesHere_;
  const ValueDates datesThere_;  // see There
};

// Returns `theirs` with the changes that lead from `base` to `ours`. Where both sides have changed the same
// value, ours counts. A client has the same email in all of them, and is as in `theirs`. One that either side
// has deleted is gone, even if the other has changed him meanwhile.
Result<SettingsDocument> MergeSettings(const std::string& base, const std::string& ours,
                                       const std::string& theirs);

// Returns settings without clients if these can't be read.
SettingsDocument ParseOrNone(const std::string& settings);

// Ignores when the clients were created and changed.
bool HaveSameClients(const SettingsDocument& a, const SettingsDocument& b);

}  // namespace nodes
