// The engine of one connection, for servers and for the clients of tests. Internal to net/quic.
//
// Packets and calls only change its state and ask for a turn. A turn runs from a timer: it handles what is
// due, runs the users' callbacks, and sends. So a batch of packets gets one answer, and no user's code ever
// runs inside the library.
//
// The host, the Connection and its Streams share it. When the connection ends, the library's part is freed.
#pragma once

#include <cassert>

#include "net/quic/metered_heap.h"
#include "net/quic/stream_table.h"
#include "net/quic/tls.h"

namespace net::quic {

class Transport : public std::enable_shared_from_this<Transport> {
 public:
  // What a transport needs from the owner of its socket.
  class Host {
   public:
    // Like UdpSocket::SendSegments.
    virtual void Send(const Path& path, std::string_view packets, std::size_t size) = 0;

    // Makes a connection id whose packets reach this transport, and writes its stateless reset token.
    virtual ngtcp2_cid IssueId(std::uint8_t* resetToken) = 0;

    virtual void RetireId(const ngtcp2_cid&) {}

    // Sends the peer a stateless reset. Only a server can.
    virtual void Reset(const Path&) {}

    // The handshake is complete. It is called outside the library, and may destroy the host.
    virtual void Established() {}

    virtual void Trusted() {}

    // The last call: the transport wants no more packets. It may destroy the host.
    virtual void Finished() {}

   protected:
    ~Host() = default;
  };

  enum class Receipt { Taken, NeedsRetry };

  Transport(Loop& loop, Host& host, const Terms& terms, std::unique_ptr<TlsSession> tls);

  // Begins as a server. `originalId` comes from the packet's Retry token, if it has a valid one.
  Result<void> Accept(const Path& path, const ngtcp2_pkt_hd& first,
                      const std::optional<ngtcp2_cid>& originalId);

  // Begins as a client. `savedParameters` are those of a resumed session, or empty.
  Result<void> Dial(const Path& path, std::size_t largestDatagramFrame, std::string_view savedParameters);

  // After NeedsRetry the transport is finished, and the server should answer the packet with a Retry.
  Receipt Receive(const Path& path, std::string_view packet);

  // Closes the connection, and finishes without waiting for the peer to learn of it.
  void Abandon();

  // For Connection and Client, which have the contracts.
  void OnChange(std::function<void()> changed);
  void Trust(Memory memory);
  StreamTable& Streams() { return streams_; }
  StreamState* OpenStream(Direction direction);
  std::optional<std::string> ReceiveDatagram() { return incoming_.Pop(); }
  bool QueueDatagram(std::string_view datagram);
  std::size_t LargestDatagram() const;
  const std::string& Protocol() const { return protocol_; }
  Endpoint Remote() const {
    return native_ ? PathOf(*ngtcp2_conn_get_path(native_.get())).Remote : lastPath_.Remote;
  }
  void Close(std::uint64_t code, std::string_view reason);
  void Drop(std::uint64_t code, std::string_view reason);
  const std::optional<Ending>& Ended() const { return ending_; }

  // Requires that the connection has not ended, as do Migrate and ParametersToSave.
  const TlsSession& Tls() const {
    assert(!ending_);
    return *tls_;
  }
  Result<void> Migrate(const Path& path);
  std::string ParametersToSave() const;

 private:
  struct Events;  // the library's callbacks

  // What the peer may make this side keep, in bytes.
  struct Allowance {
    std::size_t Window;  // unread bytes of all streams
    std::size_t Datagrams;  // unread datagrams
    std::size_t Bookkeeping;  // the library's heap and the streams' state
  };
  static constexpr Allowance ofStranger{256 << 10, 128 << 10, 1 << 20};
  static constexpr Allowance small{1 << 20, 256 << 10, 8 << 20};
  static constexpr Allowance large{16 << 20, 1 << 20, 48 << 20};

  // In transport.cpp.
  void wake();
  void report();
  void takeTurn();
  void expire();
  void notify();
  void schedule();
  void sendTicket();
  void enforceAllowance();
  void fail(int error);
  void closeWith(const ngtcp2_ccerr& error, Ending ending);
  void end(Ending ending);
  void repeatFarewell();
  void finish();

  // In transport_setup.cpp.
  ngtcp2_settings settings() const;
  ngtcp2_transport_params parameters() const;
  void adopt(ngtcp2_conn* native);

  // In transport_send.cpp.
  void send();
  ngtcp2_ssize writePacket(ngtcp2_path* path, std::span<std::uint8_t> room, ngtcp2_tstamp now);
  ngtcp2_ssize writeDatagram(ngtcp2_path* path, std::span<std::uint8_t> room, ngtcp2_tstamp now);
  ngtcp2_ssize writeStream(StreamState& stream, ngtcp2_path* path, std::span<std::uint8_t> room,
                           ngtcp2_tstamp now);

  Host* host_;  // null once finished
  const Terms terms_;
  Timer timer_;
  Timer ticketTimer_;
  Callback changed_;
  StreamTable streams_;
  DatagramQueue incoming_;
  DatagramQueue outgoing_;
  MeteredHeap heap_;
  std::unique_ptr<TlsSession> tls_;
  std::unique_ptr<ngtcp2_conn, void (*)(ngtcp2_conn*)> native_{nullptr, ngtcp2_conn_del};

  const Allowance* allowance_ = &ofStranger;
  std::string protocol_;
  std::string ticket_;  // a server's, until it is sent
  bool woken_ = false;  // the timer is set for the loop's next round
  bool hasNews_ = false;  // `changed_` is due
  bool justEstablished_ = false;
  bool wantsStream_ = false;  // OpenStream has returned null
  bool datagramsTurn_ = true;
  bool wasReset_ = false;  // by a stateless reset

  // After the end, the packet that closed the connection is repeated for a while, in case it was lost.
  std::optional<Ending> ending_;
  Path lastPath_;
  std::string farewell_;
  std::size_t latePackets_ = 0;
  Moment finishAt_;
};

}  // namespace net::quic
