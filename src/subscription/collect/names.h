// The display names of one response's links, proxies or configurations. Not thread-safe.
#pragma once

#include <unordered_set>

#include "base/time/time_zone.h"
#include "subscription/collect/entry.h"

namespace subscription {

enum class Audience {
  App,  // a subscription's body: names show the usage, and there may be an info entry
  Reader,  // the subscription's page, the panel or a bot
};

class Names {
 public:
  struct Options {
    std::string Template;  // "" joins the inbound's remark, the endpoint's remark and the email
    Audience For = Audience::Reader;
    bool ShowIdentityOnAllLinks = false;
    bool HasInfoEntry = false;  // it shows the usage, so no name does
    UnixMs Now = 0;
    TimeZone Zone = TimeZone::Utc();  // for dates
  };

  Names() = default;
  explicit Names(Options options) : options_(std::move(options)) {}

  // Only the first name of a subscription shows its usage. So call this in the order of the output, once for
  // each item, and only when the item is sure to be written. `transport` is the value of {{TRANSPORT}}; for a
  // host, the inbound's network takes its place.
  std::string EndpointRemark(const Entry& entry, const Endpoint& endpoint, std::string_view transport);

 private:
  const std::string& effectiveTemplate(const Client& client);

  Options options_;
  std::optional<std::string> filtered_;
  std::unordered_set<std::string> usageShown_;
};

}  // namespace subscription
