/*
 * Checks how store::Devices lets devices in under a subscription id and holds them to a limit.
 * Admit gives its verdict at once and keeps what it saw in memory until StoreSightings writes it
 * to client_hwids, while SetDeviceLimits changes the limits in a write of its own. Clients a and b
 * share the id "s", so a limit on one of them governs both; c has no id until a test gives it one.
 * The tests move the clock Now by hand, in milliseconds.
 */
#include "store/clients/devices.h"

#include <latch>

#include "store/clients_fixture.h"

namespace {

class DevicesTest : public test::ClientsTest {
 protected:
  void SetUp() override {
    ClientsTest::SetUp();
    // A skip in the base class only ends its own SetUp, so without this return the lines below
    // would still run.
    if (IsSkipped()) return;
    AddInbound(
        1, "vless",
        R"([{"email": "a", "subId": "s", "enable": true}, {"email": "b", "subId": "s", "enable": true}, {"email": "c", "enable": true}])");
    Devices.emplace(Database(), TestClock());
  }

  void Limit(const char* email, std::int64_t limit) {
    EXPECT_EQ(Write([&](store::Write& write) {
                return store::SetDeviceLimits(write, {{email, limit}});
              }),
              "");
  }

  // "allowed", or why not, with the number of devices and "full".
  std::string Enter(const std::string& device, const std::string& subId = "s") {
    // Each sighting gets a time of its own, which decides who counts as the latest.
    ++Now;
    const auto verdict = Devices->Admit(subId, {.Hwid = device, .UserAgent = " agent "});
    if (!verdict) return verdict.error().Text;
    Devices->StoreSightings();
    // Outcome is the index, so the order here must follow the enum's values.
    constexpr const char* outcomes[] = {"allowed", "no device", "refused"};
    std::string text = outcomes[verdict->Outcome];
    // Without a limit there is no count, so "allowed" alone also says that the limit is 0.
    if (verdict->Slots.Limit) text += fmt::format(" {}/{}", verdict->Slots.Taken, verdict->Slots.Limit);
    return verdict->Slots.AreFull() ? text + " full" : text;
  }

  // Unlike Enter, this neither moves the clock nor stores sightings, so a device that is let in
  // holds its place in memory only.
  bool Enters(const std::string& device) {
    return Devices->Admit("s", {.Hwid = device}).value().Outcome == store::DeviceVerdict::Allowed;
  }

  // Why apps that still ask are without servers.
  std::string Refused(const std::string& subId = "s") {
    // An id with nothing to tell may be absent from the map, which then reads as no flag set.
    const auto apps = Devices->RefusalsOf({subId, "other"}).value();
    const DeviceRefusals refused = apps.contains(subId) ? apps.at(subId) : DeviceRefusals();
    // Empty parts keep their commas: nothing to tell is ",,", and a refused surplus device alone
    // is "surplus,,".
    return Join({refused.HasSurplus ? "surplus" : "", refused.HasUnnamed ? "unnamed" : "",
                 refused.MayReturn ? "may return" : ""},
                ",");
  }

  std::optional<store::Devices> Devices;
};

TEST_P(DevicesTest, EnterUntilTheLimitIsReached) {
  Limit("a", 2);
  EXPECT_EQ(Enter("phone1"), "allowed 1/2");
  EXPECT_EQ(Enter("phone2"), "allowed 2/2 full");
  EXPECT_EQ(Enter("phone3"), "refused 2/2 full");
  // Outer blanks are cut from the device id, so this is phone1 again and takes no third place.
  EXPECT_EQ(Enter(" phone1 "), "allowed 2/2 full");
  // An id this short names no device. It is turned away while a limit is set, and Taken is told as
  // 0 although two places are in use.
  EXPECT_EQ(Enter("12345"), "no device 0/2");
  EXPECT_EQ(Enter("phone3", " "), "allowed");
  EXPECT_EQ(Enter("phone3", "unknown"), "allowed");
  // The two fetches of phone3 under ids that belong to no client left no row.
  EXPECT_EQ(Column("SELECT COUNT(*) FROM client_hwids"), "2");
}

TEST_P(DevicesTest, ARefusalIsTrueUntilTheDeviceGetsItsPlace) {
  const auto forget = [&](std::size_t index) {
    ASSERT_TRUE(Devices->Delete("a", Devices->List("a")->at(index).Id));
  };
  Limit("a", 1);
  ASSERT_TRUE(Enters("old phone"));
  EXPECT_EQ(Refused(), ",,");
  ASSERT_FALSE(Enters("new phone"));
  EXPECT_EQ(Refused(), "surplus,,");
  Devices->StoreSightings();
  Enter("tablet");
  EXPECT_EQ(Refused(), "surplus,,");
  // Deleting the old phone frees the only place, so both refused devices turn from surplus into
  // ones that may return.
  forget(0);
  EXPECT_EQ(Refused(), ",,may return");
  Enter("new phone");
  EXPECT_EQ(Refused(), "surplus,,") << "of the tablet";
  Limit("a", 2);
  EXPECT_EQ(Refused(), ",,may return");
  Enter("tablet");
  EXPECT_EQ(Refused(), ",,");

  Enter("laptop");
  EXPECT_EQ(Refused(), "surplus,,");
  Limit("a", 0);
  EXPECT_EQ(Refused(), ",,may return");
  Enter("old phone");
  EXPECT_EQ(Refused(), ",,may return") << "the laptop has yet to ask again";
  Enter("laptop");
  EXPECT_EQ(Refused(), ",,");
  // The lower limit drops stored devices, but none of them has asked and been refused yet, so
  // there is nothing to tell.
  Limit("a", 2);
  EXPECT_EQ(Refused(), ",,");

  Enter("friend's phone");
  // A refusal is told for a day: it still stands after 23 hours and is gone once 24 have passed.
  Now += 23 * 3'600'000;
  EXPECT_EQ(Refused(), "surplus,,");
  Now += 3'600'000;  // apps ask more often
  EXPECT_EQ(Refused(), ",,");
}

// TakeRefusalNews clears what it reports, so a second call without a change in between gives
// false. A repeated refusal is no change; a refused device that may return, or that has returned,
// is one.
TEST_P(DevicesTest, AppsThatAskAgainAndAgainAreNoNews) {
  Limit("a", 1);
  Enter("old phone");
  EXPECT_FALSE(Devices->TakeRefusalNews());
  for (const char* app : {"new phone", "none"}) {  // too short for a device
    Enter(app);
    EXPECT_TRUE(Devices->TakeRefusalNews()) << app;
    Enter(app);
    EXPECT_FALSE(Devices->TakeRefusalNews()) << app;
  }
  ASSERT_TRUE(Devices->DeleteAll("a"));
  EXPECT_TRUE(Devices->TakeRefusalNews()) << "the new phone may return";
  Enter("new phone");
  EXPECT_TRUE(Devices->TakeRefusalNews()) << "it has";
  Enter("new phone");
  EXPECT_FALSE(Devices->TakeRefusalNews());
}

TEST_P(DevicesTest, AnAppThatNamesNoDeviceIsToldOfUntilHeUsesAnother) {
  Enter("");
  EXPECT_EQ(Refused(), ",,");
  Limit("a", 3);
  Enter("phone1");
  for (const char* messenger : {"TelegramBot (like TwitterBot)", "WhatsApp/2.23.20.0 A"})
    ASSERT_TRUE(Devices->Admit("s", {.UserAgent = messenger}));
  EXPECT_EQ(Refused(), ",,");
  Enter("");
  // A device known before proves nothing about the app that named none. Only a new one, phone2
  // below, clears the flag.
  Enter("phone1");  // which he had before
  EXPECT_EQ(Refused(), ",unnamed,");
  Enter("phone2");
  EXPECT_EQ(Refused(), ",,");

  Enter("");
  Limit("a", 0);
  EXPECT_EQ(Refused(), ",,may return");
  Enter("");
  EXPECT_EQ(Refused(), ",,");
}

TEST_P(DevicesTest, MadeUpOnesDontHideWhoElseWasRefused) {
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = 't' WHERE email = 'c'"));
  Limit("a", 1);
  Limit("c", 1);
  Enter("phone1");
  Enter("phone1", "t");
  Enter("phone2", "t");
  // The flood under "s" must not push out the single refusal under "t", which is why both ids are
  // read afterwards.
  for (int i = 0; i < 10'001; ++i) ASSERT_FALSE(Enters(fmt::format("made-up {}", i)));
  EXPECT_EQ(Refused("s") + Refused("t"), "surplus,,surplus,,");
}

// New clients can't have such an id, but stored ones may.
TEST_P(DevicesTest, AnIdWithOuterBlanksKeepsItsLimit) {
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = ' s ' WHERE email = 'c'"));
  // Only c has a limit. If " s " were trimmed to "s", the fetches would fall to a and b, who have
  // none, and phone2 would get in.
  Limit("c", 1);
  EXPECT_EQ(Enter("phone1", " s "), "allowed 1/1 full");
  EXPECT_EQ(Enter("phone2", " s "), "refused 1/1 full");
  EXPECT_TRUE(Devices->SlotsOf(" s ").value()->AreFull());
  EXPECT_EQ(Devices->List("c")->size(), 1U);
  EXPECT_TRUE(Devices->DeleteAll("c"));
  EXPECT_EQ(Enter("phone2", " s "), "allowed 1/1 full");
}

TEST_P(DevicesTest, AreCountedWithoutALimitToo) {
  EXPECT_EQ(Enter("phone1"), "allowed");
  EXPECT_EQ(Enter("phone1"), "allowed");
  EXPECT_EQ(Enter("phone2"), "allowed");
  // Too short to name a device: without a limit it is let in, but it is not counted, so Taken
  // stays 2.
  EXPECT_EQ(Enter("short"), "allowed");
  EXPECT_EQ(Devices->SlotsOf("s").value()->Limit, 0);
  EXPECT_EQ(Devices->SlotsOf("s").value()->Taken, 2);
  Limit("a", 5);
  EXPECT_EQ(Devices->SlotsOf("s").value()->Taken, 2);
  EXPECT_TRUE(Devices->SlotsOf("s").value()->AreInUse);
  // With all clients disabled the limit is still told, and only AreInUse changes.
  ASSERT_TRUE(Database().Execute("UPDATE clients SET enable = FALSE"));
  EXPECT_EQ(Devices->SlotsOf("s").value()->Limit, 5);
  EXPECT_FALSE(Devices->SlotsOf("s").value()->AreInUse);
  EXPECT_FALSE(Devices->SlotsOf("unknown").value());
  EXPECT_FALSE(Devices->SlotsOf("").value());
}

TEST_P(DevicesTest, MadeUpOnesNeitherFillTheDiskNorCrowdOutOthers) {
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = 't' WHERE email = 'c'"));
  for (int second = 0; second < 12; ++second) {
    // Of the 150 new devices in a round 100 are stored, and the list stops growing at 1000: 100
    // after the first round, 1000 after the tenth and still 1000 after the twelfth. Meanwhile
    // phone1 under "t" must be stored in each round.
    for (int i = 0; i < 150; ++i) ASSERT_TRUE(Enters(fmt::format("made-up {} {}", second, i)));
    EXPECT_EQ(Enter("phone1", "t"), "allowed");
    EXPECT_EQ(Devices->List("a")->size(), std::min(100 * (second + 1), 1000));
  }
  EXPECT_EQ(Devices->List("c")->at(0).LastSeen, Now);
}

TEST_P(DevicesTest, ALowerLimitKeepsTheLatest) {
  // Ordered by last sighting this leaves phone2, phone3, phone1, so phone2 is the one to go when
  // two may stay.
  for (const char* device : {"phone1", "phone2", "phone3", "phone1"}) Enter(device);
  Limit("a", 3);
  Limit("b", 2);  // the larger one counts
  EXPECT_EQ(Column("SELECT COUNT(*) FROM client_hwids"), "3");
  // Now both clients say 2, so the larger limit falls from 3 to 2 and the oldest row is removed in
  // the same write.
  WriteDespiteFaults([](store::Write& write) { return store::SetDeviceLimits(write, {{"a", 2}}); });
  EXPECT_EQ(Enter("phone1"), "allowed 2/2 full");
  EXPECT_EQ(Enter("phone2"), "refused 2/2 full");
  Limit("b", -1);
  EXPECT_EQ(Row("b").LimitHwid, 0);
  // The limit 2 of a disabled client no longer counts beside the enabled b, whose limit is 0.
  ASSERT_TRUE(Database().Execute("UPDATE clients SET enable = ? WHERE email = 'a'", false));
  EXPECT_EQ(Enter("phone4"), "allowed");
  // An email without a client does not fail the write, and the others in the list still get their
  // limits.
  EXPECT_EQ(Write([](store::Write& write) {
              return store::SetDeviceLimits(write, {{"a", 1}, {"gone", 1}});
            }),
            "");
  EXPECT_EQ(Row("a").LimitHwid, 1);
}

TEST_P(DevicesTest, AreShownAndRemoved) {
  Enter("phone1");
  Enter("phone2");
  // Asked for b, though the devices are those of the shared id. The latest comes first.
  const auto list = Devices->List("b").value();
  ASSERT_EQ(list.size(), 2U);
  EXPECT_EQ(list[0].LastSeen, Now);
  EXPECT_EQ(list[0].Fingerprint.size(), 12U);
  EXPECT_EQ(list[0].UserAgent, "agent");
  EXPECT_TRUE(Devices->Delete("a", list[0].Id));
  EXPECT_EQ(Devices->Delete("a", list[0].Id).error().Text, "device not found");
  EXPECT_EQ(Devices->Delete("c", 1).error().Text, "client has no subscription id");
  EXPECT_TRUE(Devices->List("x").error().Is(db::NotFound));
  EXPECT_TRUE(Devices->DeleteAll("a"));
  EXPECT_TRUE(Devices->DeleteAll("c"));
  EXPECT_TRUE(Devices->List("a")->empty());
}

TEST_P(DevicesTest, ATextThatIsNoUtf8KeepsNoDeviceOut) {
  Limit("a", 1);
  // The byte is no valid UTF-8, which PostgreSQL refuses in text, so it has to be replaced before
  // the row is stored.
  ASSERT_TRUE(Devices->Admit("s", {.Hwid = "phone1", .Model = "Caf\xe9 3"}));
  Devices->StoreSightings();
  EXPECT_EQ(Devices->List("a")->at(0).DeviceModel, "Caf\uFFFD 3");
}

TEST_P(DevicesTest, LongTextsAreCut) {
  std::string name;
  // Each letter takes two bytes, so the name has 1200, and the cut at 1024 falls between two
  // letters.
  for (int i = 0; i < 600; ++i) name += "я";
  ASSERT_TRUE(Devices->Admit("s", {.Hwid = "phone1", .Model = name}));
  Devices->StoreSightings();
  EXPECT_EQ(Devices->List("a")->at(0).DeviceModel, name.substr(0, 1024));
}

// Another process may hold the database for seconds.
TEST_P(DevicesTest, NoFetchWaitsForAWrite) {
  Limit("a", 3);
  Enter("phone1");
  ++Now;
  const auto enter = [&](const char* device) {
    const auto verdict = Devices->Admit("s", {.Hwid = device}).value();
    return fmt::format("{} {}", verdict.Outcome == store::DeviceVerdict::Allowed, verdict.Slots.Taken);
  };
  // Declared outside the transaction because its destructor joins: inside, it would wait for a
  // thread that may itself wait for this transaction to end.
  std::jthread storing;
  // The open transaction holds the lock while Admit still answers from memory, counting phone2 and
  // phone3 before either is stored.
  ASSERT_TRUE(Database().Transaction([&](db::Handle& other) -> Result<void> {
    TRY(other.Execute("UPDATE client_hwids SET device_os = 'locked'"));
    EXPECT_EQ(enter("phone1"), "true 1");
    EXPECT_EQ(enter("phone2"), "true 2");
    storing = std::jthread([&] { Devices->StoreSightings(); });
    EXPECT_EQ(enter("phone3"), "true 3");
    EXPECT_EQ(enter("phone2"), "true 3");
    EXPECT_EQ(enter("phone4"), "false 3");
    return {};
  }));
  storing.join();
  EXPECT_EQ(enter("phone4"), "false 3");
  Devices->StoreSightings();
  EXPECT_EQ(Devices->List("a")->size(), 3U);
  EXPECT_EQ(Devices->List("a")->at(0).LastSeen, Now);
}

TEST_P(DevicesTest, ADeviceKeepsItsSlotWhenItCouldNotBeStored) {
  Limit("a", 1);
  ASSERT_TRUE(Enters("phone1"));
  FailAt(0);
  Devices->StoreSightings();
  EXPECT_TRUE(FailNoMore());
  // The failed write must not lose phone1, which still fills the only place. Enter then stores the
  // sightings again, this time with success.
  EXPECT_EQ(Enter("phone2"), "refused 1/1 full");
  EXPECT_EQ(Devices->List("a")->size(), 1U);
}

TEST_P(DevicesTest, ADeviceSeenBeforeALimitWasSetTakesNoSlotAfterwards) {
  Enter("phone1");
  // Not stored before the limit is set, so this sighting must not claim the place that phone1 has
  // in the table.
  ASSERT_TRUE(Devices->Admit("s", {.Hwid = "phone2"}));
  Limit("a", 1);
  EXPECT_EQ(Enter("phone1"), "allowed 1/1 full");
  EXPECT_EQ(Enter("phone2"), "refused 1/1 full");
}

TEST_P(DevicesTest, TwoNeverTakeTheLastPlace) {
  Limit("a", 1);
  constexpr int many = 6;
  std::latch start(many);
  std::atomic<int> allowed = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < many; ++i)
    threads.emplace_back([&, i] {
      // All threads are held until the last one is there, so that their calls to Admit overlap.
      start.arrive_and_wait();
      allowed += Enters(fmt::format("phone{}", i));
    });
  // Destroying the threads joins them, so the count is final when it is read.
  threads.clear();
  EXPECT_EQ(allowed, 1);
}

TEST_ON_BOTH_ENGINES(DevicesTest);

}  // namespace
