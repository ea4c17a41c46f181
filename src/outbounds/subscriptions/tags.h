// Keeps the tags of a subscription's outbounds from one fetch to the next, as routing rules name them.
#pragma once

#include <unordered_map>

#include "model/links/result.h"
#include "model/outbound_subscription.h"

namespace outbounds {

// The tags that a subscription's last fetch has given.
struct KnownTags {
  explicit KnownTags(const OutboundSubscription& subscription);

  std::unordered_map<std::string, std::string> ByIdentity;
  std::vector<std::string> ByPosition;  // "" for an outbound without one
};

// Gives each link's outbound a tag that no other of them has. A link keeps the tag of its identity, wherever
// it stands now. Another takes over the tag of its position if no link present claims it by identity. The
// rest get new tags, made of `prefix` and the link's remark.
void AssignStableTags(std::span<ParseResult> links, const KnownTags& known, std::string_view prefix);

}  // namespace outbounds
