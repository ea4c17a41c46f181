/*
 * Builds the bytes a TUIC client sends and drives a client connection through login, TCP exchange
 * and packets against a server under test. Start must come before a client can connect: Reach
 * calls it if need be, LogIn builds on Reach, and Send, Exchange and NextPacket work on the
 * connection these return. Waiting is done in Until, whose condition is tried again until it
 * holds.
 */
#include "servers/tuic/tuic_fixture.h"

#include "base/encoding/uuid.h"

namespace servers::tuic {
Address At(std::uint16_t port) { return {.Ip = net::Ip::Parse("127.0.0.1").Take(), .Port = port}; }

std::string BytesOf(const TuicClientSettings& client) { return ParseUuid(client.UUID).value(); }

std::string ConnectTo(const std::optional<Address>& target) {
  std::string command("\5\1", 2);
  // The numbers are the type bytes before an address: 0 for a name, 1 for IPv4, 2 for IPv6. 0xff
  // stands for no address.
  if (target) AppendAddress(command, *target, {.Name = 0, .IPv4 = 1, .IPv6 = 2});
  else command += '\xff';
  return command;
}

std::string LogInWith(std::string_view uuid, std::string_view token) {
  // The length is given because the second byte is zero, at which a plain C string would end.
  return std::string("\5\0", 2).append(uuid).append(token);
}

TuicTest::TuicTest() {
  instance = {.Id = 1, .Tag = "in-443-udp", .Listen = "127.0.0.1", .Clients = {anna, ben}};
  instance.Server.Certificate = serverOptions.Keys.CertificatePem;
  instance.Server.PrivateKey = serverOptions.Keys.KeyPem;
  clientOptions.Terms.IdleTimeout = 60s;
  clientOptions.IdSize = 0;  // like sing-box, and so that it is told why a connection ends
}

// Members are destroyed in reverse order, so `echo` would go before the server, whose thread is
// still running. The reset stops the server first.
TuicTest::~TuicTest() { tuic.reset(); }

void TuicTest::Start() {
  tuic = tuic::Server::Start(core.Relay, instance).Take();
  clientOptions.Server = tuic->Local();
}

std::unique_ptr<net::quic::Client> TuicTest::Reach() {
  if (!tuic) Start();
  auto client = Dial();
  // Also returns when the connection was ended during the handshake, so that a test can examine
  // the reason with EndOf.
  Until([&] { return !client->Protocol().empty() || client->Ended(); });
  return client;
}

std::unique_ptr<net::quic::Client> TuicTest::LogIn(const TuicClientSettings& as) {
  auto client = Reach();
  // Does not wait for the server to handle the login; what the test sends next may overtake it.
  Send(*client, LogInWith(BytesOf(as), TokenOf(*client, as)));
  return client;
}

std::string TuicTest::TokenOf(const Client& client, const TuicClientSettings& as) {
  // The token is keying material exported from the TLS session, with the UUID's bytes as label and
  // the password as context. It differs for each connection, so it must come from the client that
  // logs in.
  return client.ExportKey(BytesOf(as), as.Password, 32).Take();
}

void TuicTest::Send(Client& client, std::string bytes, net::quic::Direction direction) {
  const auto stream = client.OpenStream(direction);
  Until([&] {
    // Write may take only part of the bytes. What it took is erased, and the rest is offered on
    // the next try.
    bytes.erase(0, stream->Write(bytes));
    return bytes.empty();
  });
  stream->CloseWrite();
}

std::string TuicTest::Exchange(Client& client, const Address& target, std::string payload) {
  // The payload follows the command at once, without waiting for the target to be connected.
  net::quic::Talker talker(client.OpenStream(net::quic::Direction::TwoWay), ConnectTo(target) + payload);
  Until([&] { return talker.Done(); });
  return talker.Received;
}

Packet TuicTest::NextPacket(Client& client) {
  std::unique_ptr<net::quic::Stream> stream;
  std::optional<std::string> datagram;
  received.clear();
  Until([&] {
    // A packet comes either on a stream or as a datagram. Once a stream is accepted it is kept,
    // and its growing content is peeked at until it holds one whole command.
    if (!stream) stream = client.AcceptStream();
    if (stream) received = stream->Peek();
    else if ((datagram = client.ReceiveDatagram())) received = *datagram;
    const auto command = ReadCommand(received, 65535).Take();
    return command && command->Size == received.size();
  });
  // Read again from the member, because the packet's data points into `received`. The next call
  // overwrites it.
  return std::get<Packet>(ReadCommand(received, 65535).Take()->Command);
}

std::string TuicTest::EndOf(Client& client) {
  if (!ComesTrue([&] { return client.Ended().has_value(); })) return "still connected";
  return fmt::format("{:#x} {}", client.Ended()->Code, client.Ended()->Reason);
}

std::string TuicTest::Traffic(const TuicClientSettings& of, std::int64_t atLeast) {
  // The reference stays valid while other users are added, as a map does not move its entries.
  const ClientTrafficDelta& sum = traffic_[of.Email];
  Until([&] {
    for (const ClientTrafficDelta& delta : tuic->CollectClientTraffic()) {
      // What is collected is kept for every user, since a wait for anna's traffic may also bring
      // ben's, which a later call needs.
      traffic_[delta.Email].Up += delta.Up;
      traffic_[delta.Email].Down += delta.Down;
    }
    return sum.Up + sum.Down >= atLeast;
  });
  return fmt::format("{}/{}", sum.Up, sum.Down);
}

}  // namespace servers::tuic
