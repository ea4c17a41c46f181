/*
 * Builds and sends the Retry, stateless reset and version negotiation packets, keeping only two
 * secrets and a token bucket between calls. SendRetry puts what must be remembered about a client
 * into a token, and CheckRetryToken gets it back from the client's next packet. WriteResetToken
 * gives the same result when an id is issued and when its reset is sent, which is how the client
 * recognises the reset.
 */
#include "net/quic/stateless.h"

#include <ngtcp2/ngtcp2_crypto.h>

#include "base/encoding/hash.h"

namespace net::quic {
namespace {

// Counted from the moment of the Retry; a client that returns later is treated as if it had no
// token.
constexpr ngtcp2_duration retryTokenLife = 30 * NGTCP2_SECONDS;
constexpr Rate answerRate = {.PerSecond = 2000, .Burst = 2000};

// A reset is shorter than its cause, so that two servers can't reset each other for ever.
constexpr std::size_t shortestReset = NGTCP2_MIN_STATELESS_RESET_RANDLEN + NGTCP2_STATELESS_RESET_TOKENLEN;

}  // namespace

// The retry secret is new for each object, so a Retry token is valid only with the object that
// wrote it. The reset secret is the same for the same private key.
StatelessAnswers::StatelessAnswers(UdpSocket& socket, std::string_view privateKey)
    : socket_(socket),
      retrySecret_(RandomBytes(32)),
      resetSecret_(HmacSha256(privateKey, "QUIC stateless reset")) {}

void StatelessAnswers::SendRetry(const Path& path, const ngtcp2_pkt_hd& first) {
  const SocketAddress client = SocketAddress::Of(path.Remote);
  const ngtcp2_cid nextId = RandomId(ServerIdSize);
  std::uint8_t token[NGTCP2_CRYPTO_MAX_RETRY_TOKENLEN];
  // The token covers the version, the client's address, the new id and the id that the client
  // chose first, so it fails if it comes back from another address or under another id.
  const ngtcp2_ssize tokenSize =
      ngtcp2_crypto_generate_retry_token(token, BytesOf(retrySecret_), retrySecret_.size(), first.version,
                                         &client.Any, client.Size(), &nextId, &first.dcid, Timestamp());
  if (tokenSize < 0) return;
  std::uint8_t packet[NGTCP2_MAX_UDP_PAYLOAD_SIZE];
  const ngtcp2_ssize size = ngtcp2_crypto_write_retry(packet, sizeof packet, first.version, &first.scid,
                                                      &nextId, &first.dcid, token, tokenSize);
  if (size > 0) socket_.Send(path, TextOf(packet, size));
}

std::optional<ngtcp2_cid> StatelessAnswers::CheckRetryToken(const Path& path,
                                                            const ngtcp2_pkt_hd& first) const {
  if (first.tokenlen == 0) return {};
  const SocketAddress client = SocketAddress::Of(path.Remote);
  ngtcp2_cid originalId;
  // The id in `first` must be the one that SendRetry made up. The client's original id comes out
  // of the token itself.
  if (ngtcp2_crypto_verify_retry_token(&originalId, first.token, first.tokenlen, BytesOf(retrySecret_),
                                       retrySecret_.size(), first.version, &client.Any, client.Size(),
                                       &first.dcid, retryTokenLife, Timestamp()) != 0)
    return {};
  return originalId;
}

void StatelessAnswers::WriteResetToken(const Endpoint& local, std::string_view id,
                                       std::uint8_t* token) const {
  // Changing this text or the label of the secret would make resets useless to clients that
  // already hold a token.
  HmacSha256(resetSecret_, fmt::format("{} {}", local.Text(), id))
      .copy(reinterpret_cast<char*>(token), NGTCP2_STATELESS_RESET_TOKENLEN);
}

void StatelessAnswers::AnswerWithReset(const Path& path, const ngtcp2_version_cid& ids,
                                       std::size_t packetSize) {
  // With a shortest reset of 5 + 16 = 21 bytes, a packet of 21 gets no answer, one of 22 gets 21
  // bytes, and one of 1200 gets 64. The size is checked first, so that tiny packets don't use up
  // the rate.
  if (packetSize <= shortestReset || !withinRate()) return;
  SendReset(path, TextOf(ids.dcid, ids.dcidlen), std::min(packetSize - 1, LongestReset));
}

void StatelessAnswers::SendReset(const Path& path, std::string_view id, std::size_t size) {
  std::uint8_t token[NGTCP2_STATELESS_RESET_TOKENLEN];
  WriteResetToken(path.Local, id, token);
  // `size` must be at least `shortestReset`, as the subtraction is unsigned. The default of 64
  // gives 48 bytes of noise before the token.
  const std::string noise = RandomBytes(size - sizeof token);
  std::uint8_t packet[LongestReset];
  const ngtcp2_ssize written =
      ngtcp2_pkt_write_stateless_reset(packet, sizeof packet, token, BytesOf(noise), noise.size());
  if (written > 0) socket_.Send(path, TextOf(packet, written));
}

void StatelessAnswers::SendVersions(const Path& path, const ngtcp2_version_cid& ids) {
  if (!withinRate()) return;
  const std::uint32_t versions[] = {NGTCP2_PROTO_VER_V1, NGTCP2_PROTO_VER_V2};
  std::uint8_t packet[NGTCP2_MAX_UDP_PAYLOAD_SIZE];
  const ngtcp2_ssize size =
      ngtcp2_pkt_write_version_negotiation(packet, sizeof packet, RandomBelow(256), ids.scid, ids.scidlen,
                                           ids.dcid, ids.dcidlen, versions, std::size(versions));
  if (size > 0) socket_.Send(path, TextOf(packet, size));
}

// Resets for unknown ids and version lists share this one bucket.
bool StatelessAnswers::withinRate() { return answers_.Take(answerRate, MomentOf(Timestamp())); }

}  // namespace net::quic
