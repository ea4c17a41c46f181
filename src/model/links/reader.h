// Reads other servers' share links into outbounds of the core.
//
// Links are untrusted: whatever a link says, its outbound names no file or environment variable of this
// machine, and no other outbound. The values are not validated beyond that, so the core may still refuse the
// outbound.
#pragma once

#include "model/links/result.h"

// Reads a link that begins with vmess://, vless://, trojan://, ss://, hysteria2://, hy2://, wireguard:// or
// wg://. Surrounding white space is ignored. Fails for JSON in the link that is nested absurdly deep.
Result<ParseResult> ParseLink(std::string_view link);

// Returns the lines of a subscription's body, which may be in base64 as a whole, with "\n" between them.
std::string UnwrapSubscriptionBody(std::string_view body);

// Reads the links of a subscription's body, which has one on each line. Lines that can't be read are skipped.
// Repetitions of an identity end in "#1", "#2" and so on. What follows the first 10,000 links is ignored.
std::vector<ParseResult> ParseSubscriptionBody(std::string_view body);
