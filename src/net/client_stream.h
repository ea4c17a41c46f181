// The client's end of a TCP connection, plain at first, on which TLS can start at any time:
//
//   net::ClientStream server(TRY(net::Dial(context, host, 443, net::Reach::Public)));
//   TRY(server.StartTls(context, {.Host = host}));
//   TRY(server.Write(context, "GET / HTTP/1.0\r\n\r\n"));
//
// Calls return when they are done or the context ends, whatever the peer does. After an error the stream can
// only be destroyed. Not thread-safe.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/files/descriptor.h"
#include "base/threads/context.h"

namespace net {

struct TlsOffer {
  std::string Host;  // whose certificate is expected; "" to send no name
  std::vector<std::string> Protocols;  // for ALPN, the preferred one first
  std::vector<std::string> Groups;  // for the key exchange, such as "X25519"; unknown ones are left out
  bool AnyCertificate = false;  // accepts every certificate; see VerifyChain
};

struct TlsSession {
  int Version = 0;  // as in the protocol: 0x0304 for TLS 1.3
  std::string Protocol;  // chosen by ALPN; "" for none
  int Group = 0;  // of the key exchange, as in the protocol: 29 for X25519; 0 for none
  std::vector<std::string> Chain;  // the server's certificates as DER, its own first
  std::size_t SealedSize = 0;  // of what the server has sent encrypted by then, with TLS 1.3
};

class ClientStream {
 public:
  // Takes a non-blocking socket, such as Dial returns.
  explicit ClientStream(Descriptor socket);
  ClientStream(ClientStream&&) noexcept;
  ~ClientStream();

  // Fails with "tls: " and the cause, also if the certificate is not valid for the host.
  Result<TlsSession> StartTls(const Context& context, const TlsOffer& offer);

  bool OverTls() const { return tls_ != nullptr; }

  // Waits for bytes and returns at most `most` of them, or "" once the server has closed its end.
  Result<std::string> Read(const Context& context, std::size_t most = 16 << 10);

  Result<void> Write(const Context& context, std::string_view bytes);

  // For event loops: one step that never blocks. It has either moved bytes or tells what to wait for on the
  // socket, POLLIN or POLLOUT.
  struct Step {
    std::size_t Moved = 0;
    short Wait = 0;
  };
  Result<Step> TryRead(std::span<char> room);  // neither moved nor waiting: the server has closed its end
  Result<Step> TryWrite(std::string_view bytes);
  const Descriptor& Socket() const { return socket_; }

 private:
  struct Tls;

  Result<Step> stepOf(int result, short plainly);

  Descriptor socket_;
  std::unique_ptr<Tls> tls_;
};

// Connects through a SOCKS5 proxy, which resolves the host's name by itself. `proxy` is "socks5://host:port",
// or "socks5://name:password@host:port" for one that asks for them.
Result<ClientStream> DialThroughSocks(const Context& context, const std::string& proxy,
                                      const std::string& host, std::uint16_t port);

}  // namespace net
