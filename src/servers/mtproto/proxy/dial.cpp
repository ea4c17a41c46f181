#include "servers/mtproto/proxy/dial.h"

#include <algorithm>

#include "servers/relay/address.h"
#include "servers/relay/answered_stream.h"

namespace servers::mtproto {
namespace {

constexpr std::chrono::seconds patience(3);  // clients themselves give up after 8
constexpr std::chrono::seconds lastPatience(10);

// The core answers before it knows whether the target can be reached.
constexpr std::size_t socksAnswerSize = 12;

// Greets, and asks for the connection without waiting for the answer.
std::string socksRequest(const net::Endpoint& target) {
  std::string request("\5\1\0\5\1\0", 6);
  AppendAddress(request, {.Ip = target.Ip, .Port = target.Port}, {.Name = 3, .IPv4 = 1, .IPv6 = 4});
  return request;
}

}  // namespace

Dial::Dial(net::Loop& loop, std::vector<net::Endpoint> addresses,
           const std::optional<net::Endpoint>& upstream, std::string firstBytes, net::LastCall<Outcome> done)
    : loop_(loop),
      addresses_(std::move(addresses)),
      upstream_(upstream),
      firstBytes_(std::move(firstBytes)),
      done_(std::move(done)),
      timer_(loop, [this] { tryNext(); }) {
  std::ranges::reverse(addresses_);
  timer_.SetAt({});
}

void Dial::tryNext() {
  connection_.reset();
  if (addresses_.empty()) return done_(tl::unexpected(failure_));
  const net::Endpoint address = addresses_.back();
  addresses_.pop_back();
  timer_.SetAt(net::Now() + (addresses_.empty() ? lastPatience : patience));
  connect(address);
}

void Dial::connect(const net::Endpoint& address) {
  unsent_ = (upstream_ ? socksRequest(address) : "") + firstBytes_;
  auto socket = net::TcpSocket::Connect(loop_, upstream_.value_or(address));
  if (!socket) return fail(std::move(socket).error());
  connection_ = *std::move(socket);
  connection_->OnChange([this] { proceed(); });
}

void Dial::fail(Error error) {
  failure_ = std::move(error);
  timer_.SetAt({});
}

void Dial::proceed() {
  if (auto failure = connection_->Failure()) return fail(*std::move(failure));
  unsent_.erase(0, connection_->Write(unsent_));
  if (!unsent_.empty()) return;
  timer_.Cancel();
  connection_->OnChange({});
  if (upstream_) connection_ = std::make_unique<AnsweredStream>(std::move(connection_), socksAnswerSize);
  done_(std::move(connection_));
}

}  // namespace servers::mtproto
