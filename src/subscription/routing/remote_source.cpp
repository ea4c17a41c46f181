#include "subscription/routing/remote_source.h"

#include "base/json/fields.h"
#include "base/text/text.h"
#include "net/http_url.h"
#include "net/url.h"

namespace subscription {
namespace {

using namespace std::chrono_literals;
using Entry = RemoteRoutingCacheEntry;
using Kind = RemoteRoutingKind;

constexpr auto patience = 6s;  // for all requests of one fetch
constexpr int mostRequests = 5;

constexpr Field storedFields[] = {
    Key<&Entry::Source>("source"),
    Key<&Entry::Content>("content"),
    Key<&Entry::FetchedAt>("fetchedAt"),
    Key<&Entry::ETag>("etag").OmitEmpty(),
    Key<&Entry::LastModified>("lastModified").OmitEmpty(),
};

std::size_t bodyLimit(Kind kind) { return kind == Kind::Clash ? 2 << 20 : 16 << 10; }

bool isRedirect(int status) { return (status >= 301 && status <= 303) || status == 307 || status == 308; }

Result<std::string> checkHeaderSize(std::string deeplink) {
  if (deeplink.size() > LongestRoutingHeader) return Fail("Happ routing header exceeds the size limit");
  return deeplink;
}

// Brings entry.Content into its normal form.
Result<Entry> normalizeRemoteRoutingContent(Kind kind, Entry entry) {
  if (kind != Kind::Clash) {
    std::string deeplink = TRY(NormalizeHappRouting(entry.Content));
    entry.Content = TRY(checkHeaderSize(std::move(deeplink)));
    return entry;
  }
  ClashRouting routing = TRY(NormalizeClashRouting(entry.Content));
  entry.Content = std::move(routing.Text);
  entry.ClashWithoutDns = routing.WithoutDns;
  entry.ClashWithDns = routing.WithDns;
  return entry;
}

net::Request requestFor(Kind kind, const std::string& url, const Entry* cached) {
  // A cut body still has its status, so that a long error page is not mistaken for long rules.
  net::Request request{.Url = url,
                       .Headers = {{"User-Agent", "korvo-remote-routing/1.0"}},
                       .Redirects = 0,
                       .ConnectTime = 4s,
                       .StallTime = 5s,
                       .BodyLimit = bodyLimit(kind) + 1,
                       .LongBody = net::Request::IsCut};
  if (cached && !cached->ETag.empty()) request.Headers.push_back({"If-None-Match", cached->ETag});
  if (cached && !cached->LastModified.empty())
    request.Headers.push_back({"If-Modified-Since", cached->LastModified});
  return request;
}

Result<std::string> redirectTarget(const std::string& location, const std::string& from) {
  const auto target = net::HttpUrl::Parse(location, from);
  const auto url = net::ParseRemoteRoutingURL(target ? target->Text : "");
  if (!url || url->empty()) return Fail("remote routing redirect must stay on an absolute HTTPS URL");
  return url;
}

// Follows redirects. One to a Happ deeplink is returned as the response.
Result<net::Response> download(const Context& context, const SendRequest& send, net::Request request) {
  for (int sent = 1;; ++sent) {
    net::Response response = TRY(send(context, request));
    const std::string location = Trim(response.GetHeader("Location"));
    if (!isRedirect(response.Status) || location.empty()) return response;
    if (sent == mostRequests) return Fail("stopped after {} redirects", mostRequests);
    if (EqualIgnoringCase(location.substr(0, 5), "happ:")) return response;
    request.Url = TRY(redirectTarget(location, request.Url));
  }
}

Result<Entry> revalidated(const Entry* cached, const net::Response& response) {
  if (!cached) return Fail("remote source returned 304 without a cached value");
  Entry entry = *cached;
  if (std::string tag = Trim(response.GetHeader("ETag")); !tag.empty()) entry.ETag = tag;
  if (std::string time = Trim(response.GetHeader("Last-Modified")); !time.empty()) entry.LastModified = time;
  return entry;
}

Result<Entry> fromHappRedirect(const std::string& url, const net::Response& response) {
  const auto deeplink =
      TRY(Wrap(NormalizeHappRouting(response.GetHeader("Location")), "invalid Happ redirect target"));
  std::string content = TRY(checkHeaderSize(deeplink));
  return Entry{.Source = url, .Content = std::move(content)};
}

}  // namespace

std::string_view NameOf(Kind kind) {
  return kind == Kind::Happ ? "happ" : kind == Kind::JsonHapp ? "jsonhapp" : "clash";
}

Result<Entry> FetchRemoteRouting(const Context& context, const SendRequest& send, Kind kind,
                                 const std::string& url, const Entry* cached) {
  net::Response response = TRY(download(context.WithTimeout(patience), send, requestFor(kind, url, cached)));
  if (response.Status == 304) return revalidated(cached, response);
  if (kind != Kind::Clash && isRedirect(response.Status)) return fromHappRedirect(url, response);
  if (response.Status != 200) return Fail("remote source returned HTTP {}", response.Status);
  if (response.Body.size() > bodyLimit(kind)) return Fail("remote routing response exceeds the size limit");
  return normalizeRemoteRoutingContent(kind, {.Source = url,
                                              .Content = std::move(response.Body),
                                              .ETag = Trim(response.GetHeader("ETag")),
                                              .LastModified = Trim(response.GetHeader("Last-Modified"))});
}

std::string RemoteRoutingSettingKey(Kind kind) {
  return fmt::format("_subRemoteRoutingCache_{}", NameOf(kind));
}

std::string EncodeStoredRouting(const Entry& entry) {
  std::string text;
  AppendJson(text, storedFields, &entry);
  return text;
}

Result<Entry> DecodeStoredRouting(Kind kind, std::string_view stored) {
  Entry entry;
  TRY(ReadJson(storedFields, stored, &entry));
  if (TRY(net::ParseRemoteRoutingURL(entry.Source)).empty()) return Fail("the source is not an HTTPS URL");
  if (entry.FetchedAt <= 0) return Fail("the time of the fetch is missing");
  return normalizeRemoteRoutingContent(kind, std::move(entry));
}

}  // namespace subscription
