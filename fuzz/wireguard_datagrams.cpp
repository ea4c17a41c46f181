// Datagrams that reach a WireGuard engine. Their sender knows the server's public key, so that they get past
// the first check, and can change what a connected client sends.
#include "base/encoding/encoding.h"
#include "net/wireguard/engine.h"
#include "net/wireguard/ip_packet.h"
#include "script.h"

using namespace net::wireguard;

namespace {

constexpr std::size_t mtu = 1420;
constexpr std::string_view obfuscated =
    "s1=88\ns2=131\ns3=37\ns4=19\nh1=100-199\nh2=200-299\nh3=300-399\nh4=400-499\ncontent_padding_addition="
    "14-43\n"
    "random_trailers=true\n";

// A server, and a client with a session.
class Network {
 public:
  // Only the client is given an endpoint, so it opens the handshake: its packet has to wait for a
  // session, and the exchanges carry the messages back and forth until there is one.
  explicit Network(std::string_view settings) {
    configure(server_, serverKey_, settings, clientKey_, "");
    configure(client_, clientKey_, settings, serverKey_, "endpoint=192.0.2.1:1\n");
    client_.Send(packet_);
    for (int i = 0; i < 3; ++i) exchange();
    // Forged messages need the framing that the server expects, so the framer takes over the
    // server's settings.
    framer_.Configure(server_.CurrentSettings().Obfuscation);
  }

  void Step(Script& script) {
    const std::uint8_t kind = script.Byte();
    // One byte gives a length of up to 255 * 8 = 2040 bytes, so that steps can exceed the mtu.
    // Near the end of the script there may be fewer.
    const std::string_view bytes = script.Bytes(script.Byte() * 8);
    switch (kind % 6) {
      case 0: return server_.Receive(path_, bytes);
      case 1: return forge<Initiation>(Kind::Initiation, bytes);
      case 2: return forge<Response>(Kind::Response, bytes);
      case 3: return sendChanged(bytes);
      case 4: return server_.Send(bytes);
      case 5:
        // Kinds that get here run from 5 to 251, and so do the seconds. The clock moves first, so
        // that the timers see the new time.
        now_ += std::chrono::seconds(kind);
        server_.RunTimers();
        (void)ReadIpPacket(AsBytes(bytes));
    }
  }

 private:
  // The key is one byte repeated, the same that configure writes as hex, so both ways lead to the
  // same pair.
  static KeyPair keyOf(std::uint8_t number) {
    Secret secret;
    secret.fill(number);
    return KeyPair(secret);
  }

  Hooks hooks(std::string& sent) {
    // Just the latest datagram is kept. The hooks refer to members of this object, which therefore
    // must not move while the engines live.
    return {.Transmit = [&sent](const net::Path&, std::string_view datagram) { sent = datagram; },
            .Deliver = [](std::string_view) {},
            .SteadyClock = [this] { return now_; }};
  }

  static void configure(Engine& engine, std::uint8_t own, std::string_view settings, std::uint8_t other,
                        std::string_view endpoint) {
    // The order matters: public_key begins the peer, so the settings before it belong to the
    // interface and the endpoint after it to the peer.
    const std::string text =
        fmt::format("private_key={}\n{}public_key={}\nallowed_ip=0.0.0.0/0\nallowed_ip=::/0\n{}",
                    HexEncode(std::string(32, static_cast<char>(own))), settings,
                    HexEncode(AsText(keyOf(other).Public())), endpoint);
    engine.Configure(ParseConfig(text).value());
  }

  void exchange() {
    // The server goes first, so that its reply reaches the client in the same round. Taking the
    // datagram out keeps it from being delivered twice.
    server_.Receive(path_, std::exchange(fromClient_, ""));
    client_.Receive(path_, std::exchange(fromServer_, ""));
  }

  template <class Message>
  void forge(Kind kind, std::string_view bytes) {
    Message message = {};
    const Buffer place = BytesOf(message);
    // Longer input is cut to the message, and shorter input leaves zeros at its end.
    Copy(AsBytes(bytes.substr(0, place.size())), place);
    // The type is set after the copy, which would overwrite it, and before the stamp, which covers
    // it.
    message.Type = framer_.DrawType(kind);
    CookieJar().Stamp(place, keyOf(serverKey_).Public(), now_);
    server_.Receive(path_, AsText(framer_.FrameHandshake(kind, place, {})));
  }

  // The bytes are the changes.
  void sendChanged(std::string_view bytes) {
    client_.Send(packet_);
    std::string datagram = std::exchange(fromClient_, "");
    // Changes are XORed in, so a zero keeps the byte as the client sent it; changes beyond the
    // datagram are ignored.
    for (std::size_t i = 0; i < std::min(bytes.size(), datagram.size()); ++i)
      datagram[i] = static_cast<char>(datagram[i] ^ bytes[i]);
    server_.Receive(path_, datagram);
  }

  static constexpr std::uint8_t serverKey_ = 1;
  static constexpr std::uint8_t clientKey_ = 2;
  const net::Path path_ = {.Remote = net::Endpoint::Parse("192.0.2.2:1").value()};
  // The explicit length keeps the zeros, the first of which would otherwise end the string.
  const std::string packet_ = std::string("\x45\0\0\x14\0\0\0\0\x40\x11\0\0\xa\0\0\2\xa\0\0\1", 20);
  net::Moment now_ = net::Moment(std::chrono::hours(1));
  Random random_;
  std::string fromServer_, fromClient_;
  // Members are built in the order of declaration, so the engines come after the strings, the
  // clock and the random source that they use.
  Engine server_{hooks(fromServer_), random_, mtu};
  Engine client_{hooks(fromClient_), random_, mtu};
  Framer framer_{random_, mtu};
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  Script script({bytes, size});
  Network network(script.Byte() % 2 ? obfuscated : "");
  while (!script.IsOver()) network.Step(script);
  return 0;
}
