// Two people may edit one record at the same time, and a form replaces all of it. So the answer that shows a
// record brings its state, {"success": true, "obj": {...}, "state": "9f3c..."}, and a request may name the
// state that it was made for: /hosts/update/ID?state=9f3c... If somebody has changed the record since, it is
// refused, and the caller looks again. Without a state it replaces whatever is there.
#pragma once

#include "api/frame/route.h"
#include "store/condition.h"

namespace api {

// Returns the state of the record that the route shows, or "" if it shows none. Call it before the record is
// read: then a change in between makes the state too old, and never too new.
Result<std::string> ShownState(const Services& panel, const Route& route, const web::Request& request);

// Refuses the write of a request that names another state than the record has by then. The refusal blames the
// value "state", with the rule "changed".
store::Condition::Check CheckOfState(const Services& panel, const Route& route, const web::Request& request);

}  // namespace api
