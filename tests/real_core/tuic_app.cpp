/*
 * Turns SOCKS connections into TUIC streams over one QUIC connection. The constructor connects,
 * logs in and only then opens the listener. Each accepted socket becomes a visit, whose greeting
 * and CONNECT request are answered in turn before a two-way copy takes over. The client, the
 * listener and the visits are touched inside the loop, so the constructor and destructor go
 * through Call.
 */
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
    // Acts once, when a protocol is agreed or the connection has ended. It refers to the
    // constructor's promise and arguments, so it is replaced once the wait is over.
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
  // The visits go before the client, whose streams they hold.
  loop_->Call([this] {
    listener_.reset();
    visits_.clear();
    client_.reset();
  });
}

void TuicApp::logIn(const std::string& uuid, const std::string& password) {
  const std::string bytes = ParseUuid(uuid).value();
  const auto stream = client_->OpenStream(net::quic::Direction::OneWay);
  // The password itself isn't sent: it goes into a 32-byte key exported from this TLS session.
  stream->Write("\5\0"s + bytes + client_->ExportKey(bytes, password, 32).Take());
  stream->CloseWrite();
}

void TuicApp::serve(std::unique_ptr<net::TcpSocket> download) {
  const auto visit = visits_.emplace(visits_.end());
  visit->Download = std::move(download);
  visit->Download->OnChange([this, visit] { answer(visit); });
}

// Nothing is consumed until a message is whole, so a partial one is parsed again on the next
// change. The greeting 5 1 0 is consumed as three bytes.
void TuicApp::answer(std::list<Visit>::iterator visit) {
  const std::string bytes(visit->Download->Peek());
  const bool isGreeting = visit->Requests == 0;
  servers::FieldReader reader(bytes);
  reader.Bytes(isGreeting ? 1 : 3);
  if (isGreeting) reader.Bytes(reader.Byte());
  const auto target = isGreeting ? std::nullopt : reader.ReadAddress({.Name = 3, .IPv4 = 1, .IPv6 = 4});
  if (reader.IsCutShort()) return;
  visit->Download->Consume(bytes.size() - reader.Rest().size());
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
  std::string command = "\5\1"s;
  servers::AppendAddress(command, target.value(), {.Name = 0, .IPv4 = 1, .IPv6 = 2});
  stream->Write(command);
  const auto ignore = [](std::size_t) {};
  // The copy now owns both streams. The visit stays in the list until the copy's end erases it,
  // and list iterators survive the removal of other visits.
  visit->Copy = std::make_unique<servers::TwoWayCopy>(
      *loop_, std::move(visit->Download), std::move(stream),
      servers::TwoWayCopy::Hooks{ignore, ignore, [this, visit] { visits_.erase(visit); }});
}

}  // namespace test
