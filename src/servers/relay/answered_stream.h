// A stream that drops the first bytes that arrive on it: the answer of a server that says the same to all.
#pragma once

#include <algorithm>
#include <memory>

#include "net/io/stream.h"

namespace servers {

class AnsweredStream final : public net::Stream {
 public:
  AnsweredStream(std::unique_ptr<net::Stream> stream, std::size_t answerSize)
      : stream_(std::move(stream)), unanswered_(answerSize) {}

  void OnChange(std::function<void()> changed) override { stream_->OnChange(std::move(changed)); }

  std::string_view Peek() override {
    if (unanswered_ > 0) {
      const std::size_t arrived = std::min(unanswered_, stream_->Peek().size());
      stream_->Consume(arrived);
      unanswered_ -= arrived;
    }
    return stream_->Peek();
  }

  void Consume(std::size_t count) override { stream_->Consume(count); }
  bool AtEnd() const override { return stream_->AtEnd(); }
  std::size_t Write(std::string_view bytes) override { return stream_->Write(bytes); }
  std::size_t WriteInTurn(std::span<const std::string_view> pieces) override {
    return stream_->WriteInTurn(pieces);
  }
  std::size_t Undelivered() const override { return stream_->Undelivered(); }
  void CloseWrite() override { stream_->CloseWrite(); }
  std::optional<Error> Failure() const override { return stream_->Failure(); }

 private:
  const std::unique_ptr<net::Stream> stream_;
  std::size_t unanswered_;
};

}  // namespace servers
