/*
 * Builds release addresses, sends requests through the proxy of the moment and hashes what
 * arrives. Send is the way out for callers and for FetchDigests alike: it sets the proxy and the
 * stall limit, whatever the request held, and refuses a web page.
 */
#include "host/upkeep/downloads.h"

#include <fstream>

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/text/text.h"
#include "host/remote_documents.h"

namespace host {
namespace {

constexpr std::chrono::seconds digestsTime(60);
constexpr std::size_t longestDigests = 64 << 10;
constexpr std::size_t filePiece = 256 << 10;

}  // namespace

Downloads::Options Downloads::Options::Of(const Environment& environment) {
  Options options;
  if (std::string url = Trim(environment.Get("TOLVI_CORE_RELEASES")); !url.empty())
    options.CoreReleases = std::move(url);
  // Final slashes are cut because RepositoryUrl puts in its own: "mirror//" becomes "mirror".
  if (const std::string url = Trim(environment.Get("TOLVI_DOWNLOAD_HOST")); !url.empty())
    options.Host = url.substr(0, url.find_last_not_of('/') + 1);
  return options;
}

std::string Downloads::RepositoryUrl(std::string_view name) const {
  return fmt::format("{}/{}", options_.Host, name);
}

Result<net::Response> Downloads::Send(const Context& context, net::Request request) const {
  request.Proxy = proxy_();
  request.AllowPrivate = true;
  request.StallTime = options_.StallTime;
  net::Response response = TRY(client_.Send(context, std::move(request)));
  TRY(RefuseWebPage(response));
  return response;
}

Result<std::string> Downloads::FetchDigests(const Context& context, const std::string& url) const {
  const net::Request request{
      .Url = url, .Time = digestsTime, .BodyLimit = longestDigests, .LongBody = net::Request::IsCut};
  net::Response response = TRY(Send(context, request));
  if (response.Status != 200) return Fail("unexpected HTTP {}", response.Status);
  return std::move(response.Body);
}

Result<std::string> Sha256OfFile(const std::string& path) {
  Sha256Sum sum;
  std::ifstream file(path, std::ios::binary);
  std::string piece(filePiece, '\0');
  // The last read may come up short and fail, yet what it got still counts: a file of 300 KiB
  // gives pieces of 256 and 44 KiB, then 0. A file that can't be opened gives 0 without reaching
  // its end, so the check below fails it.
  while (file.read(piece.data(), std::ssize(piece)).gcount() > 0)
    sum.Add({piece.data(), static_cast<std::size_t>(file.gcount())});
  if (!file.eof()) return Fail("read {}: {}", path, std::generic_category().message(errno));
  return HexEncode(std::move(sum).Digest());
}

}  // namespace host
