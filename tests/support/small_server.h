// A TCP server on loopback that runs the test's callback for each connection, on a thread of its own:
//
//   test::SmallServer server([](test::Peer& peer) {
//     while (const auto request = peer.ReadRequest()) peer.Write(test::HttpAnswer("hello"));
//   });
#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "net/certificates.h"

namespace test {

class Peer {
 public:
  virtual ~Peer() = default;

  // Returns fewer bytes if the client closes first.
  virtual std::string Read(std::size_t size) = 0;

  // The result includes the mark, unless the client closes first.
  std::string ReadUntil(std::string_view mark);

  virtual void Write(std::string_view bytes) = 0;

  // The common name of the client's certificate.
  virtual std::string ClientName() const = 0;

  // Returns the head and body of one HTTP request, or nullopt if the connection closes.
  std::optional<std::string> ReadRequest();

  // Forwards bytes in both directions until a side has closed. Connects from the port `from`, which can be
  // used again at once, or from any for 0.
  void RelayTo(const std::string& host, std::uint16_t port, std::uint16_t from = 0);

  virtual int Descriptor() const = 0;
};

std::string HttpAnswer(std::string_view body, std::string_view status = "200 OK",
                       std::string_view headers = "");

class SmallServer {
 public:
  using Talk = std::function<void(Peer& peer)>;

  // Port 0 is a free one.
  explicit SmallServer(Talk talk, std::optional<net::KeyPair> tls = {}, std::string address = "127.0.0.1",
                       std::uint16_t port = 0);

  // Closes the connections and waits for the callbacks.
  ~SmallServer();

  std::uint16_t Port() const { return port_; }
  int Connections() const { return connections_; }

 private:
  void accept();
  void serve(int descriptor);

  const Talk talk_;
  const std::optional<net::KeyPair> tls_;
  int listener_ = -1;
  std::uint16_t port_ = 0;
  std::atomic<int> connections_ = 0;
  std::mutex mutex_;
  bool closing_ = false;
  std::list<int> open_;
  std::list<std::thread> threads_;
  std::thread accepting_;
};

}  // namespace test
