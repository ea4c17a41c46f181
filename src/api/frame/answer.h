// How the API answers: {"success", "msg", "obj"} with status 200.
#pragma once

#include "api/frame/route.h"

namespace api {

// What the caller gets for a handler's answer. Failures are logged with the line that returned them.
web::Response ToResponse(const Services& panel, const Route& route, const web::Request& request,
                         Answer answer);

web::Response Envelope(bool success, std::string_view message, const RawJson& object = {});

}  // namespace api
