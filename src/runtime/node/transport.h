// Sends requests to node panels, each with the URL, the credentials, the TLS options and the proxy that the
// node's record asks for:
//
//   const auto answer = TRY(transport.Send(context, node, "panel/api/server/status", {.Time = 4s}));
//
// Nothing is remembered between requests, so a new client certificate or a restarted bridge counts at once.
// Connections are reused by the HTTP client. Thread-safe.
#pragma once

#include "base/random.h"
#include "base/secrets/sealing.h"
#include "model/node.h"
#include "net/certificates.h"
#include "runtime/node/answer.h"

namespace runtime {

class NodeTransport {
 public:
  struct Sources {
    const net::HttpClient& Http;
    const ::Codec& Codec;  // decrypts the nodes' API tokens

    // Returns this panel's client certificate, for the TLS mode "mtls"; see store::NodeMtls.
    std::function<Result<net::KeyPair>()> ClientCertificate;

    // Returns the proxy that leads to a node's own outbound, or "" for a direct connection; see
    // store::Egress.
    std::function<std::string(std::int64_t nodeId)> ProxyUrl;
  };
  explicit NodeTransport(Sources sources) : sources_(std::move(sources)), sender_(RandomText(32)) {}

  // Names the header by which a panel recognizes its own requests, and its masters recognize it.
  static constexpr const char* SenderHeader = "X-kor-Sender";

  // Whether a request with this SenderHeader comes from here, so that a "node" is this very panel.
  bool HasSent(std::string_view sender) const { return sender == sender_; }

  // Tells this process from those of all other panels, even of a cloned server.
  const std::string& Process() const { return sender_; }

  // `path` stands below the node's base path and is already escaped. `request` says only what is sent and how
  // long it may take. A redirect is followed only to the node's own host and port. The response's body never
  // has the API token, which the node may echo: what it says is logged and shown.
  Result<NodeAnswer> Send(const Context& context, const Node& node, std::string_view path,
                          net::Request request) const;

  // Returns a transport that reaches nodes through this proxy instead of their own outbounds.
  NodeTransport Through(const std::string& proxyUrl) const;

 private:
  Result<net::TlsOptions> tlsFor(const Node& node) const;

  const Sources sources_;
  const std::string sender_;
  std::optional<std::string> proxy_;  // in place of Sources::ProxyUrl
};

}  // namespace runtime
