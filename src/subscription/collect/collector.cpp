/*
 * Turns a subscription id, a client or a user's inbounds into the ordered entries and status that
 * a response is written from. Collect reads subscribers and settings in one snapshot, matches them
 * with inbound views, feeds these to a Walk, then adds external links, sums the traffic and
 * settles the info entry. OfClient and OfInbounds use the same Walk, but without sums or external
 * links. Each path calls readOptions first, since the Walk needs the address, and Finish after the
 * last Add.
 */
#include "subscription/collect/collector.h"

#include <set>

#include "db/record.h"
#include "model/emails.h"
#include "model/protocols.h"
#include "model/protocols/tunnel_clients.h"
#include "net/http_url.h"
#include "store/directory/attachments.h"
#include "store/traffic/calendars.h"
#include "subscription/collect/external_links.h"
#include "subscription/collect/inbound_views.h"
#include "subscription/collect/reach.h"
#include "subscription/collect/usage.h"
#include "subscription/collect/walk.h"

namespace subscription {

// What the settings mean for one response.
struct Collector::Options {
  std::string PublicHost;
  std::string Address;  // of the inbounds that have no address of their own
  bool HostsFirst = false;
  subscription::Names::Options Names;
  InfoTemplates Info;
  std::optional<TimeZone> Calendar;  // see SubscriptionUserinfo
};

namespace {

using store::Subscriber;
using Members = std::vector<Walk::Member>;

// Whoever is on an inbound that a master leads is told its days.
TimeZone zoneOf(const store::Calendars& calendars, std::span<const Subscriber> subscribers) {
  // One attachment to such an inbound decides the zone for the whole response. Without
  // subscribers, as for OfInbounds, the main calendar holds.
  for (const Subscriber& one : subscribers)
    for (const ClientInbound& attachment : one.Attachments)
      if (calendars.LeaderOf(attachment.InboundId) == store::Leader::Master)
        return calendars.Of(store::Leader::Master).Zone();
  return calendars.Main().Zone();
}

// Returns the host of a URL, or "".
std::string hostOf(const std::string& url) {
  const auto parsed = net::HttpUrl::Parse(url);
  return parsed ? parsed->Host : "";
}

// Keeps the first client of each email. On a tunnel, each gets the keys and addresses of its entry there, and
// one without an entry is dropped.
Members matchingClients(const InboundView& inbound, Members members) {
  const bool isTunnel = IsTunnelProtocol(inbound.Row.Protocol);
  std::unordered_set<std::string> seen;
  Members kept;
  for (Walk::Member& member : members) {
    Client& client = member.Client;
    // The folded email is also the key into Peers below, so both must be folded alike. It stays in
    // the set even if the client is dropped for want of a peer, so a later duplicate doesn't take
    // its place.
    const auto [email, isNew] = seen.insert(FoldedEmail(client.Email));
    if (!isNew) continue;
    if (isTunnel) {
      const auto peer = inbound.Peers.find(*email);
      if (peer == inbound.Peers.end()) continue;
      client.PrivateKey = peer->second.PrivateKey;
      client.PublicKey = peer->second.PublicKey;
      client.PreSharedKey = peer->second.PreSharedKey;
      client.AllowedIPs = peer->second.AllowedIPs;
      client.KeepAlive = peer->second.KeepAlive;
    }
    kept.push_back(std::move(member));
  }
  return kept;
}

struct Served {
  std::shared_ptr<const InboundView> Inbound;
  Members Clients;
};

// Returns the inbounds of these clients that serve them now, in the order of the output. `isOff` returns
// those that are switched off in their place.
Result<std::vector<Served>> servedInbounds(InboundViews& views, const std::vector<Subscriber>& subscribers,
                                           bool isOff) {
  // Grouping by id gives each inbound one list of members and, as the map is sorted, a fixed order
  // to start from. The members point at the Traffic inside subscribers, so that vector must
  // neither change nor go away while they are in use.
  std::map<std::int64_t, Members> byInbound;
  for (const Subscriber& one : subscribers)
    for (const ClientInbound& attachment : one.Attachments)
      byInbound[attachment.InboundId].push_back(
          {store::AttachedClient(one.Record, attachment), one.Traffic ? &*one.Traffic : nullptr});

  std::vector<Served> served;
  for (auto& [id, members] : byInbound) {
    const auto view = views.Get(id);
    // The views are read after the snapshot has ended, so an attachment may name an inbound that
    // is gone. Only that error is skipped; others fail the whole call.
    if (!view && view.error().Is(db::NotFound)) continue;  // deleted just now
    const std::shared_ptr<const InboundView> inbound = TRY(view);
    // Enable must differ from isOff: with false the enabled inbounds pass, with true the disabled
    // ones, never a mix.
    if (inbound->Row.Enable != isOff && inbound->IsReachable &&
        ProtocolOf(inbound->Row.Protocol).HasClients())
      served.push_back({inbound, matchingClients(*inbound, std::move(members))});
  }
  // The sort must be stable, so that inbounds with the same index stay in order of id: ids 3, 5
  // and 8 with the indexes 2, 1 and 2 come out as 5, 3, 8.
  std::ranges::stable_sort(served, {}, [](const Served& one) { return one.Inbound->Row.SubSortIndex; });
  return served;
}

// Sets the traffic of the clients with these emails, the last time online, and whether any of them is
// enabled.
void sumUp(Content& content, const std::vector<Subscriber>& subscribers, const std::set<std::string>& emails,
           UnixMs now) {
  std::vector<const Subscriber*> counted;
  for (const Subscriber& one : subscribers)
    if (emails.contains(one.Record.Email)) counted.push_back(&one);
  content.Traffic = AggregateTraffic(counted, now);
  content.Traffic.Enable =
      std::ranges::any_of(counted, [](const Subscriber* one) { return one->Record.Enable; });
  // Moves the time out of the sum, as Traffic is to leave LastOnline at 0.
  content.LastOnline = std::exchange(content.Traffic.LastOnline, 0);
}

}  // namespace

Result<Content> Collector::Collect(const Query& query) const {
  Content content;
  std::vector<Subscriber> subscribers;
  Options options;
  // One snapshot for both reads keeps the settings consistent with the clients. For an unknown id
  // the settings aren't read, and Collect returns the empty content with Exists false.
  TRY(sources_.Database.Snapshot([&](db::Handle& snapshot) -> Result<void> {
    subscribers = TRY(store::ReadSubscribers(snapshot, query.SubId));
    if (!subscribers.empty()) options = TRY(readOptions(snapshot, query.Host, query.For, subscribers));
    return {};
  }));
  if (subscribers.empty()) return content;
  const UnixMs now = options.Names.Now;

  const bool hasInfo = options.Names.HasInfoEntry;
  // Needed before the inbounds are chosen, as isOff below depends on the hindrances. An app
  // without an info entry skips the work.
  if (hasInfo || query.For == Audience::Reader) TRY(addService(content, subscribers));

  // Whose inbounds are all switched off keeps them in his apps, which tell him so, and is served as soon as
  // one is on again.
  const std::vector<Hindrance>& hindrances = content.Service.Hindrances;
  // Only the first hindrance counts here. Without an info entry nothing would tell the user, so
  // switched-off inbounds are then left out.
  const bool isOff = hasInfo && !hindrances.empty() && hindrances.front().Reason == Hindrance::InboundOff;
  std::set<std::string> emails;  // of the clients whose traffic counts
  Walk walk(sources_.Database, {query.Format, options.Address, options.HostsFirst});
  for (auto& [inbound, clients] : TRY(servedInbounds(sources_.Inbounds, subscribers, isOff))) {
    content.Exists = true;
    // Has to come before the clients are moved into the walk. Clients of a hidden or refused
    // inbound count too: they add to the traffic, though the walk gets no members.
    for (const Walk::Member& member : clients) emails.insert(member.Client.Email);
    const bool isHidden = inbound->Row.ExcludeFromSub || !query.Refusal.empty();
    walk.Add(inbound, isHidden ? Members() : std::move(clients));
  }
  walk.Finish(content);

  for (const Subscriber& one : subscribers) {
    // External links make a subscription exist even without an inbound. The email counts although
    // the client may be inactive, in which case AddExternalLinks leaves his links out and
    // HasInactiveLink says so.
    if (ListedExternalLinks(one, now).empty()) continue;
    content.Exists = true;
    content.HasInactiveLink |= !IsActive(one.Record, now);
    emails.insert(one.Record.Email);
  }
  if (query.Refusal.empty()) AddExternalLinks(content, subscribers, sources_.External, now);

  // Also guarantees that emails isn't empty, which the first email taken for the info entry below
  // relies on.
  if (emails.empty())  // nobody has a server, which the page tells
    for (const Subscriber& one : subscribers) emails.insert(one.Record.Email);
  // Has to run before the next steps, as the header value and the info entry are derived from
  // content.Traffic.
  sumUp(content, subscribers, emails, now);
  content.Userinfo = SubscriptionUserinfo(content.Traffic, options.Calendar);
  if (hasInfo) {
    const Client client{.Email = *emails.begin(), .SubID = query.SubId};
    content.Info = ResolveInfoNodeRemark(options.Info, client, content.Traffic, content.Service, now);
    if (!query.Refusal.empty())
      content.Info = {InfoEntry::Unserved,
                      fmt::format("🚫 {} | {}", client.Email, options.Info.WordsFor(query.Refusal))};
    // Whoever has no server is told so in each format.
    if (content.Info.Is == InfoEntry::Unserved) content.Exists = content.HasInactiveLink = true;
  }
  content.Names = Names(options.Names);
  content.Owner = ToClient(subscribers.front().Record);
  content.PublicHost = options.PublicHost;
  content.Zone = options.Names.Zone;
  return content;
}

// Asks for all clients at once, pairs each answer with the inbounds of its client and merges them
// with Together. An email missing from the answer gets a default ClientService, as operator[]
// creates one.
Result<void> Collector::addService(Content& content, const std::vector<Subscriber>& subscribers) const {
  std::vector<std::string> emails;
  for (const Subscriber& one : subscribers) emails.push_back(one.Record.Email);
  auto byEmail = TRY(sources_.ServicesOf(emails));
  std::vector<Sharer> sharers;
  for (const Subscriber& one : subscribers) {
    Sharer& sharer = sharers.emplace_back(std::move(byEmail[one.Record.Email]));
    for (const ClientInbound& attachment : one.Attachments) sharer.Inbounds.push_back(attachment.InboundId);
  }
  content.Service = Together(sharers);
  if (!content.Service.IsServed) return {};
  // A set, as several hindrances may name the same inbound. Its name is the remark, or the tag if
  // that is empty, and an inbound that can't be read is left out without failing the call.
  std::set<std::int64_t> hindered;
  for (const Hindrance& one : content.Service.Hindrances)
    if (one.Reason != Hindrance::OldSubscription && one.Reason != Hindrance::OldLink)
      hindered.insert(one.Inbounds.begin(), one.Inbounds.end());
  for (const std::int64_t id : hindered)
    if (const auto inbound = sources_.Inbounds.Get(id))
      content.HinderedServers.push_back((*inbound)->Row.Remark.empty() ? (*inbound)->Row.Tag
                                                                       : (*inbound)->Row.Remark);
  return {};
}

// Unlike Collect, it filters neither by Enable nor by IsReachable, and an inbound that can't be
// read fails the call.
Result<Content> Collector::OfClient(const std::string& host, const std::string& email) const {
  const Subscriber subscriber = TRY(store::ReadSubscriber(sources_.Database, email));
  const Options options = TRY(readOptions(sources_.Database, host, Audience::Reader, {&subscriber, 1}));
  Walk walk(sources_.Database, {.Address = options.Address});
  for (const ClientInbound& attachment : subscriber.Attachments) {
    const auto inbound = TRY(sources_.Inbounds.Get(attachment.InboundId));
    walk.Add(inbound, matchingClients(*inbound, {{store::AttachedClient(subscriber.Record, attachment)}}));
  }
  Content content{.Names = Names(options.Names)};
  walk.Finish(content);
  return content;
}

Result<Content> Collector::OfInbounds(const std::string& host, std::int64_t userId) const {
  const Options options = TRY(readOptions(sources_.Database, host, Audience::Reader));
  Walk walk(sources_.Database, {.Address = options.Address});
  for (const std::int64_t id : TRY(store::InboundIdsOfUser(sources_.Database, userId))) {
    const auto inbound = TRY(sources_.Inbounds.Get(id));
    Members members;
    for (Client& client : TRY(store::ListForInbound(sources_.Database, id)))
      members.push_back({std::move(client)});
    walk.Add(inbound, matchingClients(*inbound, std::move(members)));
  }
  Content content{.Names = Names(options.Names)};
  walk.Finish(content);
  return content;
}

Result<std::string> Collector::PublicHostOf(const std::string& requestHost) const {
  return TRY(readOptions(sources_.Database, requestHost, Audience::Reader)).PublicHost;
}

Result<Collector::Options> Collector::readOptions(db::Handle& handle, const std::string& host,
                                                  Audience audience,
                                                  std::span<const Subscriber> subscribers) const {
  using S = AllSetting;
  static const S defaults;
  const S stored =
      TRY((sources_.Settings.GetSome<&S::SubDomain, &S::WebDomain, &S::SubURI, &S::SubHostSortMode,
                                     &S::RemarkTemplate, &S::SubInfoNodeEnable, &S::SubShowIdentityOnAllLinks,
                                     &S::SubExpiredTemplate, &S::SubTrafficDepletedTemplate,
                                     &S::SubCalendarExpireInclusive, &S::TimeLocation, &S::TgLang>(handle)));
  // Puts the default in place of a text stored empty. Names takes RemarkTemplate as stored, even
  // if empty, whereas Info takes it filled.
  const auto filled = [&](std::string S::*text) {
    return (stored.*text).empty() ? defaults.*text : stored.*text;
  };

  const UnixMs now = sources_.Now();
  const Calendar own(TimeZone::Load(filled(&S::TimeLocation)).value_or(TimeZone()));
  const TimeZone zone = zoneOf(TRY(store::Calendars::Read(handle, sources_.Settings, own, now)), subscribers);
  // SubDomain wins over WebDomain. If both are empty, Address below falls back to the public host.
  const std::string domain = stored.SubDomain.empty() ? stored.WebDomain : stored.SubDomain;
  Options options{
      .PublicHost = PublicHost(host, {domain, hostOf(stored.SubURI)}, sources_.OwnHost),
      .HostsFirst = stored.SubHostSortMode == "hosts-first",
      .Names = {.Template = stored.RemarkTemplate,
                .For = audience,
                .ShowIdentityOnAllLinks = stored.SubShowIdentityOnAllLinks,
                .HasInfoEntry = audience == Audience::App && stored.SubInfoNodeEnable,
                .Now = now,
                .Zone = zone},
      .Info = {filled(&S::RemarkTemplate), filled(&S::SubExpiredTemplate),
               filled(&S::SubTrafficDepletedTemplate), zone,
               [&languages = sources_.Languages, language = stored.TgLang](std::string_view reason) {
                 // Runs after readOptions has returned, so the language is captured by copy,
                 // stored being gone by then. A reason x is looked up as hindrance.x.
                 return languages.Text(language, fmt::format("hindrance.{}", reason));
               }},
  };
  options.Address = domain.empty() ? options.PublicHost : domain;
  if (stored.SubCalendarExpireInclusive) options.Calendar = zone;
  return options;
}

}  // namespace subscription
