// Share links for the panel's pages and the bots: those of a subscription's body, but without usage in their
// names. `host` is the name under which the caller reached the panel. Thread-safe.
#pragma once

#include "subscription/collect/collector.h"

namespace subscription {

class LinkProvider {
 public:
  using Links = Result<std::vector<std::string>>;

  explicit LinkProvider(const Collector& collector) : collector_(collector) {}

  // Returns the `host` for those whom nobody has called by name, such as bots.
  Result<std::string> GetPublicHost() const { return collector_.PublicHostOf(""); }

  // An unknown id has none.
  Links GetSubLinks(const std::string& host, const std::string& subId) const;

  // Includes disabled and excluded inbounds. Fails with db::NotFound if there is no such client.
  Links GetAllClientLinks(const std::string& host, const std::string& email) const;

  // Returns the links of all clients on all of the user's inbounds.
  Links GetAllInboundLinks(const std::string& host, std::int64_t userId) const;

  // Returns what links/agreement.h tells about a change of an inbound.
  std::vector<std::string> PartsVoidedBy(const Inbound& stored, const Inbound& edited) const;

 private:
  const Collector& collector_;
};

}  // namespace subscription
