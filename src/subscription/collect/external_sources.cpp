#include "subscription/collect/external_sources.h"

#include "base/due.h"
#include "base/logger.h"
#include "base/text.h"
#include "base/unicode.h"
#include "model/links/reader.h"
#include "store/clients/external_links.h"

namespace subscription {
namespace {

using namespace std::chrono_literals;

constexpr auto longestFetch = 6s;
constexpr auto patience = longestFetch + 1s;
constexpr auto patienceAfterFailure = 1s;
constexpr std::chrono::milliseconds lifeOfLinks = 5min;
constexpr std::chrono::milliseconds lifeOfFailure = 30s;
constexpr std::chrono::milliseconds patienceOfApps = 5min;
constexpr std::size_t mostSources = 256;
constexpr std::size_t largestBody = 2 << 20;

// The largest body holds about as many real links. Of tiny ones it holds enough to exhaust the memory, as
// each becomes a whole configuration.
constexpr std::size_t mostLinks = 10'000;

// One line that is not text may make an app refuse the whole subscription. The name is escaped later.
bool isLink(std::string_view line) {
  if (line.starts_with('#') || !line.contains("://") || line.contains('\0')) return false;
  std::string_view rest = line.substr(0, line.find('#'));
  while (const std::size_t size = CharacterSize(rest)) rest.remove_prefix(size);
  return rest.empty();
}

// Returns the scheme and host. The rest of the URL is a credential.
std::string withoutSecrets(std::string_view url) {
  const std::size_t start = std::min(url.find("://"), url.size());
  std::string_view host = url.substr(std::min(start + 3, url.size()));
  host = host.substr(0, host.find_first_of("/?#"));
  return fmt::format("{}://{}", url.substr(0, start), host.substr(host.rfind('@') + 1));
}

}  // namespace

std::vector<std::string> DecodeSubscriptionBody(std::string_view body) {
  std::vector<std::string> links;
  for (const std::string& line : Split(UnwrapSubscriptionBody(body), '\n')) {
    if (std::string link = Trim(line); isLink(link)) links.push_back(std::move(link));
    if (links.size() == mostLinks) break;
  }
  return links;
}

std::vector<ExternalSources::Links> ExternalSources::Get(const std::vector<Wanted>& wanted) {
  const auto start = std::chrono::steady_clock::now();
  std::unique_lock lock(mutex_);
  std::vector<std::shared_ptr<Source>> sources;
  for (const Wanted& one : wanted) sources.push_back(startIfDue(one));
  trim();

  if (waiting_ < MostWaiting && !tasks_.Life().Ended()) {
    ++waiting_;
    for (const auto& source : sources)
      fetched_.wait_until(lock, start + (source->HasFailed ? patienceAfterFailure : patience),
                          [&] { return !source->IsFetching; });
    --waiting_;
  }
  std::vector<Links> links;
  for (const auto& source : sources) links.push_back(linksOf(*source));
  return links;
}

std::shared_ptr<ExternalSources::Source> ExternalSources::startIfDue(const Wanted& wanted) {
  const UnixMs now = sources_.Now();
  std::shared_ptr<Source>& source = cache_[wanted.Url];
  if (!source)
    source = std::make_shared<Source>(
        Source{.MissedUntil = wanted.HasDelivered ? now + patienceOfApps.count() : 0});
  if (source->IsFetching || !IsDue(now, source->DueAt, lifeOfLinks)) return source;
  source->IsFetching = tasks_.Start(
      "external subscription",
      [this, url = wanted.Url, source](const Context& context) { refresh(context, url, *source); });
  return source;
}

ExternalSources::Links ExternalSources::linksOf(const Source& source) const {
  static const Links none = std::make_shared<std::vector<std::string>>();
  const bool isMissed = !source.DueAt || !IsDue(sources_.Now(), source.MissedUntil, patienceOfApps);
  return source.LastGood || isMissed ? source.LastGood : none;
}

void ExternalSources::refresh(const Context& context, const std::string& url, Source& source) {
  Result<std::vector<std::string>> links = Fail("internal error");
  RunGuarded("external subscription", [&] { links = fetch(context, url); });
  const std::string error = links ? "" : links.error().Text;
  {
    const std::lock_guard lock(mutex_);
    source.IsFetching = false;
    source.HasFailed = !links;
    source.DueAt = sources_.Now() + (links ? lifeOfLinks : lifeOfFailure).count();
    if (links) source.LastGood = std::make_shared<std::vector<std::string>>(*std::move(links));
  }
  fetched_.notify_all();
  if (context.Ended()) return;

  const auto recorded = sources_.Writer.Run(
      [&](store::Write& write) { return store::RecordExternalSubscriptionFetch(write, url, error); });
  if (!recorded)
    logger::Warning("sub: recording fetch status for external subscription {}: {}",
                    Quoted(withoutSecrets(url)), recorded.error().Text);
}

Result<std::vector<std::string>> ExternalSources::fetch(const Context& context,
                                                        const std::string& url) const {
  net::Request request{.Url = url, .AllowPrivate = true, .Time = longestFetch, .BodyLimit = largestBody};
  request.Headers.push_back(
      {"User-Agent", sources_.Settings.GetExternalSubUserAgent().value_or("v2rayNG/1.8.5")});
  if (std::string hwid = sources_.Settings.ExternalSubscriptionHwid(); !hwid.empty())
    request.Headers.push_back({"X-HWID", std::move(hwid)});

  const auto response = sources_.Http.Send(context, std::move(request));
  if (!response && response.error().Is(net::TooLarge))
    return Fail("subscription response body exceeds size limit");
  if (!response) return tl::unexpected(response.error());
  if (response->Status / 100 != 2) return Fail("non-2xx subscription response");
  return DecodeSubscriptionBody(response->Body);
}

// Drops the sources that are the longest overdue. One that is being fetched stays.
void ExternalSources::trim() {
  const auto age = [](const auto& entry) { return std::pair(entry.second->IsFetching, entry.second->DueAt); };
  while (cache_.size() > mostSources) {
    const auto oldest = std::ranges::min_element(cache_, {}, age);
    if (oldest->second->IsFetching) return;
    cache_.erase(oldest);
  }
}

}  // namespace subscription
