/*
 * Works out the scheme and host that go into a subscriber's URLs. The request's own Host header
 * and TLS state give the first answer, and forwarding headers may change it once the peer that
 * sent them is found in the trusted ranges. Ignored headers lead to a rationed debug message and
 * to one warning in the life of the process.
 */
#include "subscription/serving/origin.h"

#include "base/logging/logger.h"
#include "base/logging/stranger_log.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "web/client_address.h"

namespace subscription {
namespace {

void warnSuppressedForwardedHeaders(const std::string& names, const std::string& peer) {
  if (MayLogRequest())
    logger::Debug("sub: ignoring {} from {}, which is outside trustedProxyCIDRs", names, peer);
  // Shared by all requests, so only the first ignored one warns the operator, whichever peer it
  // came from.
  static std::atomic_flag hasWarned;
  if (hasWarned.test_and_set()) return;
  logger::Warning(
      "sub: ignoring {} from {} because it is outside trustedProxyCIDRs; subscription URLs will use the "
      "request host. Add the proxy to that setting, or set subURI, if the generated links look wrong.",
      names, peer);
}

bool forwardedHeadersTrusted(const web::Request& request, const store::Settings& settings) {
  std::vector<std::string> names;
  for (const char* name : {"X-Forwarded-Host", "X-Forwarded-Proto", "X-Real-IP"})
    if (!request.GetHeader(name).empty()) names.emplace_back(name);
  // X-Real-IP is in the list though ResolveRequest never reads it: a request that carries nothing
  // else is still reported.
  if (names.empty()) return true;
  const std::string trusted = settings.Get<&AllSetting::TrustedProxyCIDRs>().value_or("");
  if (web::IsTrustedProxy(request.RemoteAddress, trusted)) return true;
  warnSuppressedForwardedHeaders(Join(names, ", "), request.RemoteAddress);
  return false;
}

// Returns nullopt unless the text has the form "host:port" or "[host]:port".
std::optional<std::string> hostBeforePort(const std::string& text) {
  const auto parts = SplitHostPort(text);
  return parts && !parts->Host.empty() ? std::optional<std::string>(parts->Host) : std::nullopt;
}

}  // namespace

Origin ResolveRequest(const web::Request& request, const store::Settings& settings) {
  const std::string host(request.GetHeader("Host"));
  // A Host without a port fails the split and is taken whole: "a.example:2096" and "a.example"
  // both give the Host "a.example".
  Origin origin{request.OverTls ? "https" : "http", hostBeforePort(host).value_or(host), host};
  if (!forwardedHeadersTrusted(request, settings)) return origin;

  // The header can only raise the scheme: "http" from a proxy leaves a TLS request at "https".
  if (EqualIgnoringCase(request.GetHeader("X-Forwarded-Proto"), "https")) origin.Scheme = "https";
  const std::string forwarded = Trim(Split(request.GetHeader("X-Forwarded-Host"), ',').front());
  if (forwarded.empty()) return origin;
  origin.HostWithPort = forwarded;
  // "a.example" and "[::1]" have no port to cut off. "a.example:8443" gives the Host "a.example",
  // while HostWithPort keeps the port. Text that cannot be split leaves Host as the request had
  // it.
  const bool isBare = !forwarded.contains(':') || forwarded.ends_with(']');
  origin.Host = isBare ? forwarded : hostBeforePort(forwarded).value_or(origin.Host);
  return origin;
}

// Like the log itself, the count belongs to the process.
bool MayLogRequest() {
  static logger::Ration ration(std::chrono::seconds(1));
  return ration.Take();
}

}  // namespace subscription
