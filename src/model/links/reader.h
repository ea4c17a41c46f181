// Reads other servers' share links into outbounds of the core.
//
// Links are untrusted: whatever a link says, its outbound names no file or environment variable of this
// machine, and no other outbound. The values are not validated beyond that, so the core may still refuse the
// outbound.
#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"

struct ParseResult {
  // An outbound of the core: "protocol", "tag" (the link's remark, possibly empty), "settings" and, except
  // for WireGuard, "streamSettings".
  json::object Outbound;

  // Equal for links that differ only in their remark. It contains credentials. Identities are stored, so
  // their form must not change.
  std::string Identity;

  // The link asks for any certificate to be accepted, which the core can't do.
  bool AllowInsecure = false;
};

// Returns how the links begin that can be read, such as "vless://".
std::vector<std::string_view> ReadableLinks();

// Reads a link that begins in one of these ways. Surrounding white space is ignored. Fails for JSON in the
// link that is nested absurdly deep.
Result<ParseResult> ParseLink(std::string_view link);

// Returns the lines of a subscription's body, which may be in base64 as a whole, with "\n" between them.
std::string UnwrapSubscriptionBody(std::string_view body);

// Reads the links of a subscription's body, which has one on each line. Lines that can't be read are skipped.
// Repetitions of an identity end in "#1", "#2" and so on. What follows the first 10,000 links is ignored.
std::vector<ParseResult> ParseSubscriptionBody(std::string_view body);

// Returns a tag for a link's outbound, such as "sub3-my-node-2" for the prefix "sub3" and the remark "My Node
// (2)": keeps the letters and numbers
// of any script. If the remark has none, `index` stands in its place.
std::string SuggestTag(std::string_view prefix, std::string_view remark, std::size_t index);
