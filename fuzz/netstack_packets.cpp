// IP packets from inside a tunnel: any bytes, datagrams, fragments and ICMP with the right checksums, and the
// segments of connections, whose numbers are near those that the stack expects.
#include "net/netstack/ip/bytes.h"
#include "net/netstack/stack.h"
#include "net/netstack/tcp/segment.h"
#include "script.h"

using namespace net::netstack;
using namespace std::chrono_literals;
using net::Ip;

namespace {

// Up to a few bytes or a few segments away.
int nearby(Script& script) {
  // Odd values give small steps, even ones hundreds: 7 becomes 3 and 14 becomes 1,400. The range
  // is -12,800 to 12,600.
  const auto distance = static_cast<std::int8_t>(script.Byte());
  return distance % 2 ? distance / 2 : distance * 100;
}

// A stack, and a client that speaks to it.
class Conversation {
 public:
  explicit Conversation(net::Loop& loop) {
    const auto accept = [this](const net::Path&, std::unique_ptr<TcpStream> stream) {
      streams_.push_back(std::move(stream));
    };
    // Small enough to be reached.
    const Usage limit{.Flows = 8, .Handshakes = 4, .BufferedBytes = 64 << 10};
    const Timeouts timeouts{.Handshake = 1ms, .Linger = 1ms, .Acknowledgement = 0ms};
    stack_ = Stack::Open(loop, {{own_, own6_}, 600, 0, limit, limit, timeouts},
                         {.Send = [this](std::string_view packet) { learn(packet); },
                          .Accepted = accept,
                          .Received = [](const net::Path&, std::string_view) {}})
                 .Take();
  }

  void Step(Script& script) {
    // One byte chooses both the IP version and the action. 192 is a multiple of 8, so every action
    // occurs with both versions: 197 is a segment over IPv6, as 197 % 8 is 5.
    const std::uint8_t kind = script.Byte();
    const bool isV4 = kind < 192;
    const Ip source = isV4 ? client_ : client6_;
    const Ip target = isV4 ? own_ : own6_;
    switch (kind % 8) {
      case 0: return stack_->Input(script.Bytes(script.Byte() * 4));
      case 1: return sendMessage(source, target, Protocol::Udp, script);
      case 2: return sendMessage(source, target, isV4 ? Protocol::Icmp : Protocol::Icmp6, script);
      case 3: return sendFragment(source, target, script);
      case 4: return useStreams(script);
      default: return sendSegment(source, target, script);
    }
  }

 private:
  void send(const Packet& packet) {
    std::string bytes;
    AppendPacket(bytes, packet, 1);
    stack_->Input(bytes);
  }

  void sendMessage(const Ip& source, const Ip& target, Protocol protocol, Script& script) {
    std::string message(script.Bytes(script.Byte()));
    const std::size_t field = protocol == Protocol::Tcp ? 16 : protocol == Protocol::Udp ? 6 : 2;
    // The checksum field must fit, or the writes below would pass the end: UDP needs 8 bytes, ICMP
    // 4.
    if (message.size() < field + 2) return;
    if (protocol == Protocol::Udp) Write16(&message[4], static_cast<std::uint16_t>(message.size()));
    // The checksum is computed over the message with its own field at zero.
    Write16(&message[field], 0);
    Write16(&message[field], PayloadChecksum({source, target, protocol, message}));
    send({source, target, protocol, message});
  }

  void sendFragment(const Ip& source, const Ip& target, Script& script) {
    const std::uint8_t place = script.Byte();
    // Four Ids only, so that fragments often meet in one datagram. A place of 45 gives Id 1,
    // Offset 40 and the last fragment.
    const Fragment fragment{.Id = place % 4u, .Offset = (place / 8u) * 8u, .IsLast = (place & 4) != 0};
    // Offsets count in units of 8 bytes, so a fragment that is not the last has a length divisible
    // by 8: 100 becomes 96.
    const std::string_view bytes = script.Bytes(fragment.IsLast ? script.Byte() : script.Byte() / 8 * 8);
    if (!bytes.empty()) send({source, target, Protocol::Udp, bytes, fragment});
  }

  void sendSegment(const Ip& source, const Ip& target, Script& script) {
    const std::uint8_t ports = script.Byte();
    // Two ports on each side make four possible connections, few enough for segments to meet again
    // in the same one.
    Segment segment{.Path = {{target, static_cast<std::uint16_t>(80 + ports % 2)},
                             {source, static_cast<std::uint16_t>(7 + ports / 2 % 2)}},
                    .Sequence = received_ + nearby(script),
                    .Acknowledged = sent_ + nearby(script),
                    .Flags = script.Byte(),
                    .Window = static_cast<std::uint16_t>(script.Byte() * 257)};
    // Once the stack has opened a connection itself, segments go to the port it used instead of 80
    // or 81.
    if (connected_) segment.Path.Local = *connected_;
    const std::string options = optionsOf(script);
    segment.Options = options;
    std::string message(Segment::HeaderSize + options.size(), '\0');
    segment.WriteHeader(message.data());
    message += script.Bytes(script.Byte());
    Write16(&message[16], 0);
    Write16(&message[16], PayloadChecksum({source, target, Protocol::Tcp, message}));
    send({source, target, Protocol::Tcp, message});
  }

  std::string optionsOf(Script& script) {
    const std::uint8_t kind = script.Byte();
    if (kind < 100) return {};
    if (kind < 150) return {2, 4, 1, 44, 3, 3, 7, 1, 4, 2, 1, 1};  // what allows the most in a SYN
    std::string options(script.Bytes(kind % 41));
    if (kind < 200) {
      // Selective acknowledgements of one to four blocks, after two bytes of padding. A kind of
      // 161 gives two blocks: the length byte is 18, the whole is 20 bytes, and four edges near
      // sent_ fill it.
      options = {1, 1, 5, static_cast<char>(2 + 8 * (1 + kind % 4))};
      options.resize(options[3] + 2);
      for (std::size_t i = 4; i < options.size(); i += 4) Write32(&options[i], sent_ + nearby(script));
    }
    // TCP counts its header in words of 4 bytes, so 13 bytes grow to 16, filled with zeros. The 40
    // that kind % 41 allows at most are also the most a TCP header can hold.
    options.resize((options.size() + 3) / 4 * 4);
    return options;
  }

  void useStreams(Script& script) {
    const std::uint8_t action = script.Byte();
    if (streams_.empty() || action > 250) {
      // Goes to port 7, one of the two that sendSegment sends from, so that replies can match. A
      // refused connection adds no stream.
      if (auto stream = stack_->Connect({client_, 7}, std::chrono::seconds(1)))
        streams_.push_back(*std::move(stream));
      return;
    }
    // The same byte picks the stream and what happens to it: with three streams, 43 picks the last
    // one and, as 43 % 5 is 3, destroys it.
    auto& stream = streams_[action / 8 % streams_.size()];
    switch (action % 5) {
      case 0: stream->Write(std::string(script.Byte() * 100, 'x')); return;
      case 1: stream->Consume(stream->Peek().size()); return;
      case 2: stream->CloseWrite(); return;
      case 3: streams_.erase(streams_.begin() + action / 8 % streams_.size()); return;
      case 4: stack_->EndFlowsOf(client_); return;
    }
  }

  // Notes which numbers the stack uses.
  void learn(std::string_view bytes) {
    const auto packet = ParsePacket(bytes);
    const auto segment = packet && packet->Protocol == Protocol::Tcp ? ParseSegment(*packet) : std::nullopt;
    if (!segment) return;
    // A SYN takes up one sequence number besides the payload: one with number 1,000 and no data
    // makes sent_ 1,001.
    sent_ =
        segment->Sequence + static_cast<std::uint32_t>(segment->Payload.size()) + segment->Has(Segment::Syn);
    if (segment->Has(Segment::Ack)) received_ = segment->Acknowledged;
    // The packet is parsed from the receiver's side, so Remote is the stack's own end.
    if (segment->Opens()) connected_ = segment->Path.Remote;
  }

  const Ip own_ = Ip::Parse("10.8.1.1").Take(), own6_ = Ip::Parse("fd00::1").Take();
  const Ip client_ = Ip::Parse("10.8.1.2").Take(), client6_ = Ip::Parse("fd00::2").Take();
  std::uint32_t sent_ = 0, received_ = 0;
  std::optional<net::Endpoint> connected_;  // where the stack has connected from
  // Declared before streams_, so the streams are destroyed first.
  std::unique_ptr<Stack> stack_;
  std::vector<std::unique_ptr<TcpStream>> streams_;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  // One loop serves all inputs, while each input gets a Conversation of its own, so no connection
  // carries over.
  static const auto loop = net::Loop::Start("fuzz").Take();
  Script script({bytes, size});
  std::unique_ptr<Conversation> conversation;
  loop->Call([&] { conversation = std::make_unique<Conversation>(*loop); });
  // The stack answers between the calls.
  while (!script.IsOver()) loop->Call([&] { conversation->Step(script); });
  // As with its making and its steps, the end of the conversation belongs on the loop's thread.
  loop->Call([&] { conversation.reset(); });
  return 0;
}
