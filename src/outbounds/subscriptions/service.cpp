#include "outbounds/subscriptions/service.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/links/reader.h"
#include "net/address_guard.h"
#include "net/http_url.h"
#include "net/url.h"
#include "outbounds/subscriptions/tags.h"

namespace outbounds {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t largestBody = 8 << 20;
constexpr std::int64_t usualInterval = 600;  // seconds

constexpr auto judgingTime = 30s;  // for the core's verdicts on a list that was fetched
constexpr auto judgingTimeOfBuild = 10s;  // for those on all outbounds, while a configuration is built

// So many outbounds of all subscriptions get into a configuration. More would exhaust a small machine's
// memory.
constexpr std::size_t mostActive = 5000;

constexpr std::size_t mostWarnings = 10;

// If a list is fetched through an outbound of its own and that fails, so many others of it are tried.
constexpr std::size_t mostOtherWays = 4;
constexpr auto patienceOnOtherWays = 7s;

// The server was reached, whatever it has said.
constexpr ErrorKind Answered;

std::vector<std::string> tagsOf(const OutboundSubscription& subscription) {
  std::vector<std::string> tags;
  const auto outbounds = ParseJson(subscription.LastFetchedOutbounds);
  if (outbounds && outbounds->is_array())
    for (const json::value& outbound : outbounds->get_array()) tags.emplace_back(FindText(outbound, "tag"));
  return tags;
}

std::string nameOf(const json::value& outbound) { return LinkName(FindText(outbound, "tag")); }

bool isUnjudged(const Result<void>& verdict) { return !verdict && verdict.error().Is(core::Unjudged); }

// Returns the core's verdicts, and logs the first refusals.
std::vector<Result<void>> askCore(core::OutboundVerdicts& core, const Context& context,
                                  std::span<const json::value> outbounds, std::int64_t id) {
  std::vector<Result<void>> verdicts = core.Judge(context, outbounds);
  std::size_t refused = 0;
  for (std::size_t i = 0; i < outbounds.size(); ++i)
    if (!verdicts[i] && !isUnjudged(verdicts[i]) && ++refused <= mostWarnings)
      logger::Warning("outbound sub {}: dropping outbound {} rejected by xray-core: {}", id,
                      Quoted(nameOf(outbounds[i])), verdicts[i].error().Text);
  if (const auto one = std::ranges::find_if(verdicts, isUnjudged); one != verdicts.end())
    logger::Warning("outbound sub {}: some outbounds can't be checked: {}", id, one->error().Text);
  if (refused > mostWarnings)
    logger::Warning("outbound sub {}: dropping {} more outbounds rejected by xray-core", id,
                    refused - mostWarnings);
  return verdicts;
}

Result<std::string> receive(const net::HttpClient& http, const Context& context, net::Request request) {
  auto answer = http.Send(context, std::move(request));
  if (!answer && answer.error().Is(net::TooLarge))
    return FailAs(Answered, "outbound subscription response body exceeds size limit (limit: {} bytes)",
                  largestBody);
  if (!answer) return tl::unexpected(std::move(answer).error());
  if (answer->Status != 200) return FailAs(Answered, "http {}", answer->Status);
  return std::move(answer->Body);
}

std::int64_t countOutbounds(const std::string& list) {
  const auto elements = SplitJsonArray(list);
  return elements ? std::ssize(*elements) : 0;
}

}  // namespace

// What a list serves and the core accepts.
struct Subscriptions::Fetched {
  std::string Url;  // as it was asked for
  std::vector<ParseResult> Links;
  std::string Fault;  // what was left out

  // Puts the outbounds into the row, with the tags that it knows for them, and returns them.
  json::array PutInto(OutboundSubscription& row) const {
    std::vector<ParseResult> links = Links;
    json::array names;
    for (const ParseResult& link : links) names.emplace_back(LinkName(FindText(link.Outbound, "tag")));
    const std::string prefix = row.TagPrefix.empty() ? fmt::format("sub{}-", row.Id) : row.TagPrefix;
    AssignStableTags(links, KnownTags(row), prefix);
    json::object identities;
    json::array outbounds;
    for (ParseResult& link : links) {
      identities[link.Identity] = link.Outbound.at("tag");
      outbounds.push_back(std::move(link.Outbound));
    }
    row.Url = Url;
    row.LinkIdentities = CompactJson(std::move(identities));
    row.LinkNames = CompactJson(std::move(names));
    row.LastFetchedOutbounds = CompactJson(outbounds);
    row.LastError = Fault;
    return outbounds;
  }
};

Result<std::vector<OutboundSubscription>> Subscriptions::List() const {
  auto rows = TRY(store::ListOutboundSubscriptions(sources_.Database));
  for (OutboundSubscription& row : rows) {
    row.OutboundCount = countOutbounds(row.LastFetchedOutbounds);
    row.LastFetchedOutbounds.clear();
    row.LinkIdentities.clear();
    row.LinkNames.clear();
  }
  return rows;
}

Result<OutboundSubscription> Subscriptions::Create(const Context& context,
                                                   const OutboundSubscription& wanted) {
  const OutboundSubscription subscription = TRY(checked(context, wanted));
  return sources_.Writer.Run(
      [&](store::Write& write) { return store::InsertOutboundSubscription(write, subscription); });
}

Result<void> Subscriptions::Update(const Context& context, const OutboundSubscription& wanted) {
  TRY(store::GetOutboundSubscription(sources_.Database, wanted.Id));
  const OutboundSubscription subscription = TRY(checked(context, wanted));
  TRY(sources_.Writer.Run(
      [&](store::Write& write) { return store::UpdateOutboundSubscription(write, subscription); }));
  hooks_.NeedReconcile();  // it may be switched on or off
  return {};
}

Result<void> Subscriptions::Delete(std::int64_t id) {
  TRY(sources_.Writer.Run([&](store::Write& write) { return store::DeleteOutboundSubscription(write, id); }));
  hooks_.NeedReconcile();
  return {};
}

Result<void> Subscriptions::Move(std::int64_t id, store::Toward end) {
  TRY(sources_.Writer.Run(
      [&](store::Write& write) { return store::MoveOutboundSubscription(write, id, end); }));
  hooks_.NeedReconcile();
  return {};
}

Result<json::array> Subscriptions::Refresh(const Context& context, std::int64_t id) {
  const OutboundSubscription asked = TRY(store::GetOutboundSubscription(sources_.Database, id));
  if (Trim(asked.Url).empty()) return FailAt({"url", "required"}, "subscription has no valid URL\n");
  const auto fetched = fetch(context, asked);
  if (!fetched && context.Ended()) return tl::unexpected(fetched.error());  // that was not the list's fault
  json::array outbounds;
  const auto stored = sources_.Writer.Run([&](store::Write& write) -> Result<bool> {
    if (!fetched) return store::StoreFetchError(write, id, asked.Url, fetched.error().Text);
    auto row = store::GetOutboundSubscription(write, id);
    if (!row && row.error().Is(db::NotFound)) return false;
    if (!row) return tl::unexpected(row.error());
    outbounds = fetched->PutInto(*row);
    row->LastUpdated = sources_.Now() / 1000;
    return store::StoreFetchedOutbounds(write, *row, asked.Url);
  });
  if (!fetched) return tl::unexpected(fetched.error());
  if (!TRY(stored)) return Fail("the subscription was changed meanwhile; refresh it again\n");
  hooks_.NeedReconcile();
  return outbounds;
}

Result<json::array> Subscriptions::Preview(const Context& context, const OutboundSubscription& wanted) const {
  OutboundSubscription subscription = TRY(checked(context, wanted));
  if (subscription.TagPrefix.empty())
    subscription.TagPrefix = TRY(store::NextDefaultSubPrefix(sources_.Database));
  return TRY(fetch(context, subscription)).PutInto(subscription);
}

Result<int> Subscriptions::RefreshAllEnabled(const Context& context) {
  int refreshed = 0;
  for (const auto& [id, remark] :
       TRY(store::GetDueOutboundSubscriptions(sources_.Database, sources_.Now()))) {
    if (context.Ended()) break;
    if (const auto done = Refresh(context, id)) ++refreshed;
    else logger::Warning("outbound sub {} ({}) refresh failed: {}", id, remark, done.error().Text);
  }
  return refreshed;
}

Result<core::SubscriptionOutbounds> Subscriptions::GetActive() const {
  const Context context = Context().WithTimeout(judgingTimeOfBuild);
  bool areJudged = true;
  core::SubscriptionOutbounds active;
  std::size_t count = 0;
  for (const OutboundSubscription& row : TRY(store::GetEnabledOutboundSubscriptions(sources_.Database))) {
    if (Trim(row.LastFetchedOutbounds).empty()) continue;
    auto stored = ParseJson(row.LastFetchedOutbounds);
    if (!stored || !stored->is_array()) {
      logger::Warning("outbound sub {} has corrupt LastFetchedOutbounds: {}", row.Id,
                      stored ? "not an array" : stored.error().Text);
      continue;
    }
    json::array& outbounds = stored->get_array();
    if (count + outbounds.size() > mostActive) {
      logger::Warning("outbound sub {}: the core gets only the first {} outbounds of all subscriptions",
                      row.Id, mostActive);
      outbounds.resize(mostActive - count);
    }
    count += outbounds.size();
    const auto verdicts = askCore(sources_.Verdicts, context, outbounds, row.Id);
    auto& list = row.Prepend ? active.First : active.Last;
    for (std::size_t i = 0; i < outbounds.size(); ++i) {
      const Result<void>& verdict = verdicts[i];
      const bool isUntried = !verdict && verdict.error().Is(core::Untried);
      if (isUntried || isUnjudged(verdict)) areJudged = false;
      // Without a verdict now, that of the fetch holds. Rules may need the outbound.
      if (verdict || isUnjudged(verdict)) list.push_back(std::move(outbounds[i]));
    }
  }
  // The next configuration tries again.
  if (!areJudged) hooks_.NeedReconcile();
  return active;
}

Result<OutboundSubscription> Subscriptions::checked(const Context& context,
                                                    OutboundSubscription wanted) const {
  auto url = net::SanitizePublicHTTPURL(context, wanted.Url, wanted.AllowPrivate);
  if (!url)
    return FailAt({url.error().Is(net::PrivateAddress) ? "allowPrivate" : "url"},
                  FailAs(BadSubscriptionUrl, "invalid subscription URL: {}\n", url.error().Text).value());
  if (url->empty()) return FailAs(BadSubscriptionUrl, "subscription URL is required\n");
  return OutboundSubscription{
      .Id = wanted.Id,
      .Remark = Trim(wanted.Remark),
      .Url = *std::move(url),
      .Enabled = wanted.Enabled,
      .AllowPrivate = wanted.AllowPrivate,
      .AllowInsecure = wanted.AllowInsecure,
      .UserAgent = Trim(wanted.UserAgent),
      .TagPrefix = Trim(wanted.TagPrefix),
      .UpdateInterval = wanted.UpdateInterval > 0 ? wanted.UpdateInterval : usualInterval,
      .Prepend = wanted.Prepend};
}

net::Request Subscriptions::requestFor(const Context& context,
                                       const OutboundSubscription& subscription) const {
  const std::string agent = Trim(subscription.UserAgent);
  net::Request request{
      .Url = subscription.Url,
      .Headers = {{"User-Agent", agent.empty() ? "korvo-outbound-sub/1.0" : agent}},
      .Proxy = sources_.Proxy(),
      .AllowPrivate = subscription.AllowPrivate,
      .Tls = {.Check = subscription.AllowInsecure ? net::TlsOptions::SkipVerify : net::TlsOptions::Verify},
      .Time = 30s,
      .BodyLimit = largestBody};
  if (std::string hwid = sources_.Settings.ExternalSubscriptionHwid(); !hwid.empty())
    request.Headers.push_back({"X-HWID", std::move(hwid)});
  // A proxy resolves names by itself, out of the address guard's sight.
  if (!subscription.AllowPrivate)
    request.CheckRedirect = [&context](const std::string& url) -> Result<void> {
      return net::RejectPrivateHost(context.WithTimeout(5s), TRY(net::HttpUrl::Parse(url)).Host);
    };
  return request;
}

// Where the outbound fails that the operator has chosen for the panel's requests, others of the same list
// take its place, but never a direct connection.
Result<std::string> Subscriptions::download(const Context& context, const OutboundSubscription& subscription,
                                            const net::Request& request) const {
  Result<std::string> body = receive(sources_.Http, context, request);
  if (body || body.error().Is(Answered) || request.Proxy.empty()) return body;
  const std::string chosen = TRY(sources_.Settings.Get<&AllSetting::PanelOutbound>());
  std::vector<std::string> ways = tagsOf(subscription);
  if (!std::erase(ways, chosen)) return body;
  ways.resize(std::min(ways.size(), mostOtherWays));
  for (const std::string& tag : ways) {
    if (context.Ended()) break;
    Result<std::string> other = body;
    sources_.Through(tag, [&](const std::string& proxy) {
      net::Request again = request;
      again.Proxy = proxy;
      again.Time = patienceOnOtherWays;
      if (!proxy.empty()) other = receive(sources_.Http, context, std::move(again));
    });
    if (other || other.error().Is(Answered)) return other;
  }
  return body;
}

Result<Subscriptions::Fetched> Subscriptions::fetch(const Context& context,
                                                    const OutboundSubscription& subscription) const {
  net::Request request = requestFor(context, subscription);
  request.Url = TRY(net::SanitizePublicHTTPURL(context, request.Url, request.AllowPrivate));
  const std::string url = request.Url;
  const std::string body = TRY(download(context, subscription, request));
  std::vector<ParseResult> links = ParseSubscriptionBody(body);
  // Servers send error pages with the status 200, too.
  if (links.empty()) return Fail("the answer holds no link that can be read");
  Fetched fetched = TRY(judgeLinks(context, std::move(links), subscription.Id));
  fetched.Url = url;
  return fetched;
}

Result<Subscriptions::Fetched> Subscriptions::judgeLinks(const Context& context,
                                                         std::vector<ParseResult> links,
                                                         std::int64_t id) const {
  std::vector<json::value> outbounds;
  for (ParseResult& link : links) outbounds.emplace_back(std::move(link.Outbound));
  const Context judging = context.WithTimeout(judgingTime);
  Fetched fetched;
  std::vector<ParseResult>& kept = fetched.Links;
  std::string firstRefusal;
  std::size_t judged = 0;
  while (judged < links.size() && kept.size() < mostActive) {
    const std::size_t start = judged;
    judged = std::min(links.size(), start + mostActive - kept.size());
    const auto verdicts =
        askCore(sources_.Verdicts, judging, std::span(outbounds).subspan(start, judged - start), id);
    for (std::size_t i = start; i < judged; ++i) {
      const Result<void>& verdict = verdicts[i - start];
      if (isUnjudged(verdict) && judging.Ended() && !context.Ended())  // the verdicts so far are remembered
        return Fail("not all links could be checked in time; the next fetch goes on from there");
      if (isUnjudged(verdict)) return Wrap(verdict.error(), "checking {}", nameOf(outbounds[i]));
      if (verdict) kept.push_back({std::move(outbounds[i].get_object()), std::move(links[i].Identity)});
      else if (firstRefusal.empty())
        firstRefusal = fmt::format("{}: {}", nameOf(outbounds[i]), verdict.error().Text);
    }
  }
  if (!firstRefusal.empty())
    fetched.Fault =
        fmt::format("dropped {} outbound(s) the xray core rejects: {}", judged - kept.size(), firstRefusal);
  else if (judged < links.size())
    fetched.Fault = fmt::format("kept only the first {} outbounds", kept.size());
  return fetched;
}

}  // namespace outbounds
