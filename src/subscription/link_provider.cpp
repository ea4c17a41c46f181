/*
 * Collects the content for a subscription id, a client's email or a user, and flattens it into
 * plain links with SingleLinks. Each call collects a content of its own, because writing the links
 * uses it up.
 */
#include "subscription/link_provider.h"

#include "subscription/links/agreement.h"
#include "subscription/links/list.h"

namespace subscription {

LinkProvider::Links LinkProvider::GetSubLinks(const std::string& host, const std::string& subId) const {
  Content content = TRY(collector_.Collect({.SubId = subId, .Host = host, .For = Audience::Reader}));
  return SingleLinks(content);
}

LinkProvider::Links LinkProvider::GetAllClientLinks(const std::string& host, const std::string& email) const {
  // Refused up front, so that an empty email never reaches the collector.
  if (email.empty()) return Fail("client email is required\n");
  Content content = TRY(collector_.OfClient(host, email));
  return SingleLinks(content);
}

LinkProvider::Links LinkProvider::GetAllInboundLinks(const std::string& host, std::int64_t userId) const {
  Content content = TRY(collector_.OfInbounds(host, userId));
  return SingleLinks(content);
}

std::vector<std::string> LinkProvider::PartsVoidedBy(const Inbound& stored, const Inbound& edited) const {
  return DisagreementsAfter(stored, edited);
}

}  // namespace subscription
