// Outbound subscriptions: lists of share links at other servers, from which the core gets outbounds.
//
// What a list serves is not trusted. Its outbounds name no files of this machine and leave its network alone,
// and those that the core refuses are left out. Thread-safe.
#pragma once

#include "core/assembly/outbounds.h"
#include "core/trial/outbound_verdicts.h"
#include "model/links/reader.h"
#include "net/http_client.h"
#include "store/outbounds/subscriptions.h"
#include "store/panel/settings.h"

namespace outbounds {

inline constexpr ErrorKind BadSubscriptionUrl;

class Subscriptions {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    store::Settings& Settings;
    core::OutboundVerdicts& Verdicts;
    const net::HttpClient& Http;
    std::function<std::string()> Proxy;  // see net::Request::Proxy

    // Calls `work` with a proxy that leads through the core's outbound, or with "" if there is none.
    std::function<void(const std::string& tag, const std::function<void(const std::string& proxy)>& work)>
        Through = [](auto&, auto& work) { work(""); };
    Clock Now;
  };
  struct Hooks {
    // Called when there may be other outbounds than before, which the core should get soon.
    std::function<void()> NeedReconcile = [] {};
  };
  Subscriptions(Sources sources, Hooks hooks) : sources_(std::move(sources)), hooks_(std::move(hooks)) {}

  // Returns the subscriptions with the numbers of their outbounds, but not the outbounds themselves.
  Result<std::vector<OutboundSubscription>> List() const;

  // Adds a subscription. Only what the operator enters is read. A job fetches it; see RefreshAllEnabled.
  // Fails with BadSubscriptionUrl if the URL is missing, malformed or leads to a private address.
  Result<OutboundSubscription> Create(const Context& context, const OutboundSubscription& wanted);

  // Like Create, for the subscription with the id of `wanted`. Its outbounds stay until the next fetch.
  Result<void> Update(const Context& context, const OutboundSubscription& wanted);

  Result<void> Delete(std::int64_t id);
  Result<void> Move(std::int64_t id, store::Toward end);

  // Fetches the list now, and returns its outbounds. A failure is stored as the subscription's last error,
  // and its outbounds stay. If the panel's requests leave by one of them and its server is gone, the others
  // are tried. Takes a minute at most, and the core's verdicts half a minute more.
  Result<json::array> Refresh(const Context& context, std::int64_t id);

  // Returns the outbounds that a new subscription would have, and stores nothing.
  Result<json::array> Preview(const Context& context, const OutboundSubscription& wanted) const;

  // Fetches the subscriptions that are due, one after the other, and returns how many were fetched.
  Result<int> RefreshAllEnabled(const Context& context);

  // Returns the outbounds of the enabled subscriptions, for the core's configuration. May run the core for a
  // few seconds if it hasn't judged them yet.
  Result<core::SubscriptionOutbounds> GetActive() const;

 private:
  struct Fetched;

  Result<OutboundSubscription> checked(const Context& context, OutboundSubscription wanted) const;
  Result<std::string> download(const Context& context, const OutboundSubscription& subscription,
                               const net::Request& request) const;
  net::Request requestFor(const Context& context, const OutboundSubscription& subscription) const;
  Result<Fetched> fetch(const Context& context, const OutboundSubscription& subscription) const;
  Result<Fetched> judgeLinks(const Context& context, std::vector<ParseResult> links, std::int64_t id) const;

  const Sources sources_;
  const Hooks hooks_;
};

}  // namespace outbounds
