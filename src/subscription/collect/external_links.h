// The external links of a subscription's clients, with their external subscriptions expanded.
#pragma once

#include "store/views/subscription.h"
#include "subscription/collect/content.h"

namespace subscription {

class ExternalSources;

// Returns the client's external links that are enabled and have not expired.
std::vector<const ClientExternalLink*> ListedExternalLinks(const store::Subscriber& subscriber, UnixMs now);

// Whether the client is enabled and has not expired. Others get no external links.
bool IsActive(const ClientRecord& client, UnixMs now);

// Adds the links of the active clients, in their order. May wait for external subscriptions.
void AddExternalLinks(Content& content, const std::vector<store::Subscriber>& subscribers,
                      ExternalSources& sources, UnixMs now);

}  // namespace subscription
