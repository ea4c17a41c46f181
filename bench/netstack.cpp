// A small message and its echo between two user-space stacks, each time on another of 5,000 open connections:
// at most twice as long as on a single connection.
#include <random>

#include "net/netstack/stack.h"
#include "table.h"

namespace {

using net::netstack::Stack;
using net::netstack::TcpStream;

constexpr int messages = 20'000;
constexpr std::string_view message = "a small message";

// Two stacks back to back. The server echoes, and the client sends one message at a time.
class Pair {
 public:
  Pair(net::Loop& loop, std::size_t connections) : loop_(loop), connections_(connections) {
    await([&] {
      constexpr net::netstack::Usage limit{.Flows = 65535, .Handshakes = 1, .BufferedBytes = 32 << 20};
      const Stack::Options options{.Addresses = {*net::Ip::Parse("10.8.1.2")}, .PeerLimit = limit};
      const auto accept = [this](const net::Path&, std::unique_ptr<TcpStream> stream) {
        echo(std::move(stream));
      };
      client_ = *Stack::Open(loop, options, {.Send = [this](auto packet) { server_->Input(packet); }});
      server_ = *Stack::Open(loop, options,
                             {.Send =
                                  [this](auto packet) {
                                    if (client_) client_->Input(packet);
                                  },
                              .Accepted = accept});
      connect();
    });
  }

  ~Pair() {
    loop_.Call([&] {
      client_.reset();
      server_.reset();
      callers_.clear();
      echoes_.clear();
    });
  }

  int Exchange() {
    await([&] {
      left_ = messages;
      send();
    });
    return messages;
  }

 private:
  void await(const std::function<void()>& start) {
    const std::future<void> finished = (done_ = {}).get_future();
    loop_.Call(start);
    finished.wait();
    loop_.Call([] {});
  }

  void connect() {
    if (callers_.size() == connections_) return done_.set_value();
    callers_.push_back(*client_->Connect(*net::Endpoint::Parse("192.0.2.7:443"), std::chrono::seconds(10)));
    callers_.back()->OnChange([this, &stream = *callers_.back()] {
      if (stream.Peek().empty()) return;
      stream.Consume(message.size());
      send();
    });
  }

  void echo(std::unique_ptr<TcpStream> accepted) {
    accepted->OnChange([&stream = *accepted] { stream.Consume(stream.Write(stream.Peek())); });
    echoes_.push_back(std::move(accepted));
    connect();
  }

  void send() {
    if (left_-- == 0) return done_.set_value();
    callers_[random_() % connections_]->Write(message);
  }

  net::Loop& loop_;
  const std::size_t connections_;
  std::unique_ptr<Stack> client_;
  std::unique_ptr<Stack> server_;
  std::vector<std::unique_ptr<TcpStream>> callers_;
  std::vector<std::unique_ptr<TcpStream>> echoes_;
  std::minstd_rand random_;
  int left_ = 0;
  std::promise<void> done_;
};

}  // namespace

int main() {
  const auto loop = net::Loop::Start("bench").Take();
  Pair crowded(*loop, 5000);
  Pair single(*loop, 1);
  const auto amongMany = [&] { return crowded.Exchange(); };
  const auto alone = [&] { return single.Exchange(); };
  return bench::AtMost("a small message among 5,000 tunnel flows, beside one flow", 2, amongMany, alone) ? 0
                                                                                                         : 1;
}
