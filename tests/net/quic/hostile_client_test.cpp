// What a client can do that has the connection's keys but doesn't keep to the protocol. Anybody can be such a
// client. Changes to a packet on its way, as in server_test.cpp, never get past the decryption.
#include <random>

#include "net/quic/client_tls_fixture.h"
#include "net/quic/library.h"
#include "net/quic/quic_fixture.h"

namespace net::quic {
namespace {

// A client on the bare library whose packets can be changed before they are encrypted. Only one may exist at
// a time, as the library hands no context to the encryption.
class HostileClient {
 public:
  HostileClient(Loop& loop, const Endpoint& server) : path_{.Remote = server} {
    const auto receive = [this](const Path&, std::span<char> packet) {
      if (ended_ || Loses()) return;
      ended_ = ngtcp2_conn_read_pkt(native_, NativePath(path_).Get(), nullptr,
                                    BytesOf({packet.data(), packet.size()}), packet.size(), Timestamp()) != 0;
    };
    socket_ = UdpSocket::Open(loop, At("127.0.0.2:0"), {receive}).Take();
    current_ = this;
    dial();
  }
  ~HostileClient() { ngtcp2_conn_del(native_); }

  // Sends what is due. Call it while waiting.
  void Step() {
    ended_ = ended_ || ngtcp2_conn_handle_expiry(native_, Timestamp()) != 0;
    while (!ended_ && sendPacket()) continue;
  }

  // Before the first Step: the forged frames leave as early data.
  void Resume(const Ticket& ticket) {
    client_.Resume(ticket.Session);
    ngtcp2_conn_decode_and_set_0rtt_transport_params(native_, BytesOf(ticket.Parameters),
                                                     ticket.Parameters.size());
    resumes_ = true;
  }

  // Before the first Step: the server must ask for another key share, with a HelloRetryRequest.
  void OfferAnUnknownKeyShare() {
    gnutls_priority_set_direct(
        static_cast<gnutls_session_t>(ngtcp2_conn_get_tls_native_handle(native_)),
        "NORMAL:-VERS-ALL:+VERS-TLS1.3:-CIPHER-ALL:+AES-128-GCM:-GROUP-ALL:+GROUP-X448:"
        "+GROUP-X25519:%DISABLE_TLS13_COMPAT_MODE",
        nullptr);
  }

  bool Established() const { return ngtcp2_conn_get_handshake_completed(native_); }
  bool Ended() const { return ended_; }
  std::uint64_t CloseCode() const { return ngtcp2_conn_get_ccerr(native_)->error_code; }

  void SendInTls(ngtcp2_encryption_level level, std::string_view bytes) {
    ngtcp2_conn_submit_crypto_data(native_, level, BytesOf(bytes), bytes.size());
  }

  // Lets the library accept what the server sends on the first two-way streams.
  void ExpectAnswers(int streams) {
    for (std::int64_t id; streams-- > 0;) ngtcp2_conn_open_bidi_stream(native_, &id, nullptr);
  }

  // Gets the frames of each packet, and may change them but not their size.
  std::function<void(std::string& frames)> Tamper = [](std::string&) {};

  // Asked for each packet that arrives.
  std::function<bool()> Loses = [] { return false; };

  // Frames to send after the handshake, each item of at most 1,000 bytes in a packet of its own.
  std::deque<std::string> Forged;

 private:
  static int encrypt(std::uint8_t* sealed, const ngtcp2_crypto_aead* aead, const ngtcp2_crypto_aead_ctx* key,
                     const std::uint8_t* plain, std::size_t size, const std::uint8_t* nonce,
                     std::size_t nonceSize, const std::uint8_t* header, std::size_t headerSize) {
    std::string frames(TextOf(plain, size));
    if (frames.contains(placeholder_)) {
      frames = current_->Forged.front();
      frames.resize(size);  // a zero is a PADDING frame
      current_->Forged.pop_front();
    }
    current_->Tamper(frames);
    return ngtcp2_crypto_encrypt_cb(sealed, aead, key, BytesOf(frames), size, nonce, nonceSize, header,
                                    headerSize);
  }

  static ngtcp2_callbacks callbacks() {
    ngtcp2_callbacks on{};
    on.client_initial = ngtcp2_crypto_client_initial_cb;
    on.recv_crypto_data = ngtcp2_crypto_recv_crypto_data_cb;
    on.recv_retry = ngtcp2_crypto_recv_retry_cb;
    on.encrypt = encrypt;
    on.decrypt = ngtcp2_crypto_decrypt_cb;
    on.hp_mask = ngtcp2_crypto_hp_mask_cb;
    on.update_key = ngtcp2_crypto_update_key_cb;
    on.delete_crypto_aead_ctx = ngtcp2_crypto_delete_crypto_aead_ctx_cb;
    on.delete_crypto_cipher_ctx = ngtcp2_crypto_delete_crypto_cipher_ctx_cb;
    on.get_path_challenge_data = ngtcp2_crypto_get_path_challenge_data_cb;
    on.rand = [](std::uint8_t* bytes, std::size_t size, const auto*) { FillWithRandom({bytes, size}); };
    on.get_new_connection_id = [](auto*, ngtcp2_cid* id, std::uint8_t* resetToken, std::size_t size, void*) {
      *id = RandomId(size);
      FillWithRandom({resetToken, NGTCP2_STATELESS_RESET_TOKENLEN});
      return 0;
    };
    return on;
  }

  void dial() {
    const ngtcp2_callbacks on = callbacks();
    ngtcp2_settings settings;
    ngtcp2_settings_default(&settings);
    settings.initial_ts = Timestamp();
    ngtcp2_transport_params parameters;
    ngtcp2_transport_params_default(&parameters);
    parameters.initial_max_data = parameters.initial_max_stream_data_bidi_local = 1 << 24;
    parameters.max_datagram_frame_size = 65535;
    const ngtcp2_cid serversId = RandomId(16), id = RandomId(8);
    ngtcp2_conn_client_new(&native_, &serversId, &id, NativePath(path_).Get(), NGTCP2_PROTO_VER_V1, &on,
                           &settings, &parameters, nullptr, nullptr);
    tls_->Attach(native_);
  }

  bool sendPacket() {
    std::uint8_t packet[1500];
    const ngtcp2_vec datagram{const_cast<std::uint8_t*>(BytesOf(placeholder_)), placeholder_.size()};
    const ngtcp2_ssize size =
        Forged.empty() || !(Established() || (resumes_ && hasSent_))
            ? ngtcp2_conn_write_pkt(native_, nullptr, nullptr, packet, sizeof packet, Timestamp())
            : ngtcp2_conn_writev_datagram(native_, nullptr, nullptr, packet, sizeof packet, nullptr, 0, 0,
                                          &datagram, 1, Timestamp());
    if (size > 0) socket_->Send(path_, TextOf(packet, size));
    hasSent_ = true;
    ended_ = size < 0;
    return size > 0;
  }

  static inline HostileClient* current_ = nullptr;
  static inline const std::string placeholder_ = std::string(1000, '?');  // a datagram that Forged replaces

  const Path path_;
  ClientTls client_{{"h3"}};
  const std::unique_ptr<TlsSession> tls_ = client_.TakeSession();
  std::unique_ptr<UdpSocket> socket_;
  ngtcp2_conn* native_ = nullptr;
  bool resumes_ = false;
  bool hasSent_ = false;
  bool ended_ = false;
};

// A frame's type, then its fields as variable-length integers of four bytes.
std::string frame(char type, std::initializer_list<std::size_t> fields) {
  std::string bytes(1, type);
  for (const std::size_t field : fields)
    for (const int shift : {24, 16, 8, 0}) bytes += static_cast<char>((field | 0x80000000) >> shift);
  return bytes;
}

std::string streamFrame(std::size_t id, std::size_t offset, std::size_t size, bool isLast) {
  return frame(0x0e | isLast, {id, offset, size}) + std::string(size, 'x');
}

constexpr std::uint64_t unexpectedMessage = 0x100 + GNUTLS_A_UNEXPECTED_MESSAGE;
const std::string keyUpdate("\x18\0\0\1\1", 5);

class QuicHostileClientTest : public QuicTest {
 protected:
  QuicHostileClientTest() {
    const Rate any{.PerSecond = 1'000'000, .Burst = 1000};
    serverOptions.Strangers = {.Total = 10'000, .PerNetwork = 10'000, .Handshakes = {any, any, any}};
    serverOptions.EarlyData = true;
    Listen();
  }

  Ticket GetTicket() {
    Connect();
    Until([&] { return client->Ticket().has_value(); });
    return *client->Ticket();
  }

  void Run(HostileClient& hostile, const std::function<bool()>& done, int line = __builtin_LINE()) {
    Until([&] { return hostile.Step(), hostile.Ended() || done(); }, line);
  }

  void RunToItsEnd(HostileClient& hostile, int line = __builtin_LINE()) {
    Run(
        hostile, [] { return false; }, line);
  }

  void ExpectOthersAreServed() {
    accepted.clear();
    client = Dial();
    Until([&] { return !accepted.empty() && accepted.back()->Remote().Ip.Text() == "127.0.0.1"; });
    Echo(*accepted.back());
    EXPECT_EQ(Ask(*client, "ping"), "ping");
  }

  // Another seed for a longer search: --gtest_random_seed.
  std::mt19937 random{static_cast<unsigned>(GTEST_FLAG_GET(random_seed))};
};

TEST_F(QuicHostileClientTest, AKeyUpdateInTlsEndsTheConnection) {
  HostileClient hostile(*loop, server->Local());
  Run(hostile, [&] { return !accepted.empty(); });
  hostile.SendInTls(NGTCP2_ENCRYPTION_LEVEL_1RTT, keyUpdate);
  RunToItsEnd(hostile);
  EXPECT_EQ(hostile.CloseCode(), unexpectedMessage);
}

TEST_F(QuicHostileClientTest, AKeyUpdateRightBehindTheFinishedMessageChangesNoKey) {
  HostileClient hostile(*loop, server->Local());
  Until([&] { return hostile.Established() || (hostile.Step(), false); });
  hostile.SendInTls(NGTCP2_ENCRYPTION_LEVEL_HANDSHAKE, keyUpdate);
  hostile.Forged.push_back(frame(0x31, {4}) + "ping");
  Run(hostile, [&] { return !accepted.empty() && accepted[0]->ReceiveDatagram(); });
  ExpectOthersAreServed();
}

TEST_F(QuicHostileClientTest, AHandshakeMessageWithoutEndIsCutOff) {
  HostileClient hostile(*loop, server->Local());
  hostile.SendInTls(NGTCP2_ENCRYPTION_LEVEL_INITIAL, std::string("\1\1\xff\xff") + std::string(70'000, 'x'));
  RunToItsEnd(hostile);
  EXPECT_EQ(hostile.CloseCode(), unexpectedMessage);
}

TEST_F(QuicHostileClientTest, AHelloThatLacksAnExtensionIsRefusedAtOnce) {
  const struct {
    std::string Start;  // of the extension; its type becomes an unknown one
    std::uint64_t Code;
  } cases[] = {
      {std::string("\0\x10\0\5\0\3\2h3", 9), 0x100 + GNUTLS_A_NO_APPLICATION_PROTOCOL},
      {std::string("\0\x39\0", 3), 0x100 + GNUTLS_A_MISSING_EXTENSION},  // the transport parameters
  };
  for (const auto& [start, code] : cases) {
    HostileClient hostile(*loop, server->Local());
    hostile.Tamper = [&](std::string& frames) {
      if (const std::size_t at = frames.rfind(start); at != frames.npos) frames[at] = 0x7b;
    };
    RunToItsEnd(hostile);
    EXPECT_EQ(hostile.CloseCode(), code);
  }
  ExpectOthersAreServed();
}

TEST_F(QuicHostileClientTest, AnUnknownKeyShareCostsOnlyARoundTrip) {
  HostileClient hostile(*loop, server->Local());
  hostile.OfferAnUnknownKeyShare();
  int hellos = 0;
  hostile.Tamper = [&](std::string& frames) { hellos += frames.contains("\3\2h3"); };
  Run(hostile, [&] { return !accepted.empty(); });
  EXPECT_FALSE(hostile.Ended());
  EXPECT_GE(hellos, 2);
}

TEST_F(QuicHostileClientTest, EarlyDataBesideAnUnknownKeyShareIsRefused) {
  const Ticket ticket = GetTicket();
  HostileClient hostile(*loop, server->Local());
  hostile.Resume(ticket);
  hostile.OfferAnUnknownKeyShare();
  hostile.Forged = {streamFrame(0, 0, 10, true)};
  RunToItsEnd(hostile);
  EXPECT_EQ(hostile.CloseCode(), 0x100 + GNUTLS_A_HANDSHAKE_FAILURE);
  ExpectOthersAreServed();
}

TEST_F(QuicHostileClientTest, GapsInManyStreamsEndAStrangersConnection) {
  HostileClient hostile(*loop, server->Local());
  for (std::size_t id = 0; id < 4000; id += 4) {
    if (id % 200 == 0) hostile.Forged.emplace_back();
    hostile.Forged.back() += streamFrame(id, 1, 1, false);
  }
  RunToItsEnd(hostile);
  EXPECT_EQ(hostile.CloseCode(), NGTCP2_INTERNAL_ERROR);
}

TEST_F(QuicHostileClientTest, MutatedHandshakesHarmNobodyElse) {
  const Ticket ticket = GetTicket();
  for (int round = 0; round < 300; ++round) {
    HostileClient hostile(*loop, server->Local());
    if (round % 3 == 0) {
      hostile.Resume(ticket);
      hostile.Loses = [] { return true; };  // a HelloRetryRequest would abort this side's library
    }
    if (round % 4 == 0) hostile.OfferAnUnknownKeyShare();
    hostile.Forged = {streamFrame(2, 0, 10, true), frame(0x1a, {1, 2}), frame(0x19, {0})};
    const int victim = random() % 6;
    hostile.Tamper = [&, packet = 0](std::string& frames) mutable {
      if (packet++ != victim) return;
      const std::size_t used = std::min(frames.find_last_not_of('\0') + 2, frames.size());
      for (int flips = 1 + random() % 3; flips > 0; --flips) frames[random() % used] ^= 1 << random() % 8;
    };
    Run(hostile, [steps = 0]() mutable { return ++steps > 10; });
  }
  ExpectOthersAreServed();
}

// The frames are legal one by one, but come in an order that no real client would choose, and many answers
// are lost. So streams are reset and stopped in every state, also while their bytes wait to be sent again.
TEST_F(QuicHostileClientTest, StreamFramesInAnyOrderHarmNobodyElse) {
  constexpr std::size_t streams = 40, piece = 400;
  const auto anyFrame = [&] {
    const std::size_t twoWay = random() % streams * 4, id = twoWay + (random() % 4 ? 0 : 2);
    const std::size_t pieces = 1 + id % 5, which = random() % pieces;
    switch (random() % 12) {
      case 0: return frame(0x04, {id, 7, pieces * piece});  // RESET_STREAM
      case 1: return frame(0x05, {twoWay, 7});  // STOP_SENDING
      case 2: return frame(0x11, {twoWay, random() % (1 << 25)});  // MAX_STREAM_DATA
      case 3: return frame(0x15, {id, 0});  // STREAM_DATA_BLOCKED
      default: return streamFrame(id, which * piece, piece, which + 1 == pieces);
    }
  };
  for (int round = 0; round < 5; ++round) {
    HostileClient hostile(*loop, server->Local());
    Run(hostile, [&] { return accepted.size() > std::size_t(round); });
    accepted.back()->Trust();
    Echo(*accepted.back());
    hostile.ExpectAnswers(streams);
    hostile.Loses = [&] { return random() % 4 == 0; };
    while (hostile.Forged.size() < 200) hostile.Forged.push_back(anyFrame() + anyFrame());
    Run(hostile, [&] { return hostile.Forged.empty(); });
    EXPECT_FALSE(accepted.back()->Ended()) << accepted.back()->Ended()->Reason;
    EXPECT_FALSE(hostile.Ended());
  }
  ExpectOthersAreServed();
}

}  // namespace
}  // namespace net::quic
