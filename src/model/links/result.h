// What reading a share link yields.
#pragma once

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
