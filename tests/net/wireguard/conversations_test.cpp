// The engine takes the place of either side in conversations that were recorded between two other devices.
// Given that side's random values, it must send the same bytes.
#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/json/json.h"
#include "net/wireguard/engine.h"

namespace {

using namespace net::wireguard;
using namespace std::chrono_literals;

std::string bytesOf(const json::value& value, std::string_view key) {
  return HexDecode(FindText(value, key)).value();
}

// An absent member reads as 0, so callers can ask a datagram for a number without checking first
// that it has one.
std::int64_t numberOf(const json::value& value, std::string_view key) {
  const json::value* member = FindMember(value, key);
  return member ? member->as_int64() : 0;
}

bool is(const json::value& datagram, std::string_view kind) { return FindText(datagram, "kind") == kind; }
bool isDecoy(const json::value& datagram) { return is(datagram, "chain") || is(datagram, "junk"); }

// Plays one side. As the engine's Random it supplies the values of the datagram that is due next.
class Player : public Random {
 public:
  // The Player keeps references into the conversation and a view of the side's name, so both have
  // to outlive it.
  Player(const json::value& conversation, std::string_view side)
      : conversation_(conversation),
        side_(side),
        own_(conversation.at(side)),
        other_(conversation.at(side == "client" ? "server" : "client")),
        engine_(hooks(), *this, numberOf(conversation, "mtu")) {
    // A server's script starts afresh at each cookie reply, which is itself left out. From
    // initiation, cookie_reply, initiation, response it keeps the last two. A client keeps all
    // four.
    for (const json::value& datagram : Elements(conversation, "datagrams")) {
      // The secret behind the recorded server's cookie is unknown, so our server begins after it.
      if (side == "server" && is(datagram, "cookie_reply")) script_.clear();
      else script_.push_back(&datagram);
    }
    // This is the part of the script that the engine has to send, in the same order. The engine's
    // progress through it is counted by sent_.
    for (const json::value* datagram : script_)
      if (isOwn(*datagram)) toSend_.push_back(datagram);
    // The engine can call back into Fill, Pick and wallClock, which read toSend_, so that list has
    // to be complete before this call.
    configure();
  }

  // Walks the script in recorded order. A datagram of the other side is handed to the engine,
  // while one of our own must have been sent by the time its turn comes.
  void Play() {
    std::vector<std::string> toDeliver;
    std::size_t ownSoFar = 0;
    for (const json::value* datagram : script_) {
      // Time moves only here, so what the engine does for one datagram happens at one moment. An
      // at_ms of 250 becomes 1 h and 250 ms.
      now_ = net::Moment(1h + 1ms * numberOf(*datagram, "at_ms"));
      if (isOwn(*datagram)) {
        // One cause can send several datagrams. If two decoys and an initiation leave together,
        // sent_ is 3 after the first of them, and the next two need no cause.
        if (++ownSoFar > sent_) cause(*datagram);
        ASSERT_GE(sent_, ownSoFar) << "not sent: " << *datagram;
        continue;
      }
      engine_.Receive({.Remote = *net::Endpoint::Parse(FindText(other_, "endpoint"))},
                      bytesOf(*datagram, "hex"));
      const json::value* delivered = FindMember(*datagram, "delivered");
      if (delivered && delivered->as_bool()) toDeliver.push_back(bytesOf(*datagram, "inner"));
    }
    EXPECT_EQ(delivered_, toDeliver);
    // The configuration names a single peer, so the first entry is the other side.
    EXPECT_EQ(engine_.Peers().at(0).SentBytes, numberOf(own_, "tx_bytes"));
    EXPECT_EQ(engine_.Peers().at(0).ReceivedBytes, numberOf(own_, "rx_bytes"));
  }

  void Fill(Use use, Buffer bytes) override {
    // Decoys are compared by size alone, so fresh random bytes serve for them.
    if (use == Use::Nonce || use == Use::Decoy) return Random::Fill(use, bytes);
    // The recorded datagram itself holds the random bytes that were sent in clear: a trailer of 9
    // bytes is its last 9, and bytes for other uses are taken from its start. The ephemeral secret
    // cannot be read off the datagram, so it has a field of its own.
    const std::string recorded = bytesOf(nextMessage(), use == Use::Secret ? "ephemeral_private" : "hex");
    std::ranges::copy(
        use == Use::Trailer ? AsBytes(recorded).last(bytes.size()) : AsBytes(recorded).first(bytes.size()),
        bytes.begin());
  }

  // A recorded value outside the range is not passed on, so a wrong range shows as a wrong datagram.
  std::uint32_t Pick(Use use, Range range) override {
    return std::clamp<std::int64_t>(recordedNumber(use), range.Low, range.High);
  }

 private:
  bool isOwn(const json::value& datagram) const { return FindText(datagram, "from") == side_; }

  // The hooks capture this, so a Player must stay where it was built. The path of a sent datagram
  // is ignored: only its bytes are checked.
  Hooks hooks() {
    return {.Transmit = [this](const net::Path&, std::string_view datagram) { compare(datagram); },
            .Deliver = [this](std::string_view packet) { delivered_.emplace_back(packet); },
            .SteadyClock = [this] { return now_; },
            .WallClock = [this] { return wallClock(); }};
  }

  // Composes the whole configuration anew on each call. Lines before public_key concern the device
  // and lines after it the peer, so lastLines changes the peer and follows its recorded settings.
  void configure(std::string_view lastLines = "") {
    std::string text = fmt::format("private_key={}\n", FindText(own_, "private_key"));
    for (const auto& [key, value] : conversation_.at("parameters").as_object())
      text += fmt::format("{}={}\n", std::string_view(key), std::string_view(value.as_string()));
    text += fmt::format("public_key={}\n", FindText(other_, "public_key"));
    // The server gets no endpoint, as it learns the client's from the first datagram that it
    // accepts.
    if (side_ == "client") text += fmt::format("endpoint={}\n", FindText(other_, "endpoint"));
    if (const auto key = FindText(conversation_, "preshared_key"); !key.empty())
      text += fmt::format("preshared_key={}\n", key);
    for (const json::value& prefix : Elements(own_, "allows_from_peer"))
      text += fmt::format("allowed_ip={}\n", std::string_view(prefix.as_string()));
    engine_.Configure(ParseConfig(text += lastLines).value());
  }

  // Gives the engine a reason to send this datagram.
  void cause(const json::value& datagram) {
    const auto hasPacket = [](const json::value* own) { return !FindText(*own, "inner").empty(); };
    // An initiation carries no packet, so the first packet that this side sends later is handed
    // over now and starts the handshake. The recording must hold at least one.
    if (sent_ == 0) return engine_.Send(bytesOf(**std::ranges::find_if(toSend_, hasPacket), "inner"));
    if (hasPacket(&datagram)) return engine_.Send(bytesOf(datagram, "inner"));
    if (engine_.Peers().at(0).LastHandshake == 0) return engine_.RunTimers();  // the retry after a cookie
    // Another pre-shared key ends the session, and another interval brings a keep-alive at once.
    if (!is(datagram, "transport")) configure(fmt::format("preshared_key={:064}\n", 1));
    // The interval differs at each datagram because sent_ has grown, for example 1005 after five.
    // The text is also composed without the replaced pre-shared key, so a new handshake uses the
    // recorded one again.
    configure(fmt::format("persistent_keepalive_interval={}\n", 1000 + sent_));
    engine_.RunTimers();
  }

  void compare(std::string_view datagram) {
    ASSERT_LT(sent_, toSend_.size());
    // Until this step toSend_[sent_] is the datagram being built, from which random values are
    // taken. Advancing it earlier would hand out those of the following one.
    const json::value& recorded = *toSend_[sent_++];
    if (isDecoy(recorded)) EXPECT_EQ(datagram.size(), bytesOf(recorded, "hex").size()) << recorded;
    else EXPECT_EQ(HexEncode(datagram), FindText(recorded, "hex")) << recorded;
  }

  const json::value& nextMessage() const {
    // A message's values may be drawn before its decoys leave, so decoys are skipped: with chain,
    // junk, initiation and nothing sent, the result is the initiation. Once everything is sent,
    // the last entry still answers reads of the clock. That entry must be a message, since the
    // loop has no other end.
    std::size_t next = std::min(sent_, toSend_.size() - 1);
    while (isDecoy(*toSend_[next])) ++next;
    return *toSend_[next];
  }

  std::int64_t recordedNumber(Use use) const {
    switch (use) {
      case Use::Index: return numberOf(nextMessage(), "sender_index");
      case Use::Type: return numberOf(nextMessage(), "type");
      case Use::Trailer: return numberOf(nextMessage(), "trailer_length");
      case Use::Padding: return numberOf(nextMessage(), "padding_length");
      // The size belongs to the decoy that is due at once, not to the message after it, so this
      // case does not go through nextMessage.
      case Use::Decoy: return std::ssize(bytesOf(*toSend_.at(sent_), "hex"));
      // Pick raises this to the low end of its range if that is higher.
      default: return 0;
    }
  }

  // Turns the recorded TAI64N timestamp back into Unix time, so that the engine writes the same
  // one into its initiation.
  UnixMs wallClock() const {
    const std::string timestamp(FindText(nextMessage(), "timestamp"));
    if (timestamp.empty()) return numberOf(conversation_, "start_unix_ms");
    const auto part = [&](std::size_t start) { return std::stoll(timestamp.substr(start, 8), nullptr, 16); };
    // The hex digits from 8 hold the low half of the seconds, which run 10 ahead of Unix time:
    // 0x6500000a means second 0x65000000. The digits from 16 hold nanoseconds. The added
    // millisecond makes up for the division: 16,777,216 ns gives 16, and 17 is no longer before
    // the recorded time.
    return (part(8) - 10) * 1000 + part(16) / 1'000'000 + 1;
  }

  const json::value& conversation_;
  const std::string_view side_;
  const json::value& own_;
  const json::value& other_;
  std::vector<const json::value*> script_;
  std::vector<const json::value*> toSend_;
  std::size_t sent_ = 0;
  std::vector<std::string> delivered_;
  net::Moment now_;
  // Declared last, so that the members which its hooks use are built before it and destroyed after
  // it.
  Engine engine_;
};

TEST(WireguardConversations, EitherSideIsPlayedByteForByte) {
  const json::value recording = ParseJson(ReadFile(CONVERSATIONS).value()).value();
  // A fixed count keeps a recording that was cut short or left empty from passing unnoticed.
  ASSERT_EQ(Elements(recording, "conversations").size(), 8);
  for (const json::value& conversation : Elements(recording, "conversations")) {
    for (const char* side : {"client", "server"}) {
      SCOPED_TRACE(fmt::format("{} as {}", FindText(conversation, "name"), side));
      Player(conversation, side).Play();
    }
  }
}

}  // namespace
