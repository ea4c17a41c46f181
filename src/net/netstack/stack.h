// A TCP/IP stack in user space, for the inner end of a tunnel: IP packets on one side, streams and datagrams
// on the other. It accepts TCP and UDP to every address and port, replies from there, and answers pings.
//
//   Stack::Hooks hooks{.Send = encryptAndSend, .Accepted = relayStream, .Received = relayDatagram};
//   const auto stack = TRY(Stack::Open(loop, {.Addresses = {own}}, std::move(hooks)));
//   stack->Input(decrypted);
//
// A stack and its flows belong to the thread of their loop. It has no thread of its own, and no timer runs
// while its connections are idle. It sends no keep-alives, so the user must close a stream that is idle for
// too long.
//
// Stacks are independent of each other, also with equal addresses and ports, and their number is not limited.
//
// A peer is a remote address, so a client that may use many addresses has the limits of as many peers.
// The stack trusts source addresses: the tunnel must have verified them. Packets from or to loopback,
// multicast, broadcast and unspecified addresses are dropped.
#pragma once

#include <memory>
#include <vector>

#include "net/io/loop.h"
#include "net/netstack/flow/flows.h"
#include "net/netstack/flow/limits.h"

namespace net::netstack {

class Stack {
 public:
  struct Options {
    // Flows that the stack opens come from the first address of their family.
    std::vector<Ip> Addresses;

    // From 576 to 65535. Larger datagrams are sent in fragments.
    std::size_t Mtu = 1420;

    // The largest packets that peers are asked to send in TCP connections; 0 for the MTU. The way from a peer
    // may be too narrow for its packets without anybody telling it so.
    std::size_t LargestFromPeers = 0;

    // For each remote address. At the limit of flows or handshakes, SYNs are dropped, and the peer
    // retransmits them. At the limit of bytes, each connection slows down to about 4 KiB per round trip in
    // either direction, for which it may hold up to 40 KiB of memory beyond the limit.
    Usage PeerLimit{.Flows = 4096, .Handshakes = 256, .BufferedBytes = 32 << 20};

    // Like PeerLimit, for all peers together. Bytes that a peer holds beyond its own limit are not counted.
    Usage TotalLimit{.Flows = 65535, .Handshakes = 8192, .BufferedBytes = 256 << 20};

    netstack::Timeouts Timeouts;
  };

  // A hook may call the stack or destroy it. Bytes are valid during the call. In a path, Local is the address
  // and port that the peer has asked for.
  struct Hooks {
    // A packet for the tunnel, no larger than the MTU. Called from the loop, and from inside no call but the
    // destructor.
    std::function<void(std::string_view packet)> Send;

    // Follows each batch of Send calls.
    std::function<void()> BatchEnded = [] {};

    // A connection whose handshake is complete. Called from the loop, never from inside a call. Without this
    // hook, connections are refused.
    std::function<void(const Path& path, std::unique_ptr<TcpStream> stream)> Accepted;

    // A datagram that belongs to no UdpFlow. Called from inside Input. Without this hook, its port is
    // reported as unreachable.
    std::function<void(const Path& path, std::string_view datagram)> Received;
  };

  // Fails if the MTU is out of range.
  static Result<std::unique_ptr<Stack>> Open(Loop& loop, Options options, Hooks hooks);

  // Fails all flows with Closed; their users are notified from the loop. It calls `Send` for the resets that
  // tell the peers, unless that hook itself destroys the stack.
  ~Stack();

  // Processes a packet from the tunnel. One that is malformed is dropped.
  void Input(std::string_view packet);

  // Sends a datagram from any address. Fails if it is too large for IP, or if the addresses are of different
  // families or of a kind that the stack drops.
  Result<void> SendUdp(const Path& path, std::string_view datagram);

  // Starts a connection from the stack's own address. The stream reports a change when it is connected or has
  // failed, with Refused or TimedOut; destroy it to cancel. The call itself fails if the stack has no address
  // of the remote's family, or a limit of flows is reached.
  Result<std::unique_ptr<TcpStream>> Connect(const Endpoint& remote, std::chrono::milliseconds timeout);

  // Opens a flow from a free port of the stack's own address. It ends with TimedOut when nothing has been
  // received for `idleTimeout`, and with Refused if the remote port is closed. The call fails like Connect.
  Result<std::unique_ptr<UdpFlow>> ConnectUdp(const Endpoint& remote, std::chrono::milliseconds idleTimeout,
                                              UdpFlow::Hooks hooks);

  // Fails all flows of this peer with Closed, resets its connections, and drops its fragments and the packets
  // that wait for it, so that the next owner of the address inherits nothing.
  void EndFlowsOf(const Ip& peer);

  // What all peers use together.
  Usage Used() const;

 private:
  struct Parts;

  explicit Stack(std::unique_ptr<Parts> parts);

  const std::unique_ptr<Parts> parts_;
};

}  // namespace net::netstack
