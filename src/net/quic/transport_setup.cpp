// How a transport creates the library's connection, and what the library calls back.
#include <gnutls/crypto.h>

#include "net/quic/transport.h"

namespace net::quic {
namespace {

// A stream's window grows while its reader keeps up.
constexpr std::size_t firstStreamWindow = 128 << 10;
constexpr std::size_t largestStreamWindow = 6 << 20;

// Some clients count a ticket's age in whole seconds, and so overstate it by up to one. GnuTLS refuses their
// early data if that makes the ticket older than it can be, so tickets age here first.
constexpr std::chrono::seconds ticketDelay(1);

constexpr std::size_t longestHandshakeFlight = 64 << 10;
constexpr std::size_t anyDatagramFrame = 65535;
constexpr std::size_t idsKeptOfPeer = 4;
constexpr std::size_t firstIdSize = 16;

}  // namespace

struct Transport::Events {
  static Transport& of(void* transport) { return *static_cast<Transport*>(transport); }

  // A stream that was removed from the table has no state.
  template <class... Args>
  static int pass(void* transport, void* stream, void (StreamTable::*event)(StreamState&, Args...),
                  std::type_identity_t<Args>... args) {
    if (stream) (of(transport).streams_.*event)(*static_cast<StreamState*>(stream), args...);
    return 0;
  }

  static int refuse(ngtcp2_conn* native, gnutls_alert_description_t alert) {
    ngtcp2_conn_set_tls_alert(native, alert);
    return NGTCP2_ERR_CRYPTO;
  }

  // GnuTLS would buffer megabytes, and act on a KeyUpdate, which QUIC forbids. A client has nothing to say in
  // TLS after the handshake.
  static int handshakeData(ngtcp2_conn* native, ngtcp2_encryption_level level, std::uint64_t offset,
                           const std::uint8_t* bytes, std::size_t size, void* transport) {
    const bool late = level == NGTCP2_ENCRYPTION_LEVEL_1RTT || ngtcp2_conn_get_handshake_completed(native);
    if (offset + size > longestHandshakeFlight || (late && ngtcp2_conn_is_server(native)))
      return refuse(native, GNUTLS_A_UNEXPECTED_MESSAGE);
    const int status = ngtcp2_crypto_recv_crypto_data_cb(native, level, offset, bytes, size, transport);
    if (status != 0 || !ngtcp2_conn_is_server(native)) return status;

    // GnuTLS yields the key of early data even when it asks for another key share, and ngtcp2 would fail an
    // assertion at the next early packet. A client that resumes normally offers the share that worked before.
    return of(transport).tls_->HasOnlyTheEarlyKey() ? refuse(native, GNUTLS_A_HANDSHAKE_FAILURE) : 0;
  }

  static int established(ngtcp2_conn* native, void* transport) {
    Transport& self = of(transport);
    self.protocol_ = self.tls_->Protocol();
    self.justEstablished_ = true;
    self.report();
    if (ngtcp2_conn_is_server(native)) {
      self.ticket_ = self.tls_->MakeTicket();
      self.ticketTimer_.SetAt(MomentOf(Timestamp()) + ticketDelay);
    } else if (!self.tls_->EarlyDataAccepted()) {
      ngtcp2_conn_tls_early_data_rejected(native);
      self.streams_.FailAll("the server has refused early data");
    }
    return 0;
  }

  static int streamData(ngtcp2_conn*, std::uint32_t flags, std::int64_t, std::uint64_t,
                        const std::uint8_t* bytes, std::size_t size, void* transport, void* stream) {
    pass(transport, stream, &StreamTable::Received, TextOf(bytes, size));
    return flags & NGTCP2_STREAM_DATA_FLAG_FIN ? pass(transport, stream, &StreamTable::ReceivedAll) : 0;
  }

  static int streamOpened(ngtcp2_conn*, std::int64_t id, void* transport) {
    of(transport).streams_.Arrived(id);
    of(transport).report();
    return 0;
  }

  static int moreStreams(ngtcp2_conn*, std::uint64_t, void* transport) {
    if (std::exchange(of(transport).wantsStream_, false)) of(transport).report();
    return 0;
  }

  static int datagram(ngtcp2_conn*, std::uint32_t, const std::uint8_t* bytes, std::size_t size,
                      void* transport) {
    Transport& self = of(transport);
    if (self.incoming_.Push(TextOf(bytes, size), self.allowance_->Datagrams)) self.report();
    return 0;
  }

  static void addCryptography(ngtcp2_callbacks& on) {
    on.client_initial = ngtcp2_crypto_client_initial_cb;
    on.recv_client_initial = ngtcp2_crypto_recv_client_initial_cb;
    on.recv_retry = ngtcp2_crypto_recv_retry_cb;
    on.encrypt = ngtcp2_crypto_encrypt_cb;
    on.decrypt = ngtcp2_crypto_decrypt_cb;
    on.hp_mask = ngtcp2_crypto_hp_mask_cb;
    on.update_key = ngtcp2_crypto_update_key_cb;
    on.delete_crypto_aead_ctx = ngtcp2_crypto_delete_crypto_aead_ctx_cb;
    on.delete_crypto_cipher_ctx = ngtcp2_crypto_delete_crypto_cipher_ctx_cb;
    on.get_path_challenge_data = ngtcp2_crypto_get_path_challenge_data_cb;
    on.version_negotiation = ngtcp2_crypto_version_negotiation_cb;
    on.rand = [](std::uint8_t* bytes, std::size_t size, const auto*) {
      gnutls_rnd(GNUTLS_RND_RANDOM, bytes, size);
    };
  }

  static void addConnection(ngtcp2_callbacks& on) {
    on.recv_crypto_data = handshakeData;
    on.handshake_completed = established;
    on.recv_datagram = datagram;
    on.get_new_connection_id = [](auto*, ngtcp2_cid* id, std::uint8_t* resetToken, std::size_t,
                                  void* transport) {
      *id = of(transport).host_->IssueId(resetToken);
      return 0;
    };
    on.remove_connection_id = [](auto*, const ngtcp2_cid* id, void* transport) {
      of(transport).host_->RetireId(*id);
      return 0;
    };
    on.recv_stateless_reset = [](auto*, const auto*, void* transport) {
      of(transport).wasReset_ = true;
      return 0;
    };
  }

  static void addStreams(ngtcp2_callbacks& on) {
    on.stream_open = streamOpened;
    on.recv_stream_data = streamData;
    on.extend_max_local_streams_bidi = moreStreams;
    on.extend_max_local_streams_uni = moreStreams;
    on.acked_stream_data_offset = [](auto*, auto, auto, std::uint64_t count, void* transport, void* stream) {
      return pass(transport, stream, &StreamTable::Acknowledged, count);
    };
    on.extend_max_stream_data = [](auto*, auto, auto, void* transport, void* stream) {
      return pass(transport, stream, &StreamTable::Credited);
    };
    on.stream_reset = [](auto*, auto, auto, auto, void* transport, void* stream) {
      return pass(transport, stream, &StreamTable::WasReset);
    };
    on.stream_close = [](auto*, auto, auto, auto, void* transport, void* stream) {
      return pass(transport, stream, &StreamTable::Retire);
    };
  }

  static ngtcp2_callbacks All() {
    ngtcp2_callbacks on{};
    addCryptography(on);
    addConnection(on);
    addStreams(on);
    return on;
  }
};

Result<void> Transport::Accept(const Path& path, const ngtcp2_pkt_hd& first,
                               const std::optional<ngtcp2_cid>& originalId) {
  const ngtcp2_callbacks callbacks = Events::All();
  ngtcp2_settings local = settings();
  ngtcp2_transport_params announced = parameters();
  const ngtcp2_cid id = host_->IssueId(announced.stateless_reset_token);
  announced.stateless_reset_token_present = true;
  announced.original_dcid = originalId.value_or(first.dcid);
  announced.original_dcid_present = true;
  if (originalId) {
    announced.retry_scid = first.dcid;
    announced.retry_scid_present = true;
    local.token = first.token;
    local.tokenlen = first.tokenlen;
    local.token_type = NGTCP2_TOKEN_TYPE_RETRY;
  }

  ngtcp2_conn* native;
  if (const int status =
          ngtcp2_conn_server_new(&native, &first.scid, &id, NativePath(path).Get(), first.version, &callbacks,
                                 &local, &announced, heap_.Native(), this))
    return Fail("accept a connection: {}", ngtcp2_strerror(status));
  adopt(native);
  return {};
}

Result<void> Transport::Dial(const Path& path, std::size_t largestDatagramFrame,
                             std::string_view savedParameters) {
  const ngtcp2_callbacks callbacks = Events::All();
  const ngtcp2_settings local = settings();
  ngtcp2_transport_params announced = parameters();
  announced.max_datagram_frame_size = largestDatagramFrame;
  const ngtcp2_cid id = host_->IssueId(announced.stateless_reset_token);
  const ngtcp2_cid serversId = RandomId(firstIdSize);

  ngtcp2_conn* native;
  if (const int status =
          ngtcp2_conn_client_new(&native, &serversId, &id, NativePath(path).Get(), NGTCP2_PROTO_VER_V1,
                                 &callbacks, &local, &announced, heap_.Native(), this))
    return Fail("begin a connection: {}", ngtcp2_strerror(status));
  adopt(native);
  if (savedParameters.empty()) return {};
  if (ngtcp2_conn_decode_and_set_0rtt_transport_params(native, BytesOf(savedParameters),
                                                       savedParameters.size()) != 0)
    return Fail("the ticket's parameters are malformed");
  return {};
}

std::string Transport::ParametersToSave() const {
  assert(!ending_);
  std::uint8_t bytes[256];
  const ngtcp2_ssize size = ngtcp2_conn_encode_0rtt_transport_params(native_.get(), bytes, sizeof bytes);
  return std::string(TextOf(bytes, std::max<ngtcp2_ssize>(size, 0)));
}

ngtcp2_settings Transport::settings() const {
  ngtcp2_settings settings;
  ngtcp2_settings_default(&settings);
  settings.initial_ts = Timestamp();
  settings.cc_algo = terms_.Congestion == Congestion::Bbr ? NGTCP2_CC_ALGO_BBR : NGTCP2_CC_ALGO_RENO;
  settings.handshake_timeout = DurationOf(terms_.HandshakeTimeout);
  settings.max_stream_window = largestStreamWindow;
  return settings;
}

// The library renews the connection's credit in steps of a quarter of the window announced here. As Trust
// widens the window without its knowledge, the steps stay small, and stalled streams can't hold back the last
// quarter.
ngtcp2_transport_params Transport::parameters() const {
  ngtcp2_transport_params parameters;
  ngtcp2_transport_params_default(&parameters);
  parameters.initial_max_data = ofStranger.Window;
  parameters.initial_max_stream_data_bidi_local = firstStreamWindow;
  parameters.initial_max_stream_data_bidi_remote = firstStreamWindow;
  parameters.initial_max_stream_data_uni = firstStreamWindow;
  parameters.initial_max_streams_bidi = terms_.Streams;
  parameters.initial_max_streams_uni = terms_.Streams;
  parameters.max_idle_timeout = DurationOf(terms_.IdleTimeout);
  parameters.max_udp_payload_size = LargestPacket;
  parameters.max_datagram_frame_size = anyDatagramFrame;
  parameters.active_connection_id_limit = idsKeptOfPeer;
  return parameters;
}

void Transport::adopt(ngtcp2_conn* native) {
  native_.reset(native);
  tls_->Attach(native);
  streams_.Attach(native);
  ngtcp2_conn_set_keep_alive_timeout(native, DurationOf(terms_.KeepAlive));
  wake();
}

}  // namespace net::quic
