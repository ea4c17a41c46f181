#include "net/quic/quic_fixture.h"
#include "net/quic/replay_memory.h"

namespace net::quic {
namespace {

class QuicEarlyDataTest : public QuicTest {
 protected:
  void GetTicket() {
    Connect();
    Until([&] { return (clientOptions.Ticket = client->Ticket()).has_value(); });
  }
};

TEST_F(QuicEarlyDataTest, WaitsForTheHandshakeAndIsThenDelivered) {
  serverOptions.EarlyData = true;
  GetTicket();
  client = Dial();
  Talker early(client->OpenStream(Direction::TwoWay), "early");
  EXPECT_TRUE(client->SendDatagram("first query"));
  Until([&] { return !accepted.empty(); });
  EXPECT_TRUE(client->EarlyDataAccepted());
  EXPECT_EQ(accepted[0]->ExportKey("label", "context", 32).value(),
            client->ExportKey("label", "context", 32).value());

  Echo(*accepted[0]);
  Until([&] { return early.Done(); });
  EXPECT_EQ(early.Received, "early");
  EXPECT_EQ(NextDatagram(*client), "first query");
}

TEST_F(QuicEarlyDataTest, WhenRefusedTheConnectionWorksWithoutIt) {
  for (const bool restarted : {false, true}) {
    serverOptions.EarlyData = restarted;
    clientOptions.Ticket.reset();
    Listen();
    GetTicket();
    if (restarted) Listen();
    client = Dial();
    Talker early(client->OpenStream(Direction::TwoWay), "early");
    Until([&] { return !accepted.empty(); });
    EXPECT_EQ(early.Stream->Failure().value().Text, "the server has refused early data");
    EXPECT_FALSE(accepted[0]->AcceptStream());
    Echo(*accepted[0]);
    EXPECT_EQ(Ask(*client, "late"), "late");
    accepted.clear();
  }
}

TEST_F(QuicEarlyDataTest, IsRefusedWithAClientHelloThatWasSeenBefore) {
  serverOptions.EarlyData = true;
  serverOptions.Strangers = {.Total = 1, .Grace = 0s};
  GetTicket();

  // The server sees the hello, but its answer is lost. Another client takes the place of that attempt, so the
  // repeated hello begins a new one.
  Interpose();
  bool answered = false;
  forwarder->Down = [&](std::string packet) {
    if (!answered && packet.size() < 1200) return Forwarder::Pass(packet);  // the Retry
    answered = true;
    forwarder->Up = Forwarder::Drop;
    return Forwarder::Drop(packet);
  };
  const auto repeating = Dial();
  Talker early(repeating->OpenStream(Direction::TwoWay), "early");
  Until([&] { return answered; });
  clientOptions.Server = server->Local();
  Connect();

  forwarder->Up = forwarder->Down = Forwarder::Pass;
  Until([&] { return !accepted.empty(); });
  EXPECT_FALSE(repeating->EarlyDataAccepted());
  EXPECT_FALSE(accepted[0]->AcceptStream());
}

TEST(ReplayMemoryTest, RefusesWhatItKnowsAndWhatItHasNoRoomFor) {
  ReplayMemory memory(2);
  EXPECT_TRUE(memory.Admit("a", 10, 0));
  EXPECT_FALSE(memory.Admit("a", 20, 10));
  EXPECT_TRUE(memory.Admit("b", 20, 10));
  EXPECT_FALSE(memory.Admit("c", 20, 10));
  EXPECT_TRUE(memory.Admit("c", 21, 11));
  EXPECT_FALSE(memory.Admit("b", 21, 11));
}

}  // namespace
}  // namespace net::quic
