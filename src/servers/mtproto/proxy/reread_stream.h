// A connection some of whose bytes were read already, as a stream that begins with them again;
// net/io/stream.h has the contract.
#pragma once

#include <memory>

#include "net/io/stream.h"

namespace servers::mtproto {

class RereadStream final : public net::Stream {
 public:
  RereadStream(std::string read, std::unique_ptr<net::Stream> connection)
      : read_(std::move(read)), connection_(std::move(connection)) {}

  void OnChange(std::function<void()> changed) override { connection_->OnChange(std::move(changed)); }
  std::string_view Peek() override { return read_.empty() ? connection_->Peek() : read_; }
  void Consume(std::size_t count) override {
    if (read_.empty()) connection_->Consume(count);
    else read_.erase(0, count);
  }
  bool AtEnd() const override { return read_.empty() && connection_->AtEnd(); }
  std::size_t Write(std::string_view bytes) override { return connection_->Write(bytes); }
  std::size_t Undelivered() const override { return connection_->Undelivered(); }
  void CloseWrite() override { connection_->CloseWrite(); }
  std::optional<Error> Failure() const override { return connection_->Failure(); }

 private:
  std::string read_;
  const std::unique_ptr<net::Stream> connection_;
};

}  // namespace servers::mtproto
