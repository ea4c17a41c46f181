// The API's response format: the envelope {"success", "msg", "obj"}, with status 200 even after a failure.
#pragma once

#include "api/frame/route.h"

namespace api {

// Converts a handler's result to a response. A failure is logged with the source line that returned it.
web::Response ToResponse(const Services& panel, const Route& route, const web::Request& request,
                         Answer answer);

// Builds the envelope directly, without logging. An empty `object` becomes null.
web::Response Envelope(bool success, std::string_view message, const RawJson& object = {});

// Adds "fault" to an envelope: the value of the request that is to blame.
void SayFault(web::Response& envelope, const Fault& fault);

// Adds the "state" of the record that an envelope shows; see api/frame/state.h.
void SayState(web::Response& envelope, const std::string& state);

// Adds "nodePending" to an envelope: a node that is away has yet to get the change.
void SayNodePending(web::Response& envelope);

}  // namespace api
