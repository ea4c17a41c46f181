// A stand-in for Discord on loopback: the part of its REST API that posts messages, and its gateway. It
// refuses what Discord refuses.
#pragma once

#include <condition_variable>
#include <deque>

#include "base/json/json.h"
#include "support/websocket_server.h"

namespace test {

class Discord {
 public:
  struct Message {
    json::value Payload;
    std::vector<std::string> Files;  // "name: content"
  };

  Discord() = default;

  std::string Api() const { return fmt::format("http://127.0.0.1:{}/api", server_.Port()); }
  std::string Gateway() const { return fmt::format("ws://127.0.0.1:{}/?v=10", server_.Port()); }

  // Waits up to 30 s for the next message in the channel.
  Message NextMessage();

  // Answers the next messages with 429 and asks to wait so long.
  void Limit(int messages, double seconds);

  // Waits up to 30 s for the next thing that the panel tells the gateway: "identify", "heartbeat null" or
  // "heartbeat 7".
  std::string NextSignal();

  // Tells the panel what somebody has written.
  void Say(const std::string& author, const std::string& text, const std::string& channel = "100");

  void SendToPanel(const json::object& payload);

  // Closes the gateway's connection with this code.
  void Close(int code);

  // Waits up to 30 s until the panel has left the gateway.
  bool IsLeft();

  const std::string Channel = "100";
  std::atomic<int> Interval = 40'000;  // of heartbeats, in milliseconds
  std::atomic<bool> Acknowledges = true;
  std::atomic<std::size_t> LargestRequest = 10 << 20;
  std::atomic<int> RefusesWith = 0;  // the code with which the gateway closes instead of taking an identity
  std::atomic<int> Invalidates = 0;  // the next identities, as those that come within 5 s of another

 private:
  void serve(Peer& peer);
  std::string post(const std::string& request);
  void talk(Peer& peer);
  void note(std::string signal);

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Message> messages_;
  std::deque<std::string> signals_;
  int limited_ = 0;
  double wait_ = 0;
  int sequence_ = 0;
  Peer* panel_ = nullptr;  // at the other end of the gateway
  SmallServer server_{[this](Peer& peer) { serve(peer); }};
};

}  // namespace test
