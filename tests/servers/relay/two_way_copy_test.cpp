/*
 * Runs the two-way copy between scripted streams to see when the end of an upload is passed on.
 * Each ScriptedStream reads and writes an End that the test holds, so the test can fill, block and
 * inspect both sides of a copy. Once the copies exist, they and their Ends are touched only on the
 * loop, through Call.
 */
#include "servers/relay/two_way_copy.h"

#include <list>

#include <gtest/gtest.h>

#include "support/until.h"

namespace servers {
namespace {

using namespace std::chrono_literals;

// One end of a connection, as its owner sees it.
struct End {
  std::string Unread;
  bool HasEnded = false;  // after what is unread
  std::size_t Room = 0;
  std::string Taken;
  bool IsWriteClosed = false;
  std::function<void()> Changed;
};

class ScriptedStream final : public net::Stream {
 public:
  explicit ScriptedStream(End& end) : end_(end) {}

  void OnChange(std::function<void()> changed) override { end_.Changed = std::move(changed); }
  std::string_view Peek() override { return end_.Unread; }
  void Consume(std::size_t count) override { end_.Unread.erase(0, count); }
  bool AtEnd() const override { return end_.HasEnded && end_.Unread.empty(); }
  // Takes no more than Room, so a Room of 0 acts as a peer that has stopped reading.
  std::size_t Write(std::string_view bytes) override {
    const std::string_view taken = bytes.substr(0, end_.Room);
    end_.Taken += taken;
    end_.Room -= taken.size();
    return taken.size();
  }
  void CloseWrite() override { end_.IsWriteClosed = true; }
  std::optional<Error> Failure() const override { return std::nullopt; }

 private:
  End& end_;
};

// The core would end the download, too. Both clients have ended their upload; the second one isn't stuck and
// shows when the pause is over.
TEST(TwoWayCopyTest, TheCoreLearnsOfAnUploadsEndOnlyOnceTheClientHasTakenWhatTheTargetSent) {
  const auto loop = net::Loop::Start("copy").Take();
  // With Room at 0 the client cannot take "the rest", which is what must hold back the end.
  End stuck{.HasEnded = true}, server{.Unread = "the rest"};
  End waiting{.HasEnded = true}, quietServer;
  std::list<TwoWayCopy> copies;
  const auto copy = [&](End& client, End& relay) {
    const auto ignore = [](std::size_t) {};
    copies.emplace_back(*loop, std::make_unique<ScriptedStream>(client),
                        std::make_unique<ScriptedStream>(relay), TwoWayCopy::Hooks{ignore, ignore, [] {}},
                        50ms);
  };
  loop->Call([&] {
    copy(stuck, server);
    copy(waiting, quietServer);
  });
  const auto learnsOfTheEnd = [&](const End& relay) {
    return test::Until([&] {
      bool isClosed = false;
      loop->Call([&] { isClosed = relay.IsWriteClosed; });
      return isClosed;
    });
  };
  EXPECT_TRUE(learnsOfTheEnd(quietServer));
  loop->Call([&] {
    EXPECT_FALSE(server.IsWriteClosed);
    // More room alone tells nobody; Changed makes the copy try again, and it must write before the
    // call returns, as Taken is checked right after.
    stuck.Room = 100;
    stuck.Changed();
    EXPECT_EQ(stuck.Taken, "the rest");
  });
  EXPECT_TRUE(learnsOfTheEnd(server));
  loop->Call([&] { copies.clear(); });
}

}  // namespace
}  // namespace servers
