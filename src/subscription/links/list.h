// A subscription as a list of share links:
//
//   Content content = TRY(collector.Collect({.SubId = id, .Host = host}));
//   const auto links = ListLinks(content);
//   if (!links) return notFound();
//   return PlainBody(*links);
//
// Writing never fails: a client whose link can't be written has none.
#pragma once

#include "subscription/collect/content.h"

namespace subscription {

struct ShareLink {
  std::string Link;  // "" stands for a client on an inbound that has no link; it is an empty line in the body
  std::string Email;  // of the client that it belongs to; "" for the info entry

  bool operator==(const ShareLink&) const = default;
};

// Returns the info entry, the links of the entries and the external links, in this order. Returns nullopt if
// there is nothing to serve, and an empty list if links are only withheld because their client is inactive.
// Call it once for a content: it uses up the name that shows the usage.
std::optional<std::vector<ShareLink>> ListLinks(Content& content);

// Like ListLinks, for pages and bots: only the links themselves, and no empty ones.
std::vector<std::string> SingleLinks(Content& content);

// Returns each link followed by a line feed.
std::string PlainBody(const std::vector<ShareLink>& links);

// Returns the links of one client on one inbound, one for each endpoint. There are none for a protocol or
// transport that has no links, or if the client lacks the credential that its link needs.
std::vector<std::string> GetLink(const Entry& entry, Names& names);

}  // namespace subscription
