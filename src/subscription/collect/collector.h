// Collects the content of a subscription, for every format. Thread-safe.
//
// Clients, traffic and settings are read anew for each call, with a fixed number of small queries; inbounds
// and their hosts come from a cache. Never writes and never waits for the writer.
#pragma once

#include "db/share.h"
#include "store/views/subscription.h"
#include "subscription/collect/content.h"
#include "web/languages.h"

namespace subscription {

class ExternalSources;
class InboundViews;

struct Query {
  std::string SubId;
  std::string Host;  // under which the caller reached us, without a port
  subscription::Format Format = subscription::Format::Links;
  Audience For = Audience::App;
  std::string_view Refusal;  // the Hindrance for which this device gets no servers; "" if it gets them
};

class Collector {
 public:
  struct Sources {
    db::Share& Database;
    const store::Settings& Settings;
    InboundViews& Inbounds;
    ExternalSources& External;
    const web::Languages& Languages;
    Clock Now;

    // Returns by email how the clients are served.
    std::function<Result<std::unordered_map<std::string, ClientService>>(
        const std::vector<std::string>& emails)>
        ServicesOf;

    // Returns the name or address by which others reach the machine, or what comes closest to it. Must not
    // block.
    std::function<std::string()> OwnHost;
  };

  explicit Collector(Sources sources) : sources_(std::move(sources)) {}

  // An unknown id is no error, see Content::Exists. May wait some seconds for external subscriptions.
  Result<Content> Collect(const Query& query) const;

  // Returns the entries of a client on all its inbounds, enabled or not, for a reader of links. Only Entries
  // and Names are set. Fails with db::NotFound if there is no such client.
  Result<Content> OfClient(const std::string& host, const std::string& email) const;

  // Like OfClient, for all clients of the user's inbounds.
  Result<Content> OfInbounds(const std::string& host, std::int64_t userId) const;

  // Returns under which name or address apps reach this server, given that of a request. Whoever has no
  // request, such as a bot, gives "".
  Result<std::string> PublicHostOf(const std::string& requestHost) const;

 private:
  struct Options;

  Result<void> addService(Content& content, const std::vector<store::Subscriber>& subscribers) const;
  Result<Options> readOptions(db::Handle& handle, const std::string& host, Audience audience,
                              std::span<const store::Subscriber> subscribers = {}) const;

  const Sources sources_;
};

}  // namespace subscription
