// What a server answers without keeping a connection, and the tokens in those answers. No answer is larger
// than the packet that caused it. Internal to net/quic.
#pragma once

#include "net/io/token_bucket.h"
#include "net/io/udp_socket.h"
#include "net/quic/library.h"

namespace net::quic {

// The size of all connection ids that a server issues.
inline constexpr std::size_t ServerIdSize = 12;

class StatelessAnswers {
 public:
  static constexpr std::size_t LongestReset = 64;

  // Reset tokens are derived from the private key, so that they outlast a restart.
  StatelessAnswers(UdpSocket& socket, std::string_view privateKey);

  // Asks the client to repeat its first packet with a token that proves its address.
  void SendRetry(const Path& path, const ngtcp2_pkt_hd& first);

  // Returns the id that the client chose before the Retry, if the packet has a valid token of SendRetry.
  std::optional<ngtcp2_cid> CheckRetryToken(const Path& path, const ngtcp2_pkt_hd& first) const;

  // The token depends on `local`, the address that the client asked. Otherwise a server on another machine
  // with the same key would reveal it to anybody who has seen the id (RFC 9000, 21.11).
  void WriteResetToken(const Endpoint& local, std::string_view id, std::uint8_t* token) const;

  // Lets the sender of a packet with a short header know that its connection is gone. Rate-limited.
  void AnswerWithReset(const Path& path, const ngtcp2_version_cid& ids, std::size_t packetSize);

  // Lets a client know that its connection with this id is gone.
  void SendReset(const Path& path, std::string_view id, std::size_t size = LongestReset);

  // Lists the supported versions of QUIC. Rate-limited.
  void SendVersions(const Path& path, const ngtcp2_version_cid& ids);

 private:
  bool withinRate();

  UdpSocket& socket_;
  const std::string retrySecret_;
  const std::string resetSecret_;
  TokenBucket answers_;
};

}  // namespace net::quic
