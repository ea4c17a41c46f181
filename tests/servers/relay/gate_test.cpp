#include "servers/relay/gate.h"

#include <future>

#include <gtest/gtest.h>

#include "base/threads/context.h"

namespace servers {
namespace {

using namespace std::chrono_literals;

net::Moment in(std::chrono::milliseconds time) { return std::chrono::steady_clock::now() + time; }

class RelayGateTest : public testing::Test {
 protected:
  struct Dial {
    std::shared_ptr<std::promise<std::string>> Told = std::make_shared<std::promise<std::string>>();
    std::future<std::string> Admitted = Told->get_future();  // with the account's name
    std::unique_ptr<RelayGate::Place> Place;

    bool IsAdmitted() const { return Admitted.wait_for(0s) == std::future_status::ready; }
  };

  Dial enter(std::int64_t inboundId, const std::string& email) {
    Dial dial;
    const auto admitted = [told = dial.Told](const std::string& account) { told->set_value(account); };
    loop->Call([&] { dial.Place = gate.Enter(*loop, inboundId, email, admitted); });
    settle();
    return dial;
  }

  void leave(Dial& dial) {
    loop->Call([&] { dial.Place.reset(); });
  }

  // Lets the loop run what the gate has posted.
  void settle() {
    loop->Call([] {});
  }

  RelayUpdate beginUpdate() { return gate.BeginUpdate(in(30s)).Take(); }

  RelayGate gate;
  const std::unique_ptr<net::Loop> loop = net::Loop::Start("gate").Take();
};

TEST_F(RelayGateTest, OnlyDialsOfItsInboundAndAccountsArePassed) {
  Dial anna = enter(7, "anna");
  Dial ben = enter(7, "ben");
  Dial other = enter(8, "anna");
  EXPECT_FALSE(anna.IsAdmitted());
  EXPECT_FALSE(gate.ReadyFor(7));

  beginUpdate().Finish(7, {"anna"});
  anna.Admitted.wait();
  settle();
  EXPECT_TRUE(gate.ReadyFor(7));
  EXPECT_FALSE(ben.IsAdmitted());
  EXPECT_FALSE(other.IsAdmitted());
  leave(anna);

  beginUpdate().FinishUnready(7);
  EXPECT_FALSE(enter(7, "anna").IsAdmitted());
  beginUpdate().Finish(7, {"anna", "ben"});
  ben.Admitted.wait();
  EXPECT_FALSE(other.IsAdmitted());
  for (Dial* dial : {&ben, &other}) leave(*dial);
}

TEST_F(RelayGateTest, AClientMayBeCalledOtherwiseThanHisAccount) {
  beginUpdate().Finish(7, {"anna"});
  Dial renamed = enter(7, "hanna");
  EXPECT_FALSE(renamed.IsAdmitted());
  gate.SetAccountOf([](const std::string& email) { return email == "hanna" ? "anna" : email + "~2"; });
  EXPECT_EQ(renamed.Admitted.get(), "anna");
  EXPECT_FALSE(enter(7, "anna").IsAdmitted()) << "it isn't hers";
  leave(renamed);
}

TEST_F(RelayGateTest, AnUpdateWaitsForLoginsAndHoldsBackNewOnes) {
  beginUpdate().Finish(7, {"anna"});
  Dial first = enter(7, "anna");
  EXPECT_TRUE(first.IsAdmitted());
  EXPECT_TRUE(gate.BeginUpdate(in(1ms)).error().Is(Expired));
  Dial second = enter(7, "anna");
  EXPECT_TRUE(second.IsAdmitted()) << "an update that expired left the gate paused";
  leave(second);

  auto update = std::async(std::launch::async, [&] { return beginUpdate(); });
  while (enter(7, "anna").IsAdmitted()) continue;  // until the update has paused the gate
  EXPECT_NE(update.wait_for(0s), std::future_status::ready);
  leave(first);
  std::optional<RelayUpdate> begun = update.get();

  Dial third = enter(7, "anna");
  EXPECT_FALSE(third.IsAdmitted());
  EXPECT_TRUE(gate.BeginUpdate(in(1ms)).error().Is(Expired)) << "two updates at once";
  begun.reset();  // as it was before
  third.Admitted.wait();
  leave(third);
}

TEST_F(RelayGateTest, AnInvalidRelayHoldsDialsBackUntilTheNextUpdate) {
  beginUpdate().Finish(7, {"anna"});
  gate.Invalidate(7);
  EXPECT_FALSE(gate.ReadyFor(7));
  Dial anna = enter(7, "anna");
  EXPECT_FALSE(anna.IsAdmitted());
  beginUpdate().Finish(7, {"anna"});
  anna.Admitted.wait();
  leave(anna);
}

TEST_F(RelayGateTest, AClientWithoutAnAccountShutsOutNobodyElse) {
  beginUpdate().Finish(7, {"ben"});
  std::vector<Dial> dials;
  for (int i = 0; i < 64; ++i) dials.push_back(enter(7, "anna"));
  EXPECT_TRUE(dials.back().Place);
  EXPECT_FALSE(enter(7, "anna").Place);
  for (const char* email : {"ben", "carl"}) {
    Dial other = enter(7, email);
    EXPECT_TRUE(other.Place) << email;
    leave(other);
  }
  leave(dials.front());
  dials.push_back(enter(7, "anna"));
  EXPECT_TRUE(dials.back().Place);

  beginUpdate().Finish(7, {"anna"});
  dials.push_back(enter(7, "anna"));
  EXPECT_TRUE(dials.back().IsAdmitted()) << "those that were admitted still count as waiting";
  for (Dial& dial : dials) leave(dial);
}

TEST(RelayGates, EveryRelayPortHasOneGate) {
  RelayGates gates;
  EXPECT_EQ(gates.At(64000), nullptr);
  EXPECT_EQ(gates.At(65001), nullptr);
  EXPECT_NE(gates.At(65101), nullptr);
  EXPECT_NE(gates.At(64001), nullptr);
  EXPECT_EQ(gates.At(65000), gates.At(65000));
  EXPECT_NE(gates.At(65000), gates.At(64001));
}

}  // namespace
}  // namespace servers
