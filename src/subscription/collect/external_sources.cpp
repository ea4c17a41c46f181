#include "subscription/collect/external_sources.h"

#include <filesystem>
#include <unordered_set>

#include "base/encoding/hash.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "base/threads/parallel.h"
#include "base/time/time.h"
#include "model/links/reader.h"
#include "net/http_url.h"

// Whoever claims a source fetches it, and nobody else does meanwhile. What is known of a source is guarded by
// mutex_. Its last good links stand in its file, which is replaced as a whole and so read without the
// lock, or in Unsaved, if the disk was full.
namespace subscription {
namespace {

using namespace std::chrono_literals;

constexpr auto longestFetch = 6s;
constexpr auto patience = longestFetch + 1s;
constexpr auto patienceAfterFailure = 1s;
constexpr std::chrono::milliseconds lifeOfLinks = 5min;
constexpr std::chrono::milliseconds lifeOfFailure = 30s;
constexpr std::chrono::milliseconds patienceOfApps = 5min;
constexpr int mostFetches = 32;
constexpr std::size_t largestBody = 2 << 20;
constexpr const char* reachSuffix = "-reach";

// The largest body holds about as many real links. Of tiny ones it holds enough to exhaust the memory, as
// each becomes a whole configuration.
constexpr std::size_t mostLinks = 10'000;

bool isSchemeCharacter(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '+' || c == '-'; }

// Pages and plain texts name addresses of the web, too; one that is a proxy has a login. One line that is not
// text may make an app refuse the whole subscription. The name is escaped later.
bool isLink(std::string_view line) {
  const std::string_view scheme = line.substr(0, line.find("://"));
  if (scheme.empty() || scheme.size() == line.size() || !std::ranges::all_of(scheme, isSchemeCharacter))
    return false;
  std::string_view rest = line.substr(0, line.find('#'));
  if ((scheme == "http" || scheme == "https") && !rest.contains('@')) return false;
  if (rest.find_first_of("<>\"") != rest.npos || line.contains('\0')) return false;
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

Result<bool> leadsToPrivate(const Context& context, const std::string& url) {
  const auto isPublic = net::RejectPrivateHost(context, TRY(net::HttpUrl::Parse(url)).Host);
  if (isPublic || isPublic.error().Is(net::PrivateAddress)) return !isPublic;
  return tl::unexpected(isPublic.error());
}

// The operator has named one service of his network, and not the others on the same machine.
Result<void> checkPort(const std::string& from, const std::string& to) {
  const net::HttpUrl named = TRY(net::HttpUrl::Parse(from)), next = TRY(net::HttpUrl::Parse(to));
  if (next.Port == named.Port || !EqualIgnoringCase(next.Host, named.Host)) return {};
  return Fail("the server redirects to its port {}; enter that address instead", next.Port);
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
  static const Links none = std::make_shared<std::vector<std::string>>();
  const auto start = std::chrono::steady_clock::now();
  std::vector<Links> links;
  std::vector<Entry> unread(wanted.size());
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    links.push_back(lastGood(wanted[i].Url));
    if (!links[i]) unread[i] = begin(wanted[i]);
  }
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    if (!unread[i]) continue;
    const bool mayBeMissed = waitFor(*unread[i], start);
    links[i] = lastGood(wanted[i].Url);
    if (!links[i] && !mayBeMissed) links[i] = none;
  }
  return links;
}

void ExternalSources::Refresh(const Context& context) {
  auto stored = store::ListExternalSubscriptions(sources_.Database);
  if (logger::WarnIfFailed(stored, "external subscriptions")) return;
  forgetOthers(*stored);
  std::erase_if(*stored, [&](const auto& one) { return !one.Enable || !isDue(one.Url); });
  RunParallel(stored->size(), mostFetches, [&](std::size_t i) {
    const store::ExternalSubscription& one = (*stored)[i];
    if (context.Ended()) return;
    if (const Claim claimed = claim({one.Url, one.HasDelivered}); claimed.IsGranted)
      refresh(context, one.Url, *claimed.Of);
  });
}

std::string ExternalSources::fileOf(const std::string& url) const {
  return sources_.Folder + "/" + Sha256Hex(url);
}

ExternalSources::Links ExternalSources::lastGood(const std::string& url) {
  {
    const LockGuard lock(mutex_);
    const auto known = known_.find(url);
    if (known != known_.end() && known->second->Unsaved) return known->second->Unsaved;
  }
  const auto text = ReadFile(fileOf(url));
  return text ? std::make_shared<std::vector<std::string>>(Split(*text, '\n')) : nullptr;
}

// Whether the operator has named a server of his own network. Whoever runs one outside could let its name
// lead there later, so this is decided once, and kept as long as any client has the address.
Result<bool> ExternalSources::isPrivate(const Context& context, const std::string& url) const {
  const std::string file = fileOf(url) + reachSuffix;
  if (const auto decided = ReadFile(file)) return *decided == "private";
  const bool isPrivate = TRY(leadsToPrivate(context, url));
  keep(file, isPrivate ? "private" : "public");
  return isPrivate;
}

bool ExternalSources::isDue(const std::string& url) {
  const LockGuard lock(mutex_);
  const auto known = known_.find(url);
  return known == known_.end() || IsDue(sources_.Now(), known->second->DueAt, lifeOfLinks);
}

// Grants the source if it is due and nobody else fetches it. Then the caller must call refresh.
ExternalSources::Claim ExternalSources::claim(const Wanted& wanted) {
  const UnixMs now = sources_.Now();
  const LockGuard lock(mutex_);
  Entry& entry = known_[wanted.Url];
  if (!entry)
    entry = std::make_shared<Source>(
        Source{.MissedUntil = wanted.HasDelivered ? now + patienceOfApps.count() : 0});
  if (entry->IsFetching || !IsDue(now, entry->DueAt, lifeOfLinks)) return {entry};
  entry->IsFetching = true;
  return {entry, true};
}

ExternalSources::Entry ExternalSources::begin(const Wanted& wanted) {
  const Claim claimed = claim(wanted);
  const auto fetch = [this, url = wanted.Url, source = claimed.Of](const Context& context) {
    refresh(context, url, *source);
  };
  if (claimed.IsGranted && !tasks_.Start("external subscription", fetch)) {
    const LockGuard lock(mutex_);
    claimed.Of->IsFetching = false;
  }
  return claimed.Of;
}

// Returns whether apps may have links of the source that it has just failed to deliver.
bool ExternalSources::waitFor(const Source& source, std::chrono::steady_clock::time_point start) {
  UniqueLock lock(mutex_);
  if (waiting_ < MostWaiting && !tasks_.Life().Ended()) {
    ++waiting_;
    fetched_.wait_until(lock, start + (source.HasFailed ? patienceAfterFailure : patience),
                        [&] { return !source.IsFetching; });
    --waiting_;
  }
  return !source.DueAt || !IsDue(sources_.Now(), source.MissedUntil, patienceOfApps);
}

void ExternalSources::refresh(const Context& context, const std::string& url, Source& source) {
  Result<std::vector<std::string>> links = Fail("internal error");
  Links unsaved;
  RunGuarded("external subscription", [&] {
    links = fetch(context, url);
    if (links && !keep(fileOf(url), Join(*links, "\n")))
      unsaved = std::make_shared<std::vector<std::string>>(*links);
  });
  const std::string error = links ? "" : links.error().Text;
  {
    const LockGuard lock(mutex_);
    source.IsFetching = false;
    source.HasFailed = !links;
    source.DueAt = sources_.Now() + (links ? lifeOfLinks : lifeOfFailure).count();
    if (links) source.Unsaved = unsaved;
  }
  fetched_.notify_all();
  if (context.Ended()) return;

  const auto recorded = sources_.Writer.Run(
      [&](store::Write& write) { return store::RecordExternalSubscriptionFetch(write, url, error); });
  if (!recorded)
    logger::Warning("sub: recording fetch status for external subscription {}: {}",
                    Quoted(withoutSecrets(url)), recorded.error().Text);
}

// The file is private, as links hold credentials.
bool ExternalSources::keep(const std::string& file, const std::string& text) const {
  if (const auto before = ReadFile(file); before && *before == text) return true;
  const auto kept = [&]() -> Result<void> {
    TRY(MakeFolder(sources_.Folder));
    return WriteFile(file, text, 0600);
  }();
  return !logger::WarnIfFailed(kept, "what external subscriptions tell is not kept");
}

Result<std::vector<std::string>> ExternalSources::fetch(const Context& context,
                                                        const std::string& url) const {
  const Context fetching = context.WithTimeout(longestFetch);
  net::Request request{.Url = url, .Time = longestFetch, .BodyLimit = largestBody};
  request.AllowPrivate = TRY(isPrivate(fetching, url));
  if (request.AllowPrivate)
    request.CheckRedirect = [&url](const std::string& next) { return checkPort(url, next); };
  request.Headers.push_back(
      {"User-Agent", sources_.Settings.GetExternalSubUserAgent().value_or("v2rayNG/1.8.5")});
  if (std::string hwid = sources_.Settings.ExternalSubscriptionHwid(); !hwid.empty())
    request.Headers.push_back({"X-HWID", std::move(hwid)});

  const auto response = sources_.Http.Send(fetching, std::move(request));
  if (!response && response.error().Is(net::TooLarge))
    return Fail("subscription response body exceeds size limit");
  if (!response) return tl::unexpected(response.error());
  if (response->Status / 100 != 2) return Fail("non-2xx subscription response");
  std::vector<std::string> links = DecodeSubscriptionBody(response->Body);
  // Servers send error pages with the status 200, too.
  if (links.empty()) return Fail("the answer holds no link that can be read");
  return links;
}

void ExternalSources::forgetOthers(const std::vector<store::ExternalSubscription>& stored) {
  std::unordered_set<std::string> urls, files;
  for (const store::ExternalSubscription& one : stored) {
    urls.insert(one.Url);
    files.insert({fileOf(one.Url), fileOf(one.Url) + reachSuffix});
  }
  {
    const LockGuard lock(mutex_);
    std::erase_if(known_,
                  [&](const auto& one) { return !urls.contains(one.first) && !one.second->IsFetching; });
  }
  std::error_code failure;
  for (std::filesystem::directory_iterator at(sources_.Folder, failure), end; !failure && at != end;
       at.increment(failure))
    if (std::error_code ignored; !files.contains(at->path().string())) std::filesystem::remove(*at, ignored);
}

}  // namespace subscription
