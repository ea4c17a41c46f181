// Validation and normalization of the URLs and paths that operators enter.
#pragma once

#include "base/threads/context.h"

namespace net {

// Validates an HTTP(S) URL and returns its scheme, host, port, path, query and fragment; credentials are
// dropped. Returns "" for a blank text.
Result<std::string> SanitizeHTTPURL(std::string_view text);

// Like SanitizeHTTPURL. Unless `allowPrivate` is set, also resolves the host and applies RejectPrivateHost.
Result<std::string> SanitizePublicHTTPURL(const Context& context, std::string_view text, bool allowPrivate);

// A routing setting holds either the rules themselves or an HTTPS URL to fetch them from. Returns the URL
// without its fragment, or "" if the setting holds rules.
Result<std::string> ParseRemoteRoutingURL(std::string_view setting);

// Returns "example.org" for "example.org:8443", and "[::1]" for both "[::1]:8443" and "::1".
std::string HostWithoutPort(std::string_view host);

// Returns an absolute URL up to its path, such as "https://example.org:8443", and "" for any other text.
std::string OriginOf(std::string_view url);

// Whether a browser would run the URL as a script, as it does with "javascript:".
bool RunsScript(std::string_view url);

// Whether the path can be a prefix of routes: it has no backslash, space or control character.
bool IsCleanPath(std::string_view path);

// Trims the path and makes it begin and end with "/".
std::string NormalizeBasePath(std::string_view path);

}  // namespace net
