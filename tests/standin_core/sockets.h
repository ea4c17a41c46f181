// Blocking sockets: what the stand-in core needs to carry connections.
#pragma once

#include <functional>
#include <string>

#include "base/result.h"

namespace standin {

enum class Network { Tcp, Udp };

// A closed number is -1.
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

  bool Read(void* bytes, std::size_t count) const;  // all of them
  bool Write(std::string_view bytes) const;

 private:
  int number_;
};

// Like the real core, which lets another process listen on the same port.
enum class Sharing { Shared, Alone };
Result<Socket> Listen(Network network, const std::string& host, std::int64_t port, Sharing sharing);
Socket Accept(const Socket& listener);
Socket Dial(const std::string& host, std::int64_t port);

std::string PeerOf(const Socket& socket, bool withPort);
std::int64_t PortOf(const Socket& socket);

// Copies both ways until both ends are closed.
using Count = std::function<void(std::int64_t bytes)>;
void Join(const Socket& client, const Socket& server, const Count& up, const Count& down);

}  // namespace standin
