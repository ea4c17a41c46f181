// A UDP socket on a loop. It receives and sends in batches, and can reply from the address that was asked.
#pragma once

#include <span>

#include "net/io/endpoint.h"
#include "net/io/loop.h"

namespace net {

class UdpSocket {
 public:
  // A hook must not destroy the socket.
  struct Hooks {
    // The bytes are valid until BatchEnded has returned, and may be changed in place. They may be empty.
    std::function<void(const Path& path, std::span<char> datagram)> Received;

    // Follows each batch of Received calls: the moment to send what they have caused.
    std::function<void()> BatchEnded = [] {};
  };

  // "::" binds all addresses of both families (of IPv4 alone on a host without IPv6), port 0 a free port.
  static Result<std::unique_ptr<UdpSocket>> Open(Loop& loop, const Endpoint& local, Hooks hooks);

  Endpoint Local() const { return local_; }

  // From now on a datagram that is too large for its route is dropped instead of fragmented, as the discovery
  // of a path's MTU requires.
  void ForbidFragments();

  // Gives up the large buffers in the kernel. They suit a socket that many peers share, but thousands of them
  // could use up the system's memory.
  void ShrinkBuffers();

  // Sends one datagram. It never blocks: what the system doesn't take is dropped, as the network might drop
  // it.
  void Send(const Path& path, std::string_view datagram);

  // Like Send for several datagrams that lie back to back, each of `size` bytes but the last, which may be
  // shorter. It takes one system call where the kernel can split them.
  void SendSegments(const Path& path, std::string_view datagrams, std::size_t size);

 private:
  UdpSocket(Loop& loop, Descriptor socket, const Endpoint& local, Hooks hooks);
  void receive();
  int transmit(const Path& path, std::string_view bytes, std::uint16_t segmentSize);

  const Descriptor socket_;
  const Endpoint local_;
  const Hooks hooks_;
  bool kernelSplits_;
  Watch watch_;
};

}  // namespace net
