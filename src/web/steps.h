// Steps that requests pass on the way to their handler, and answers on the way back.
#pragma once

#include "web/http.h"

namespace web {

// Tells browsers what a page may load and run. With `onlyTls` they never again come without TLS.
Middleware SecurityHeaders(bool onlyTls);

// Refuses requests for another host; an empty domain lets all pass.
Middleware CheckDomain(std::string_view domain);

// Packs long texts for whoever takes them.
Response CompressAnswers(Request& request, const Handler& next);
bool TakesGzip(const Request& request);

// Unpacks and checks the bodies that panels send each other, and tells what this one understands.
Response UnpackBody(Request& request, const Handler& next);

}  // namespace web
