#include "servers/relay/dial.h"

#include "servers/relay/answered_stream.h"

namespace servers {
namespace {

constexpr std::chrono::seconds patience(10);
constexpr std::chrono::milliseconds betweenTries(100);

}  // namespace

Relay RelayOn(std::int64_t port, const std::string& secret) {
  return {.Address = {net::Ip::FromBytes({"\x7f\0\0\1", 4}), static_cast<std::uint16_t>(port)},
          .Secret = secret};
}

// Neither 127.0.0.0/16, from where others may come, nor a broadcast address.
net::Ip RelaySourceOf(const std::string& id) {
  const auto second = static_cast<char>(1 + static_cast<std::uint8_t>(id[0]) % 254);
  return net::Ip::FromBytes(std::string{127, second, id[1], id[2]});
}

bool IsRelaySource(const net::Ip& ip) { return ip.IsV4() && ip.View()[0] == 127 && ip.View()[1] != 0; }

RelayDial::RelayDial(net::Loop& loop, const Relay& relay, const std::string& id,
                     const std::optional<Address>& target, net::LastCall<Result<Opened>> done)
    : loop_(loop),
      relay_(relay),
      id_(id),
      unsent_(VlessRequest(id, target)),
      deadline_(net::Now() + patience),
      done_(std::move(done)),
      timer_(loop, [this] { connection_ ? retry("timeout") : connect(); }) {
  connect();
}

void RelayDial::connect() {
  timer_.SetAt(deadline_);
  auto socket = net::TcpSocket::Connect(loop_, relay_.Address, RelaySourceOf(id_));
  if (!socket) return retry(socket.error().Text);
  connection_ = *std::move(socket);
  connection_->OnChange([this] { proceed(); });
}

void RelayDial::proceed() {
  if (const auto failure = connection_->Failure()) return retry(failure->Text);
  unsent_.erase(0, connection_->Write(unsent_));
  if (!unsent_.empty()) return;
  connection_->OnChange({});
  finish(std::make_unique<AnsweredStream>(std::move(connection_), VlessAnswerSize));
}

void RelayDial::retry(const std::string& why) {
  connection_.reset();
  const net::Moment next = net::Now() + betweenTries;
  if (next >= deadline_) return finish(Fail("dial relay {}: {}", relay_.Address.Text(), why));
  if (!place_) place_ = relay_.Waiting.Take(id_);
  if (!place_) return finish(Fail("too many connections wait for the core"));
  timer_.SetAt(next);
}

void RelayDial::finish(Result<Opened> result) {
  timer_.Cancel();
  place_.reset();
  done_(std::move(result));
}

}  // namespace servers
