// Stacks on a loop, wires between them, and both ends of a conversation.
#pragma once

#include <deque>
#include <random>

#include <gtest/gtest.h>

#include "net/netstack/stack.h"
#include "net/netstack/tcp/segment.h"

namespace net::netstack {

using namespace std::chrono_literals;

inline Ip IpOf(std::string_view text) { return Ip::Parse(text).Take(); }
inline Endpoint EndpointOf(std::string_view text) { return Endpoint::Parse(text).Take(); }

// The same bytes for the same seed.
std::string Noise(std::size_t size, unsigned seed);

// A whole packet around a message whose checksum is yet to be written.
std::string PacketOf(const Ip& source, const Ip& destination, Protocol protocol, std::string message);

// The packet that would be parsed to this segment.
std::string PacketOf(const Segment& segment);

// Writes its text, closes its direction, and collects what it reads.
struct Talker {
  std::unique_ptr<TcpStream> Stream;
  std::string Text;
  net::Path Path;  // of an accepted stream
  bool Reads = true;
  bool Closes = true;
  std::size_t Written = 0;
  std::string Heard;

  void Start();
  void Pump();
  bool IsDone() const { return Stream->AtEnd() || Stream->Failure(); }
  bool FailedWith(const ErrorKind& kind) const { return Stream->Failure() && Stream->Failure()->Is(kind); }
};

// A stack with the addresses 10.8.1.N and fd00::N, and all that it has handed to its hooks.
struct Host {
  Host(Loop& loop, int number, Stack::Options options = {});

  Talker& Connect(std::string_view remote, Talker talker = {}, std::chrono::milliseconds timeout = 20s);

  // Whether the first accepted stream has ended or failed.
  bool HasHeardAll() const { return !Accepted.empty() && Accepted[0].IsDone(); }

  std::function<void(std::string_view packet)> Wire;  // without one, packets are collected in Sent
  std::vector<std::string> Sent;
  std::function<Talker()> Answer = [] { return Talker(); };
  std::deque<Talker> Accepted;
  std::deque<Talker> Connected;
  std::vector<std::pair<Path, std::string>> Datagrams;
  std::unique_ptr<netstack::Stack> Stack;
};

// The shares of packets that suffer each fault.
struct Faults {
  double Lost = 0;
  double Delayed = 0;  // behind up to ten later packets
  double Doubled = 0;
  unsigned Seed = 1;
};

std::function<void(std::string_view)> FaultyWire(Faults faults,
                                                 std::function<void(std::string_view)> deliver);

void Join(Host& a, Host& b, Faults faults = {});

// A loop with the hosts that live on it.
class Site {
 public:
  ~Site();

  // Only on the loop.
  Host& Add(int number, Stack::Options options = {}) { return hosts_.emplace_back(*Loop, number, options); }

  void On(const std::function<void()>& work) { Loop->Call(work); }

  // Evaluates the condition on the loop until it holds. Returns false if it hasn't after 30 s.
  [[nodiscard]] bool Until(const std::function<bool()>& condition);

  const std::unique_ptr<net::Loop> Loop = net::Loop::Start("netstack").Take();

 private:
  std::deque<Host> hosts_;
};

// A client and a server joined by a perfect wire.
class NetstackTest : public testing::Test, public Site {
 protected:
  NetstackTest() { Restart({}); }

  // Makes a new pair, with these options for the server.
  void Restart(const Stack::Options& options, Faults faults = {});

  Host* client;
  Host* server;
};

}  // namespace net::netstack
