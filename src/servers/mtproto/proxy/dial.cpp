#include "servers/mtproto/proxy/dial.h"

#include <algorithm>

namespace servers::mtproto {
namespace {

constexpr std::chrono::seconds patience(3);  // clients themselves give up after 8
constexpr std::chrono::seconds lastPatience(10);

}  // namespace

Dial::Dial(net::Loop& loop, std::vector<net::Endpoint> addresses, const Relay* upstream,
           std::string firstBytes, net::LastCall<Outcome> done)
    : loop_(loop),
      addresses_(std::move(addresses)),
      upstream_(upstream),
      unsent_(std::move(firstBytes)),
      done_(std::move(done)),
      timer_(loop, [this] { tryNext(); }) {
  std::ranges::reverse(addresses_);
  timer_.SetAt({});
}

void Dial::tryNext() {
  relayed_.reset();
  connection_.reset();
  if (addresses_.empty()) return done_(tl::unexpected(failure_));
  const net::Endpoint address = addresses_.back();
  addresses_.pop_back();
  timer_.SetAt(net::Now() + (addresses_.empty() ? lastPatience : patience));
  connect(address);
}

void Dial::connect(const net::Endpoint& address) {
  if (upstream_) {
    relayed_ = std::make_unique<RelayDial>(loop_, *upstream_, SocksRequest::Command::Connect, "",
                                           Address{.Ip = address.Ip, .Port = address.Port},
                                           [this](Result<RelayDial::Opened> opened) {
                                             if (!opened) return fail(std::move(opened).error());
                                             take(std::move(opened->Connection));
                                           });
    return;
  }
  auto socket = net::TcpSocket::Connect(loop_, address);
  if (!socket) return fail(std::move(socket).error());
  take(*std::move(socket));
}

void Dial::take(std::unique_ptr<net::Stream> connection) {
  connection_ = std::move(connection);
  connection_->OnChange([this] { proceed(); });
  if (upstream_) proceed();  // it stands already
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
  done_(std::move(connection_));
}

}  // namespace servers::mtproto
