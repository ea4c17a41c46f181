// The routing profile of Xray JSON subscriptions, from the setting subJsonRoutingRules: a JSON object, a Happ
// or Incy deeplink, or the URL of a remote source.
//
//   const auto spec = routing.ResolveJsonRoutingSpec(setting);
//   if (!spec->Empty()) ApplyJsonRouting(configuration, *spec);
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "base/mutex.h"

namespace subscription {

class RemoteRoutingResolver;

// Every field is optional. Sites and addresses are in the core's own syntax.
struct JsonRoutingSpec {
  std::string DomainStrategy;
  std::string RemoteDNSDomain;  // the resolver's whole address
  std::string RemoteDNSIP;  // for DNS over HTTPS, if RemoteDNSDomain is empty
  std::string DomesticDNSDomain;
  std::string DomesticDNSIP;
  std::map<std::string, std::string> DnsHosts;
  std::vector<std::string> RouteOrder;  // "block", "direct" or "proxy" each
  std::vector<std::string> DirectSites;
  std::vector<std::string> DirectIp;
  std::vector<std::string> ProxySites;
  std::vector<std::string> ProxyIp;
  std::vector<std::string> BlockSites;
  std::vector<std::string> BlockIp;

  bool operator==(const JsonRoutingSpec&) const = default;
  bool Empty() const { return *this == JsonRoutingSpec(); }
};

// Parses a JSON object or a deeplink that carries one. A blank text is an empty spec.
Result<JsonRoutingSpec> ParseJsonRoutingSpec(std::string_view text);

// Replaces the members "dns" and "routing" of a client configuration. The rules send to the outbounds
// "block", "direct" and "proxy".
void ApplyJsonRouting(json::object& configuration, const JsonRoutingSpec& spec);

// Reads the setting for requests. Thread-safe, never waits, and parses only when the value has changed.
class JsonRouting {
 public:
  explicit JsonRouting(RemoteRoutingResolver& resolver) : resolver_(resolver) {}

  // Never null, and the same pointer for as long as the value stays the same. An unusable value gives an
  // empty spec and a warning, which is logged once for as long as the problem lasts.
  std::shared_ptr<const JsonRoutingSpec> ResolveJsonRoutingSpec(const std::string& setting);

  // Returns the profile as a deeplink for the Routing header, or "" if no header is to be sent.
  std::string JsonRoutingHeaderSource(const std::string& setting);

 private:
  struct Profile;
  std::shared_ptr<const Profile> profileOf(const std::string& setting);

  RemoteRoutingResolver& resolver_;
  Mutex mutex_;
  std::shared_ptr<const Profile> lastProfile_ GUARDED_BY(mutex_);
  std::string lastWarning_ GUARDED_BY(mutex_);
};

}  // namespace subscription
