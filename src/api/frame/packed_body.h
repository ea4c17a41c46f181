#pragma once

#include "web/http.h"

namespace api {

// For requests between panels: decompresses a zstd body, verifies the digest in X-Config-Sha256, and tells in
// the response what this panel can do as a node. Request::LongestBody limits what the body unpacks to. A
// frame may have a quarter of that.
web::Response UnpackBody(web::Request& request, const web::Handler& next);

}  // namespace api
