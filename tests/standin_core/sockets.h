// Blocking sockets: what the stand-in core needs to carry connections.
#pragma once

#include <functional>
#include <string>

#include "base/result.h"

namespace standin {

enum class Network { Tcp, Udp };

// Owns a descriptor, whose number is -1 if there is none.
class Socket {
 public:
  explicit Socket(int number = -1) : number_(number) {}
  Socket(Socket&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Socket& operator=(Socket&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Socket();

  int Number() const { return number_; }
  explicit operator bool() const { return number_ >= 0; }

  // Reads exactly `count` bytes, or returns false.
  bool Read(void* bytes, std::size_t count) const;

  bool Write(std::string_view bytes) const;

 private:
  int number_;
};

// Shared sets SO_REUSEPORT, like the real core, so that another process can listen on the same port.
enum class Sharing { Shared, Alone };

Result<Socket> Listen(Network network, const std::string& host, std::int64_t port, Sharing sharing);
Socket Accept(const Socket& listener);
Socket Dial(const std::string& host, std::int64_t port);

std::string PeerOf(const Socket& socket, bool withPort);
std::int64_t PortOf(const Socket& socket);

// Receives the number of bytes that were forwarded.
using Count = std::function<void(std::int64_t bytes)>;

// Copies in both directions until both ends are closed. Like the real core, it doesn't tell the server when
// the client closes its sending side, and gives up the download one second later, even while bytes arrive.
void Join(const Socket& client, const Socket& server, const Count& up, const Count& down);

}  // namespace standin
