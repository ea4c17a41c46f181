#include "servers/mtproto/proxy/client_stream.h"

namespace servers::mtproto {

ClientStream::ClientStream(std::unique_ptr<net::Stream> connection, std::string answer)
    : connection_(std::move(connection)), unsent_(std::move(answer)) {
  connection_->OnChange([this] {
    flush();
    changed_.Run();
  });
  flush();
}

void ClientStream::Recode(Cipher fromClient, Cipher toCentre) {
  ciphers_.emplace(std::move(fromClient), std::move(toCentre));
  received_.erase(0, std::exchange(consumed_, 0));
  recode();
}

void ClientStream::recode() {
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
    recode();
  }
  return std::string_view(received_).substr(consumed_);
}

void ClientStream::Consume(std::size_t count) {
  consumed_ += count;
  if (consumed_ < received_.size()) return;
  received_ = {};
  consumed_ = 0;
}

std::size_t ClientStream::Write(std::string_view bytes) {
  flush();
  if (bytes.empty() || !unsent_.empty() || closesWrite_) return 0;
  thread_local std::string records;  // of all streams, as most leave at once
  records.clear();
  AppendRecords(records, bytes);
  const std::size_t sent = connection_->Write(records);
  if (sent == records.size()) return bytes.size();
  // What has begun must follow whole, and the rest can wait where it is.
  constexpr std::size_t longest = RecordHeaderSize + LongestRecord;
  const std::size_t begun = (sent + longest - 1) / longest;
  unsent_ = records.substr(sent, begun * longest - sent);
  return std::min(begun * LongestRecord, bytes.size());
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
