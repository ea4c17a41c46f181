#include "net/quic/connection.h"

#include "net/quic/transport.h"

namespace net::quic {
namespace {

// A stream shares the whole transport, as the table is a member of it.
std::unique_ptr<Stream> handleOf(const std::shared_ptr<Transport>& transport, StreamState* state) {
  if (!state) return nullptr;
  return std::make_unique<Stream>(std::shared_ptr<StreamTable>(transport, &transport->Streams()), *state);
}

}  // namespace

Connection::Connection(std::shared_ptr<Transport> transport) : transport_(std::move(transport)) {}

Connection::~Connection() {
  transport_->OnChange(nullptr);
  Close(0, "");
}

void Connection::OnChange(std::function<void()> changed) { transport_->OnChange(std::move(changed)); }

void Connection::Trust(Memory memory) { transport_->Trust(memory); }

std::unique_ptr<Stream> Connection::AcceptStream() {
  return handleOf(transport_, transport_->Streams().Accept());
}

std::unique_ptr<Stream> Connection::OpenStream(Direction direction) {
  return handleOf(transport_, transport_->OpenStream(direction));
}

std::optional<std::string> Connection::ReceiveDatagram() { return transport_->ReceiveDatagram(); }

Result<void> Connection::SendDatagram(std::string_view datagram) {
  if (Ended()) return Fail("the connection has ended");
  const std::size_t largest = LargestDatagram();
  if (largest == 0 || datagram.size() > largest)
    return FailAs(DatagramTooLarge, "a datagram of {} bytes exceeds {}", datagram.size(), largest);
  if (!transport_->QueueDatagram(datagram))
    return FailAs(DatagramQueueFull, "too many datagrams are waiting");
  return {};
}

std::size_t Connection::LargestDatagram() const { return transport_->LargestDatagram(); }

Result<std::string> Connection::ExportKey(std::string_view label, std::string_view context,
                                          std::size_t size) const {
  if (Ended() || Protocol().empty()) return Fail("the connection is not established");
  return transport_->Tls().ExportKey(label, context, size);
}

const std::string& Connection::Protocol() const { return transport_->Protocol(); }

Endpoint Connection::Remote() const { return transport_->Remote(); }

void Connection::Close(std::uint64_t code, std::string_view reason) { transport_->Close(code, reason); }

void Connection::Drop(std::uint64_t code, std::string_view reason) { transport_->Drop(code, reason); }

const std::optional<Ending>& Connection::Ended() const { return transport_->Ended(); }

}  // namespace net::quic
