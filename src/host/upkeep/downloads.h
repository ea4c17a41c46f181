// Downloads of published releases, from the public code host or a mirror with the same layout. They leave
// through the panel's proxy. Thread-safe.
#pragma once

#include "base/process/environment.h"
#include "net/http_client.h"

namespace host {

class Downloads {
 public:
  // Both addresses come from the operator, so they may be private or plain HTTP.
  struct Options {
    std::string CoreReleases = "https://api.github.com/repos/XTLS/Xray-core/releases";
    std::string Host = "https://github.com";  // without a final "/"
    std::chrono::seconds StallTime{30};

    // Returns the defaults, unless TOLVI_CORE_RELEASES and TOLVI_DOWNLOAD_HOST replace them.
    static Options Of(const Environment& environment);
  };

  // `proxy` returns the URL of the proxy to use now, or "" for none.
  Downloads(const net::HttpClient& client, std::function<std::string()> proxy, Options options)
      : client_(client), proxy_(std::move(proxy)), options_(std::move(options)) {}

  const std::string& CoreReleasesUrl() const { return options_.CoreReleases; }

  // `name` is "owner/repository".
  std::string RepositoryUrl(std::string_view name) const;

  // Like HttpClient::Send. Fails with Expired if the transfer stalls, and if a web page comes in its place.
  Result<net::Response> Send(const Context& context, net::Request request) const;

  // Returns the first 64 KiB of a file of digests. Fails for any status but 200.
  Result<std::string> FetchDigests(const Context& context, const std::string& url) const;

 private:
  const net::HttpClient& client_;
  const std::function<std::string()> proxy_;
  const Options options_;
};

// Returns the digest of a file of any size, in lower-case hex.
Result<std::string> Sha256OfFile(const std::string& path);

}  // namespace host
