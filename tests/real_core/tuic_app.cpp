#include "real_core/tuic_app.h"

#include <future>

#include <gtest/gtest.h>

#include "base/encoding/uuid.h"
#include "servers/relay/address.h"

namespace test {
namespace {

using namespace std::string_literals;

const net::Ip loopback = net::Ip::Parse("127.0.0.1").Take();

}  // namespace

TuicApp::TuicApp(std::int64_t serverPort, const std::string& uuid, const std::string& password)
    : loop_(net::Loop::Start("tuic-app").Take()) {
  std::promise<void> connected;
  loop_->Call([&] {
    const net::quic::ClientOptions options{
        .Server = {loopback, static_cast<std::uint16_t>(serverPort)},
        .Terms = {.Protocols = {"h3"}, .KeepAlive = std::chrono::seconds(5)}};
    client_ = net::quic::Client::Connect(*loop_, options).Take();
    client_->OnChange([&, isWaiting = true]() mutable {
      if (!isWaiting || (client_->Protocol().empty() && !client_->Ended())) return;
      isWaiting = false;
      if (!client_->Ended()) logIn(uuid, password);
      connected.set_value();
    });
  });
  EXPECT_EQ(connected.get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
  loop_->Call([&] {
    client_->OnChange([] {});
    const auto accepted = [this](std::unique_ptr<net::TcpSocket> download, const net::Endpoint&) {
      serve(std::move(download));
    };
    listener_ = net::TcpListener::Open(*loop_, {loopback}, accepted).Take();
    port_ = listener_->Local().Port;
  });
}

TuicApp::~TuicApp() {
  loop_->Call([this] {
    listener_.reset();
    visits_.clear();
    client_.reset();
  });
}

void TuicApp::logIn(const std::string& uuid, const std::string& password) {
  const std::string bytes = ParseUuid(uuid).value();
  const auto stream = client_->OpenStream(net::quic::Direction::OneWay);
  stream->Write("\5\0"s + bytes + client_->ExportKey(bytes, password, 32).Take());
  stream->CloseWrite();
}

void TuicApp::serve(std::unique_ptr<net::TcpSocket> download) {
  const auto visit = visits_.emplace(visits_.end());
  visit->Download = std::move(download);
  visit->Download->OnChange([this, visit] { answer(visit); });
}

// The greeting and the request of SlowDownload have 3 and 10 bytes, and arrive one by one.
void TuicApp::answer(std::list<Visit>::iterator visit) {
  const std::string bytes(visit->Download->Peek());
  const bool isGreeting = visit->Requests == 0;
  if (bytes.size() < (isGreeting ? 3 : 10)) return;
  visit->Download->Consume(isGreeting ? 3 : 10);
  ++visit->Requests;
  if (isGreeting) {
    visit->Download->Write("\5\0"s);
    return;
  }
  visit->Download->Write("\5\0\0\1\0\0\0\0\0\0"s);
  auto stream = client_->OpenStream(net::quic::Direction::TwoWay);
  if (!stream) {
    visits_.erase(visit);
    return;
  }
  stream->Write("\5\1\1"s + bytes.substr(4, 6));  // to the same IPv4 address and port
  const auto ignore = [](std::size_t) {};
  visit->Copy = std::make_unique<servers::TwoWayCopy>(
      *loop_, std::move(visit->Download), std::move(stream),
      servers::TwoWayCopy::Hooks{ignore, ignore, [this, visit] { visits_.erase(visit); }});
}

}  // namespace test
