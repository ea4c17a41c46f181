#include "servers/mtproto/proxy/client_stream.h"

#include <gtest/gtest.h>

namespace servers::mtproto {
namespace {

// A connection that takes only so many bytes at once.
class NarrowConnection final : public net::Stream {
 public:
  NarrowConnection(std::string& sent, std::size_t room) : sent_(sent), room_(room) {}

  std::size_t Write(std::string_view bytes) override {
    const std::size_t taken = std::min(bytes.size(), left_);
    left_ -= taken;
    sent_ += bytes.substr(0, taken);
    return taken;
  }
  void OnChange(std::function<void()> changed) override { changed_ = std::move(changed); }
  std::string_view Peek() override { return {}; }
  void Consume(std::size_t) override {}
  bool AtEnd() const override { return false; }
  void CloseWrite() override {}
  std::optional<Error> Failure() const override { return {}; }

  void HaveRoom() {
    left_ = room_;
    changed_();
  }

 private:
  std::string& sent_;
  const std::size_t room_;
  std::size_t left_ = 0;
  std::function<void()> changed_;
};

TEST(ClientStreamTest, WhatTheDataCentreSendsArrivesWholeHoweverLittleTheLineTakesAtOnce) {
  std::string download;
  for (int i = 0; i < 50'000; ++i) download += std::to_string(i);
  for (const std::size_t room : {1'000, 16'384, 16'389, 16'390, 50'000, 1'000'000}) {
    std::string sent;
    auto connection = std::make_unique<NarrowConnection>(sent, room);
    NarrowConnection& line = *connection;
    ClientStream stream(std::move(connection), "");
    std::string_view rest = download;
    stream.OnChange([&] {
      while (const std::size_t taken = stream.Write(rest)) rest.remove_prefix(taken);
    });
    const std::size_t whole = download.size() + RecordHeaderSize * (download.size() / LongestRecord + 1);
    for (std::size_t round = 0; sent.size() < whole && round <= whole / room; ++round) line.HaveRoom();

    std::string received;
    EXPECT_TRUE(RecordReader().Read(sent, received)) << room;
    EXPECT_EQ(received, download) << room;
  }
}

}  // namespace
}  // namespace servers::mtproto
