#include "servers/relay/dial.h"

#include "base/threads/context.h"

namespace servers {
namespace {

constexpr std::chrono::seconds patience(10);

}  // namespace

net::Ip Relay::SourceFor(const std::string& email) const {
  if (!HasManySources) return Address.Ip;
  const std::size_t hash = std::hash<std::string>()(email);
  const auto byte = [&](int shift) { return static_cast<char>(hash >> shift); };
  const auto second = static_cast<char>(1 + (hash >> 16) % 254);  // neither 127.0.0.1 nor a broadcast
  return net::Ip::FromBytes(std::string{127, second, byte(8), byte(0)});
}

RelayDial::RelayDial(net::Loop& loop, const Relay& relay, SocksRequest::Command command,
                     const std::string& email, const Address& target, net::LastCall<Result<Opened>> done)
    : loop_(loop),
      relay_(relay),
      source_(relay.SourceFor(email)),
      command_(command),
      target_(target),
      done_(std::move(done)),
      timer_(loop, [this] { expire(); }) {
  setDeadline();
  if (relay.Gate) enter(email);
  else connect(email);
}

void RelayDial::enter(const std::string& email) {
  const auto admitted = [this](const std::string& account) { connect(account); };
  place_ = relay_.Gate->Enter(loop_, relay_.InboundId, email, admitted);
  if (!place_) finish(tl::unexpected(Error{relay_.Texts.ManyWaiting, {}}));
}

void RelayDial::connect(const std::string& account) {
  request_.emplace(relay_.Texts, command_, account, relay_.Password, target_);
  auto socket = net::TcpSocket::Connect(loop_, relay_.Address, source_);
  if (!socket) return finish(tl::unexpected(broken(socket.error().Text)));
  connection_ = *std::move(socket);
  connection_->OnChange([this] { proceed(); });
  setDeadline();
}

void RelayDial::proceed() {
  while (true) {
    unsent_.erase(0, connection_->Write(unsent_));
    auto step = request_->Receive(connection_->Peek());
    if (!step) return finish(tl::unexpected(std::move(step).error()));
    if (step->Taken == 0) break;
    connection_->Consume(step->Taken);
    unsent_ += step->Answer;
    if (request_->LoggedIn()) place_.reset();
    if (const Address* bound = request_->Granted()) {
      connection_->OnChange({});
      return finish(Opened{std::move(connection_), *bound});
    }
  }
  if (const auto failure = connection_->Failure()) return finish(tl::unexpected(broken(failure->Text)));
  if (connection_->AtEnd()) finish(tl::unexpected(broken("the connection was closed")));
}

void RelayDial::finish(Result<Opened> result) {
  timer_.Cancel();
  place_.reset();
  hangUp();  // unless it was opened
  done_(std::move(result));
}

// The core crashes if its answer to a request for an association meets a reset connection.
void RelayDial::hangUp() {
  if (connection_ && command_ == SocksRequest::Command::Associate) connection_->CloseWrite();
  connection_.reset();
}

void RelayDial::setDeadline() { timer_.SetAt(net::Now() + patience); }

void RelayDial::expire() {
  const Error late{"context deadline exceeded", {&Expired}};
  finish(tl::unexpected(connection_ ? broken("timeout") : late));
}

// The error of a connection that ended too early.
Error RelayDial::broken(const std::string& why) const {
  const RelayTexts& texts = relay_.Texts;
  const bool connected = unsent_ != SocksRequest::Greeting();
  const std::string where = connected ? fmt::format(fmt::runtime(texts.Awaiting), request_->Awaited())
                                      : fmt::format(fmt::runtime(texts.Dialling), relay_.Address.Text());
  return {where + ": " + why, {}};
}

}  // namespace servers
