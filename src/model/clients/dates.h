// Dates what is decided about a client: "updated_at" of his entries and of his directory row.
//
// Panels that have different values of a client compare these dates, and the later one counts. So only a
// decision has a date: what an operator changes, be it by a bot, the API or LDAP. It keeps its date on the
// way to other panels. What a panel does by itself leaves the dates alone: it imports, repairs and migrates,
// spreads values to other inbounds, and begins, ends and resumes clients by their limits. Otherwise a
// restored backup would be newer than all that was decided since.
//
// A renewal is dated by when it was due. So no decision from before it can undo it, and each one since then
// counts, however late a panel makes up for the renewal.
#pragma once

#include "base/json/json.h"
#include "base/time/time.h"

// Returns the date of the latest decision about the client with this entry; 0 if it has none.
UnixMs DateOf(const json::object& entry);

// Returns the date of a decision that is made now about a client who has the date `before`. It is the later
// one, whatever the clock says.
UnixMs DateDecision(UnixMs before, UnixMs now);
void DateDecision(json::object& entry, UnixMs now);

// Returns the date of a decision that another panel has sent. `sent` is 0 if it doesn't tell.
UnixMs DateOfSent(UnixMs sent, UnixMs now);

// Gives the entry the date of a decision that reaches it from elsewhere, or of a renewal, unless it has a
// later one.
void TakeDate(json::object& entry, UnixMs date);
