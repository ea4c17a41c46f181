#include "runtime/node/transport.h"

#include "base/encoding/encoding.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "net/http_url.h"
#include "net/url.h"

namespace runtime {
namespace {

Result<std::string> urlOf(const Node& node, std::string_view path) {
  const std::string host = TRY(net::NormalizeHost(node.Address));
  if (node.Port < 1 || node.Port > 65535) return Fail("invalid node port {}", node.Port);
  std::vector<std::string> folders = Split(net::NormalizeBasePath(node.BasePath), '/');
  for (std::string& folder : folders) folder = UrlEncode(folder);
  return fmt::format("{}://{}{}{}", node.Scheme == "http" ? "http" : "https", JoinHostPort(host, node.Port),
                     Join(folders, "/"), path);
}

// A panel with TLS redirects plain requests to itself, on the same port. Any other target must get neither
// the token nor the client certificate nor the clients' secrets in the body.
Result<void> checkRedirect(const net::HttpUrl& node, const std::string& target) {
  const net::HttpUrl next = TRY(net::HttpUrl::Parse(target));
  if (!EqualIgnoringCase(next.Host, node.Host) || next.Port != node.Port)
    return Fail("the node redirects to another server; enter the address that it redirects to");
  if (node.Scheme == "https" && next.Scheme != "https") return Fail("the node redirects to plain HTTP");
  return {};
}

// A text that is too short for a token stays: it could be any word of the answer.
std::string withoutToken(std::string body, const std::string& token) {
  constexpr std::size_t shortestToken = 8;
  if (token.size() < shortestToken || !body.contains(token)) return body;
  std::string clean;
  std::size_t begin = 0;
  for (std::size_t at; (at = body.find(token, begin)) != body.npos; begin = at + token.size())
    clean.append(body, begin, at - begin) += '*';
  return clean.append(body, begin);
}

}  // namespace

// The answer comes packed, and stays so until there is room for it: of many slow nodes, each would else have
// megabytes here for as long as it likes.
Result<NodeAnswer> NodeTransport::Send(const Context& context, const Node& node, std::string_view path,
                                       net::Request request) const {
  constexpr std::size_t longestPacked = 24 << 20;  // of 200,000 clients
  const net::HttpUrl url = TRY(net::HttpUrl::Parse(TRY(urlOf(node, path))));
  const auto token = TRY(Wrap(sources_.Codec.Decrypt(node.Id, node.ApiToken), "decrypt node token"));
  if (!token.empty()) request.Headers.push_back({"Authorization", "Bearer " + token});
  request.Headers.push_back({"Accept", "application/json"});
  const bool isCut = request.LongBody == net::Request::IsCut;  // so it is short, and unpacked as it comes
  if (!isCut) request.Headers.push_back({"Accept-Encoding", "gzip"});
  request.Headers.push_back({SenderHeader, sender_});
  request.Url = url.Text;
  request.Tls = TRY(tlsFor(node));
  request.AllowPrivate = node.AllowPrivateAddress;
  request.CheckRedirect = [&url](const std::string& target) { return checkRedirect(url, target); };
  request.Proxy = proxy_ ? *proxy_ : node.OutboundTag.empty() ? "" : sources_.ProxyUrl(node.Id);
  const std::size_t longest = std::exchange(request.BodyLimit, std::min(request.BodyLimit, longestPacked));
  net::Response received = TRY(sources_.Http.Send(context, std::move(request)));
  NodeAnswer answer =
      isCut ? NodeAnswer{std::move(received), nullptr} : TRY(Unpacked(context, std::move(received), longest));
  answer.Body = withoutToken(std::move(answer.Body), token);
  return answer;
}

NodeTransport NodeTransport::Through(const std::string& proxyUrl) const {
  NodeTransport through(*this);
  through.proxy_ = proxyUrl;
  return through;
}

// Over plain HTTP, too, as the node may redirect to HTTPS.
Result<net::TlsOptions> NodeTransport::tlsFor(const Node& node) const {
  net::TlsOptions tls;
  if (node.TlsVerifyMode == "skip") tls.Check = net::TlsOptions::SkipVerify;
  if (node.TlsVerifyMode == "pin") {
    tls.Check = net::TlsOptions::Pin;
    tls.PinnedSha256 = TRY(net::DecodeCertPin(node.PinnedCertSha256));
  }
  if (node.TlsVerifyMode == "mtls") {
    net::KeyPair pair = TRY(sources_.ClientCertificate());
    tls.CertificatePem = std::move(pair.CertificatePem);
    tls.KeyPem = std::move(pair.KeyPem);
  }
  return tls;
}

}  // namespace runtime
