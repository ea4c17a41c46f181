#include "servers/mtproto/proxy/client_stream.h"

#include <array>

namespace servers::mtproto {

ClientStream::ClientStream(std::unique_ptr<net::Stream> connection, std::string answer)
    : connection_(std::move(connection)), unsent_(std::move(answer)) {
  connection_->OnChange([this] {
    flush();
    changed_.Run();
  });
  flush();
}

void ClientStream::Reencrypt(Cipher fromClient, Cipher toCentre) {
  ciphers_.emplace(std::move(fromClient), std::move(toCentre));
  received_.erase(0, std::exchange(consumed_, 0));
  reencryptReceived();
}

void ClientStream::reencryptReceived() {
  if (!ciphers_) return;
  ciphers_->FromClient.Apply(received_);
  ciphers_->ToCentre.Apply(received_);
}

std::string_view ClientStream::Peek() {
  while (received_.empty() && !failure_) {
    const std::string_view records = connection_->Peek();
    if (records.empty()) return {};
    if (auto read = reader_.Read(records, received_); !read) failure_ = std::move(read).error();
    connection_->Consume(records.size());
    reencryptReceived();
  }
  return std::string_view(received_).substr(consumed_);
}

void ClientStream::Consume(std::size_t count) {
  consumed_ += count;
  if (consumed_ < received_.size()) return;
  received_ = {};
  consumed_ = 0;
}

// Returns how many bytes have left, with those of the headers. The last record may be incomplete.
std::size_t ClientStream::sendRecords(std::string_view bytes) {
  constexpr std::size_t most = net::Stream::MostPieces;
  std::array<std::string, most / 2> headers;
  std::array<std::string_view, most> pieces;
  std::size_t count = 0;
  for (; !bytes.empty() && count < most; count += 2) {
    const std::string_view part = bytes.substr(0, LongestRecord);
    pieces[count] = headers[count / 2] = RecordHeader(RecordType::Data, Tls12, part.size());
    pieces[count + 1] = part;
    bytes.remove_prefix(part.size());
  }
  return connection_->WriteInTurn(std::span(pieces).first(count));
}

std::size_t ClientStream::Write(std::string_view bytes) {
  flush();
  if (!unsent_.empty() || closesWrite_) return 0;
  const std::size_t sent = sendRecords(bytes);
  if (sent == 0) return 0;

  // A record that has begun must follow whole. The others can wait where they are.
  constexpr std::size_t longest = RecordHeaderSize + LongestRecord;
  const std::size_t whole = (sent - 1) / longest;
  const std::string_view last = bytes.substr(whole * LongestRecord, LongestRecord);
  if (sent < whole * longest + RecordHeaderSize + last.size()) {
    AppendRecords(unsent_, last);
    unsent_.erase(0, sent - whole * longest);
  }
  return whole * LongestRecord + last.size();
}

void ClientStream::flush() {
  if (unsent_.empty()) return;
  unsent_.erase(0, connection_->Write(unsent_));
  if (unsent_.empty() && closesWrite_) connection_->CloseWrite();
}

void ClientStream::CloseWrite() {
  closesWrite_ = true;
  if (unsent_.empty()) connection_->CloseWrite();
}

}  // namespace servers::mtproto
