// A body may have members that this panel doesn't know, as newer masters and older callers rely on that. The
// answer names them, so that a misspelt quota isn't taken for one that was set:
//
//   {"success": true, "obj": {...}, "ignored": ["client.total"]}
//
// The same goes for the query: with "?sate=...", an update would replace what somebody else has just changed.
#pragma once

#include "api/frame/route.h"

namespace api {

// Returns the members of the body and the query that the route doesn't take, in any order. What an answer
// shows of the same record may be sent back, and isn't among them. Free documents, such as an inbound's
// settings, aren't looked into, nor are forms with files.
std::vector<std::string> IgnoredMembers(const Route& route, const web::Request& request);

// Adds these members to an envelope.
void SayIgnored(web::Response& envelope, const std::vector<std::string>& members);

}  // namespace api
