// Whether this panel leads: manages its nodes, and speaks to the outside by itself, as over its bots. On a
// copy of another panel's database it may have to leave that to the other, whose nodes and bots they are.
//
// All panels that run on copies of one database are a line. Which of them leads, only their operator knows:
// each time that he has one take over, it gets the highest term. runtime/node/leadership.h follows that.
#pragma once

#include "db/handle.h"

namespace store {

enum class Lead {
  Leads,
  Older,  // leads, on an older copy than its nodes have seen, and nobody has said yet that this is right
  Waits,  // a copy that takes over unless the other panel turns out to be alive
  Rests,  // a copy that leaves the lead to the other panel
  Replaced,  // another panel has taken its place
};

// Returns a word for the state, or "" for Leads.
const char* NameOf(Lead lead);

struct Standing {
  store::Lead Lead = store::Lead::Leads;
  std::int64_t Term = 0;
  std::string Home;  // where the panel runs, see runtime/node/home.h; "" if nobody has looked yet
  std::vector<std::string> Secrets;  // that only panels of the line know, not their nodes; the latest first
};

Result<Standing> GetStanding(db::Handle& handle);

// Returns Leads while the database can't tell.
Lead GetLead(db::Handle& handle);

// Whether the panel may reach others by itself.
inline bool Leads(Lead lead) { return lead == Lead::Leads || lead == Lead::Older; }
inline bool Leads(db::Handle& handle) { return Leads(GetLead(handle)); }

// These change settings. Call them in a write, or while nobody else uses the database.
Result<void> SetStanding(db::Handle& handle, const Standing& standing);
Result<void> SetLead(db::Handle& handle, Lead lead);

// Gives a panel its first secret if it has none: all copies of one database the same.
Result<void> EnsureSecret(db::Handle& handle);

// Whoever has had a copy of the database until now can't take the panel's place any more.
Result<void> AddSecret(db::Handle& handle);

}  // namespace store
