// Writes the segments of one connection into the outbox. Each also tells the peer what has arrived from it.
#pragma once

#include "net/netstack/tcp/segment.h"
#include "net/netstack/tcp/send_buffer.h"

namespace net::netstack {

class Transmitter {
 public:
  // What the peer is told about its own direction.
  struct Reception {
    std::uint32_t Next = 0;  // the sequence number of the first missing byte
    std::uint32_t Window = 0;  // how many bytes may come from there on
    std::array<SackBlock, 3> Islands;  // what has arrived beyond; unused ones are empty
    bool IsAckDue = false;  // until the next segment leaves
  };

  // The outbox and the path must outlive it.
  Transmitter(Outbox& outbox, const Path& path) : outbox_(outbox), path_(path), mtu_(outbox.Limits().Mtu) {}

  Reception Received;
  std::uint32_t Sequence = 0;  // of segments without content

  // The most payload of a segment that needs no fragments.
  std::size_t LargestPayload() const;

  // Asks for a connection, or replies to the peer's SYN, whose terms are `asked`.
  void SendSyn();
  void AnswerSyn(const Terms& asked);

  // To be called when the handshake has ended, with the peer's terms.
  void Agree(const Terms& peer);

  // Whether the peer understands windows of more than 64 KiB.
  bool ScalesWindow() const { return windowShift_ > 0; }

  void SendAck();
  void SendReset();

  // Sends `size` bytes of the buffer from this offset on.
  void Send(std::uint32_t sequence, std::uint8_t flags, const SendBuffer& buffer, std::uint64_t offset,
            std::size_t size);

  // The end of the window that the peer has last heard of.
  std::uint32_t ToldWindowEnd() const { return toldWindowEnd_; }

  // From now on larger packets are fragmented.
  void LowerMtu(std::size_t mtu) { mtu_ = std::min(mtu_, mtu); }

 private:
  Terms ownTerms() const;
  template <class Write>
  void send(std::uint8_t flags, std::uint32_t sequence, std::string_view options, std::size_t size,
            const Write& write);
  void send(std::uint8_t flags, std::uint32_t sequence, std::string_view options = {});

  Outbox& outbox_;
  const Path& path_;
  std::size_t mtu_;
  std::uint8_t windowShift_ = 0;
  bool reportsIslands_ = false;  // as the peer understands them
  std::uint32_t toldWindowEnd_ = 0;
};

}  // namespace net::netstack
