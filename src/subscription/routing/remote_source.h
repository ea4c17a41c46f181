// One remote source of routing rules: fetching it, and the form in which its last valid value is stored.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/time/time.h"
#include "net/http_client.h"
#include "subscription/routing/payload.h"

namespace subscription {

// The setting that names the source: subRoutingRules, subJsonRoutingRules or subClashRules.
enum class RemoteRoutingKind { Happ, JsonHapp, Clash };

// Returns "happ", "jsonhapp" or "clash".
std::string_view NameOf(RemoteRoutingKind kind);

// The last valid value of a source.
struct RemoteRoutingCacheEntry {
  std::string Source;  // the URL
  std::string Content;  // a Happ deeplink, or the YAML of a Clash document
  std::int64_t FetchedAt = 0;  // Unix seconds
  std::string ETag;
  std::string LastModified;
  std::shared_ptr<const ClashLayout> ClashWithoutDns;  // null for the Happ kinds
  std::shared_ptr<const ClashLayout> ClashWithDns;  // null for the Happ kinds
};

// Sends a request as HttpClient::Send does.
using SendRequest = std::function<Result<net::Response>(const Context&, net::Request)>;

// Fetches and checks the source within 6 seconds, from public addresses and over HTTPS only. With `cached`,
// which may be null, the request is conditional. The caller sets FetchedAt.
Result<RemoteRoutingCacheEntry> FetchRemoteRouting(const Context& context, const SendRequest& send,
                                                   RemoteRoutingKind kind, const std::string& url,
                                                   const RemoteRoutingCacheEntry* cached);

// The key of the settings row that keeps the kind's last valid value.
std::string RemoteRoutingSettingKey(RemoteRoutingKind kind);

std::string EncodeStoredRouting(const RemoteRoutingCacheEntry& entry);

// Checks the stored value like a fetched one.
Result<RemoteRoutingCacheEntry> DecodeStoredRouting(RemoteRoutingKind kind, std::string_view stored);

}  // namespace subscription
