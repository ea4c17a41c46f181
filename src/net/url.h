// Web addresses and paths that operators type.
#pragma once

#include "base/context.h"

namespace net {

// Keeps scheme, host, port, path, query and fragment of an HTTP(S) address and drops the rest, such as a user
// name. A blank text gives "".
Result<std::string> SanitizeHTTPURL(std::string_view text);

// The same, and refuses a host that has only private addresses, unless they are allowed.
Result<std::string> SanitizePublicHTTPURL(const Context& context, std::string_view text, bool allowPrivate);

// A setting of routing rules holds the rules themselves or the HTTPS address where they are. Answers that
// address without its fragment, and "" for rules.
Result<std::string> ParseRemoteRoutingURL(std::string_view setting);

// "example.org" of "example.org:8443", "[::1]" of "[::1]:8443" and of "::1".
std::string HostWithoutPort(std::string_view host);

// A path that routes can begin with: no backslash, blank or control character.
bool IsCleanPath(std::string_view path);

std::string NormalizeBasePath(std::string_view path);  // begins and ends with "/"

}  // namespace net
