// The directory's operations when statements fail and when many threads call them.
#include <latch>

#include <gmock/gmock.h>

#include "base/text/text.h"
#include "changes/changes_fixture.h"
#include "changes/clients/directory.h"
#include "changes/clients/resets.h"
#include "changes/clients/transfer.h"
#include "db/record.h"
#include "store/clients/groups.h"
#include "store/directory/names.h"
#include "store/directory/rows.h"
#include "store/traffic/limits.h"
#include "support/agreement.h"

namespace {

constexpr int threadCount = 32;

// Runs the work on all threads and returns when the last has finished, because the destructor of
// each `jthread` joins. The latch is declared before the threads and so outlives them.
void atOnce(const std::function<void(int thread)>& work) {
  std::latch start(threadCount);
  std::vector<std::jthread> threads;
  for (int i = 0; i < threadCount; ++i)
    threads.emplace_back([&, i] {
      // Holds each thread until the last one has started, so that the calls really overlap.
      start.arrive_and_wait();
      work(i);
    });
}

// Why an operation did not do all that it was asked for, or "".
template <class T>
std::string trouble(const Result<T>& result) {
  if (!result) return result.error().Text;
  // Picks the branch by the members that the result type has. All `Errors` are joined, but of
  // `Skipped` the first reason is enough, since callers mostly ask whether the text is empty. A
  // type with neither can only fail as a whole.
  if constexpr (requires { result->Errors; }) return Join(result->Errors, "\n");
  else if constexpr (requires { result->Skipped; })
    return result->Skipped.empty() ? "" : result->Skipped[0].Reason;
  else return "";
}

// Puts the same operations under two kinds of strain: a failing statement at each possible place,
// and many callers at once. The helpers turn every outcome into a text that is empty on success,
// and `expectInStep` then checks that the stored copies of a client still agree.
class ClientsStressTest : public test::ChangesTest {
 protected:
  void SetUp() override {
    ChangesTest::SetUp();
    if (IsSkipped()) return;
    // One local inbound and one on a node, so an operation on `ids_` takes both paths.
    ids_ = {AddInbound({.Protocol = "vless"}), AddInbound({.Protocol = "trojan", .NodeID = AddNode()})};
  }

  static Client member(const std::string& email) {
    Client client = Named(email);
    client.TotalGB = 100;
    client.Group = "friends";
    return client;
  }
  std::string create(const std::string& email) {
    return trouble(Changes().Directory.Create({.Client = member(email), .InboundIds = ids_, .LimitHwid = 2}));
  }
  std::string rename(const std::string& old, const std::string& email) {
    // Starts from the same values that `create` used, so the email is all that the form changes.
    Client form = member(old);
    form.Email = email;
    return trouble(Changes().Directory.UpdateByEmail(old, {.Client = form}));
  }

  void expectInStep() { EXPECT_THAT(test::Disagreements(Database()), testing::IsEmpty()); }

  // Two clients on both inbounds, and one client on none.
  void beginAnew() {
    const auto emails = Database().Query<std::string>("SELECT email FROM clients").value();
    ASSERT_EQ(trouble(Changes().BulkClients.BulkDelete(emails, false)), "");
    // Clears rows that could outlast the clients and carry usage or groups into the next round.
    for (const char* table : {"client_traffics", "client_groups"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table)));
    // Bob's usage of 120 is above his quota of 100 and ann's 10 is below it, so the resets meet
    // both cases.
    const std::vector<ExportedClient> clients{
        {{.Client = member("ann"), .InboundIds = ids_, .Traffic = ClientPortableTraffic{.Up = 10}}},
        {{.Client = member("bob"), .InboundIds = ids_, .Traffic = ClientPortableTraffic{.Up = 120}}},
        {{.Client = member("loose"), .Traffic = ClientPortableTraffic{.Up = 5}}}};
    ASSERT_EQ(trouble(Changes().ClientTransfer.ImportClients(clients)), "");
  }

  // Runs the operation with each of its statements failing in turn, and passes on each outcome.
  void withEachFault(const std::function<std::string()>& operation,
                     const std::function<void(const std::string& trouble, bool isUnchanged)>& check) {
    std::vector<std::string> before;
    // The count of statements needn't be known. An operation with 12 of them fails at 0 to 11, and
    // at 12 it runs through undisturbed, which ends the loop. A failed check ends it as well.
    for (int statement = 0; !HasFailure(); ++statement) {
      SCOPED_TRACE(fmt::format("statement {} fails", statement));
      // Empty on the first round and after a round that changed something. As long as the database
      // is unchanged, the same clients serve for the next fault, which saves the set-up.
      if (before.empty()) {
        beginAnew();
        before = test::Dump(Database());
      }
      FailAt(statement);
      const std::string said = operation();
      // Ends the injection before the dump below runs its own statements, and tells whether the
      // fault was met. If not, the operation had no statement left to fail and must have
      // succeeded. Getting past 3 shows that faults did strike before.
      if (!FailNoMore()) {
        EXPECT_EQ(said, "");
        EXPECT_GT(statement, 3);
        return;
      }
      const bool isUnchanged = test::Dump(Database()) == before;
      check(said, isUnchanged);
      if (!isUnchanged) before.clear();
    }
  }

  struct Operation {
    const char* Name;
    std::function<std::string()> Run;
    // Asked when `Run` reports no trouble. The resets keep this default, so for them only the
    // agreement of the stored copies is checked.
    std::function<bool()> IsDone = [] { return true; };
    bool SparesOthers = false;  // goes on with the other inbounds if one fails
  };

  changes::InboundIds ids_;
};

TEST_P(ClientsStressTest, EachOperationIsDoneWholeOrNotAtAll) {
  const auto totalOf = [&](const char* email) {
    return db::First<ClientTraffic>(Database(), "WHERE email = ?", std::string(email))->Total;
  };
  const auto isKnown = [&](const char* email) {
    return store::GetRecordByEmail(Database(), email).has_value();
  };
  const auto isOnBoth = [&](const char* email) { return InboundsOf(email) == ids_; };
  const auto isOff = [&](std::int64_t id) { return !StoredClient(id, "ann").Enable; };
  // Each entry runs against the clients of `beginAnew`: ann and bob on both inbounds, loose on
  // none. So a detached ann leaves 1 client on an inbound, a quota of 100 grows to 150, and
  // copying two clients onto an inbound that has two gives 4.
  const Operation operations[] = {
      {"create", [&] { return create("eve"); }, [&] { return isOnBoth("eve"); }},
      {"rename", [&] { return rename("ann", "anna"); }, [&] { return isOnBoth("anna") && !isKnown("ann"); }},
      {"rename without inbound", [&] { return rename("loose", "lost"); }, [&] { return isKnown("lost"); }},
      {"detach", [&] { return trouble(Changes().Directory.DetachByEmailMany("ann", ids_)); },
       [&] { return isKnown("ann") && EmailsOn(ids_[0]).size() == 1; }},
      {"delete", [&] { return trouble(Changes().Directory.DeleteByEmail("ann", false)); },
       [&] { return !isKnown("ann"); }},
      {"delete without inbound", [&] { return trouble(Changes().Directory.DeleteByEmail("loose", false)); },
       [&] { return !isKnown("loose"); }},
      {"delete orphans", [&] { return trouble(Changes().ClientTransfer.DeleteOrphans()); },
       [&] { return !isKnown("loose"); }},
      {"attach many", [&] { return trouble(Changes().BulkClients.BulkAttach({"loose"}, ids_)); },
       [&] { return isOnBoth("loose"); }, true},
      {"disable many",
       [&] {
         return trouble(Changes().BulkClients.BulkSetEnable({"ann", "bob"}, false));
       },
       [&] { return isOff(ids_[0]) && isOff(ids_[1]); }},
      {"adjust many",
       [&] {
         return trouble(Changes().BulkClients.BulkAdjust({"ann", "bob"}, {.AddBytes = 50}));
       },
       [&] { return totalOf("ann") == 150 && StoredClient(ids_[1], "ann").TotalGB == 150; }},
      {"delete many",
       [&] {
         return trouble(Changes().BulkClients.BulkDelete({"ann", "bob"}, false));
       },
       [&] { return !isKnown("ann") && !isKnown("bob"); }},
      {"copy",
       [&] { return trouble(Changes().BulkClients.CopyInboundClients({.From = ids_[0], .To = ids_[1]})); },
       [&] { return EmailsOn(ids_[1]).size() == 4; }},
      {"reset one", [&] { return trouble(Changes().ClientResets.ResetTrafficByEmail("ann")); }},
      {"reset a list",
       [&] {
         return trouble(Changes().ClientResets.BulkResetTraffic({"ann", "loose"}));
       }},
      {"reset an inbound", [&] { return trouble(Changes().ClientResets.ResetAllClientTraffics(ids_[1])); }},
      {"reset all", [&] { return trouble(Changes().ClientResets.ResetAllTraffics()); }},
  };
  for (const Operation& operation : operations) {
    SCOPED_TRACE(operation.Name);
    withEachFault(operation.Run, [&](const std::string& said, bool isUnchanged) {
      // Must hold after a failure as well as after a success, also for the operation that may stop
      // halfway.
      expectInStep();
      // An operation may get over a failed statement and report nothing. Then it has to be
      // complete.
      if (said.empty()) {  // without a step that isn't needed
        EXPECT_TRUE(operation.IsDone());
        return;
      }
      EXPECT_THAT(said, testing::HasSubstr("injected failure"));
      // Attaching to many inbounds may keep the ones that worked. Everything else has to leave the
      // database as it was.
      EXPECT_TRUE(isUnchanged || operation.SparesOthers);
      // A delete that failed must not leave its client marked as deleted.
      EXPECT_FALSE(IsBuried("loose") || IsBuried("ann"));
    });
  }
}

TEST_P(ClientsStressTest, TrafficAccountingThatDisablesAClientDuringAChangeDoesNotTearIt) {
  // It takes no lock. Here it comes after the node's inbound was read for the change.
  const auto disable = [&](store::Write& write) -> Result<void> {
    // Works on the text, so it depends on this exact spelling with one space. It switches off all
    // clients of every inbound, and the call below does the same for the records of ann and bob,
    // so both places agree.
    TRY(write.Execute(
        R"(UPDATE inbounds SET settings = REPLACE(settings, '"enable": true', '"enable": false'))"));
    return store::SetClientsEnabled(write, {"ann", "bob"}, false);
  };
  const Operation operations[] = {
      {"rename", [&] { return rename("ann", "anna"); }},
      {"set a field", [&] { return trouble(Changes().Directory.SetClientIpLimitByEmail("ann", 2)); }},
      {"enable many", [&] { return trouble(Changes().BulkClients.BulkSetEnable({"ann"}, true)); }},
      {"adjust many", [&] { return trouble(Changes().BulkClients.BulkAdjust({"ann"}, {.AddBytes = 1})); }},
  };
  for (const Operation& operation : operations) {
    SCOPED_TRACE(operation.Name);
    beginAnew();
    // The question whether a node is reachable serves as a way into the middle of a change. The
    // write runs right there, and if it fails the node counts as unreachable.
    Router.IsReachable = [&](std::int64_t) { return Writer().Run(disable).has_value(); };
    EXPECT_EQ(operation.Run(), "");
    // Put back before the next round, whose set-up would otherwise be disturbed too, and before
    // `disable` goes out of scope.
    Router.IsReachable = [](std::int64_t) { return true; };
    // No operation here names bob. If he were enabled, the change would have written back the
    // inbound as it was before the interruption.
    EXPECT_FALSE(StoredClient(ids_[0], "bob").Enable);
    expectInStep();
  }
}

TEST_P(ClientsStressTest, ManyThreadsOnTheSameInboundsLoseNothing) {
  ids_.push_back(AddInbound({.Protocol = "wireguard"}));
  atOnce([&](int thread) {
    // Emails differ between threads but the inbounds are shared, so one thread's write could
    // overwrite another's. Thread 5 creates c5-first, renames it to c5, puts it into a group named
    // c5, disables it and raises its quota by 6. Its guest comes and goes meanwhile.
    const std::string email = fmt::format("c{}", thread);
    const std::string first = email + "-first";
    const std::string guest = email + "-guest";
    EXPECT_EQ(create(first), "");
    EXPECT_EQ(trouble(Changes().BulkClients.BulkCreate({{.Client = member(guest), .InboundIds = ids_}})), "");
    EXPECT_EQ(rename(first, email), "");
    EXPECT_EQ(
        trouble(Writer().Run([&](store::Write& write) { return store::AddToGroup(write, {email}, email); })),
        "");
    EXPECT_EQ(trouble(Changes().BulkClients.BulkSetEnable({email, guest}, false)), "");
    EXPECT_EQ(trouble(Changes().BulkClients.BulkAdjust({email}, {.AddBytes = thread + 1})), "");
    EXPECT_EQ(trouble(Changes().Directory.DeleteByEmail(guest, false)), "");
  });

  expectInStep();
  for (const std::int64_t id : ids_) {
    ASSERT_EQ(EmailsOn(id).size(), std::size_t{threadCount});
    for (int thread = 0; thread < threadCount; ++thread) {
      const Client client = StoredClient(id, fmt::format("c{}", thread));
      // The quota is 100 plus `thread + 1`, so 106 for thread 5. Any step that got lost shows in
      // one of the three values.
      EXPECT_EQ(std::tuple(client.Group, client.Enable, client.TotalGB),
                std::tuple(client.Email, false, 101 + thread));
    }
  }
  // One client per thread is left: the guests are gone, and the renames left no second entry or
  // traffic row behind.
  EXPECT_EQ(Changes().ClientTransfer.ExportAll()->size(), std::size_t{threadCount});
  EXPECT_EQ(db::Find<ClientTraffic>(Database(), "")->size(), std::size_t{threadCount});
}

TEST_P(ClientsStressTest, AdjustmentsOfOneClientAddUp) {
  ASSERT_EQ(create("ann"), "");
  atOnce([&](int) { EXPECT_EQ(trouble(Changes().BulkClients.BulkAdjust({"ann"}, {.AddBytes = 1})), ""); });
  // 32 additions of 1 to 100 make 132. Two threads that read the same old value would lose one and
  // end lower.
  for (const std::int64_t id : ids_) EXPECT_EQ(StoredClient(id, "ann").TotalGB, 100 + threadCount);
  EXPECT_EQ(db::First<ClientTraffic>(Database(), "")->Total, 100 + threadCount);
}

TEST_P(ClientsStressTest, CopiesThatAreMadeAtOnceHaveEmailsOfTheirOwn) {
  ASSERT_EQ(create("ann"), "");
  atOnce([&](int) {
    EXPECT_EQ(trouble(Changes().BulkClients.CopyInboundClients({.From = ids_[0], .To = ids_[1]})), "");
  });
  // Every thread copies ann, the only client on the first inbound, so the second ends with ann and
  // 32 copies. Two copies under the same email would make it fewer.
  EXPECT_EQ(EmailsOn(ids_[1]).size(), 1 + threadCount);
  expectInStep();
}

TEST_P(ClientsStressTest, OfManyWhoWantTheSameEmailOneGetsIt) {
  std::atomic<int> winners = 0;
  atOnce([&](int thread) {
    // Odd threads create singly and even ones through the bulk call, so both ways have to respect
    // each other's claim to the email.
    const ClientCreatePayload ann{.Client = {.Email = "ann"}, .InboundIds = {ids_[0]}, .LimitHwid = thread};
    const std::string said = thread % 2 ? trouble(Changes().Directory.Create(ann))
                                        : trouble(Changes().BulkClients.BulkCreate({ann}));
    // Losers get an error or a skipped entry, and both give a text, so an empty one marks the
    // winner. The counter is atomic because all threads add to it.
    winners += said.empty();
  });
  EXPECT_EQ(winners, 1);
  expectInStep();
}

TEST_ON_BOTH_ENGINES(ClientsStressTest);

}  // namespace
