// Keeps the tags of a subscription's outbounds from one fetch to the next, as routing rules name them.
#pragma once

#include <unordered_map>

#include "model/links/reader.h"
#include "model/outbound_subscription.h"

namespace outbounds {

// Returns a link's remark as it can be stored and logged. It comes from outside, and PostgreSQL takes no text
// that isn't UTF-8.
std::string LinkName(std::string_view remark);

// The tags that a subscription's last fetch has given.
struct KnownTags {
  explicit KnownTags(const OutboundSubscription& subscription);

  struct Link {
    std::string Tag;  // "" for an outbound without one
    std::string Name;
    std::string Server;
  };
  std::unordered_map<std::string, std::string> ByIdentity;
  std::vector<Link> Links;  // in the order of that fetch
};

// Gives each link's outbound a tag that no other of them has. A link keeps the tag of its identity. Providers
// change addresses and passwords, so one without a known identity takes over the tag of the link that had its
// name, then of the one that had its server. Only links that have no names go by their position. The rest get
// new tags, made of `prefix` and the link's name.
void AssignStableTags(std::span<ParseResult> links, const KnownTags& known, std::string_view prefix);

}  // namespace outbounds
