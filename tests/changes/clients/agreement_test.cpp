// Several threads do everything to the same few clients, while the charge starts, renews and disables them.
// Whenever one looks, and wherever the process dies, the four places of each client agree.
#include "support/agreement.h"

#include <csignal>
#include <random>

#include <boost/pfr/core.hpp>
#include <gmock/gmock.h>
#include <sys/wait.h>

#include "changes/changes_fixture.h"
#include "db/record.h"
#include "store/directory/rows.h"
#include "store/inbounds/rows.h"
#include "store/schema/tables.h"
#include "wiring/traffic.h"

namespace {

using testing::IsEmpty;

// Twice as many threads as clients, so that they meet on the same ones all the time.
constexpr int threadCount = 6;
// The ids that the three inserts of withInbounds get in a fresh database.
const changes::InboundIds inboundIds{1, 2, 3};

// The wings of changes and traffic, on a database with three inbounds.
class Panel {
 public:
  explicit Panel(const db::Source& source) : storage_(environment_, Codec(), source, SystemClock) {}

  // Does one thing, picked at random, to a client picked at random. Returns whether it succeeded.
  bool Meddle(std::mt19937& random);

 private:
  Result<void> saveInbound(std::int64_t id);
  Result<void> importCopy(std::int64_t id);

  // Members are built in this order and destroyed in the reverse one. Each wing takes references
  // to those above it, so moving a line up would hand it something not yet built.
  const Environment environment_ = test::EnvironmentIn("/nonexistent");
  wiring::Storage storage_;
  test::RecordingRouter router_;
  wiring::Servers servers_{storage_, {}};
  wiring::Core core_{storage_, servers_, {}};
  wiring::Changes changes_{storage_, servers_, core_, router_, {}};
  wiring::Outside outside_{storage_, core_};
  wiring::Traffic traffic_{storage_, servers_, core_, outside_, changes_};
};

Result<void> Panel::saveInbound(std::int64_t id) {
  // Between the read and the update another thread may change the clients, so this also saves an
  // inbound with an outdated list of them, as a form does that was open for a while.
  TRY(changes_.Inbounds.UpdateInbound(TRY(store::GetInbound(storage_.Database, id)), changes::Sender::Panel));
  return {};
}

// Exports the inbound, imports that beside it, and deletes the copy.
Result<void> Panel::importCopy(std::int64_t id) {
  Inbound copy = TRY(store::GetInbound(storage_.Database, id));
  // The originals use the ports 1001 to 1003, so copies get 1101 to 1103 and do not collide with
  // them. The tag is emptied for the same reason.
  copy.Port += 100;
  copy.Tag = "";
  for (const Client& client : TRY(ParseInboundSettingsClients(copy.Settings.Text)))
    copy.ClientStats.push_back({.Enable = client.Enable,
                                .Email = client.Email,
                                .ExpiryTime = client.ExpiryTime,
                                .Total = client.TotalGB,
                                .Reset = client.Reset});
  // Deletes by the id that AddInbound returned, and not at all if that failed, so the original
  // stays in place.
  return changes_.Inbounds.DelInbound(TRY(changes_.Inbounds.AddInbound(copy, changes::Sender::Panel)).Id);
}

// Draws all the values first and then runs one operation with them. A refusal is an ordinary
// result here, since clients come and go all the time; what counts is that it leaves no
// disagreement behind.
bool Panel::Meddle(std::mt19937& random) {
  const auto anybody = [&] { return std::string(std::array{"ann", "bob", "eve"}[random() % 3]); };
  const std::string email = anybody();
  // One time in three both are the same client, which covers lists with duplicates and renaming to
  // the own name.
  const std::vector<std::string> both{email, anybody()};
  const std::int64_t number = random() % 1000 + 1;
  const changes::InboundIds one{inboundIds[random() % inboundIds.size()]};
  // The quota is 1 to 1000 bytes, small enough for the charge to use it up, and a quarter of the
  // forms are disabled.
  Client form{.Email = email, .TotalGB = number, .Enable = number % 4 != 0, .Group = "old"};
  // No expiry, a minute that begins with the first use, or an end that passed a minute ago.
  form.ExpiryTime = std::array<UnixMs, 3>{0, -60'000, SystemClock() - 60'000}[random() % 3];
  form.Reset = random() % 2;
  Client renamed = form;
  renamed.Email = both[1];

  changes::Directory& directory = changes_.Directory;
  changes::BulkClients& bulk = changes_.BulkClients;
  // A third of all calls charge traffic, up to 500 bytes. A client stored with a quota of 100 is
  // thus soon over it, and the charge disables him while others edit him.
  if (random() % 3 == 0) return !!traffic_.Charge.AddTraffic({}, {{.Email = email, .Down = number / 2}});
  const std::function<bool()> operations[] = {
      [&] { return !!directory.Create({.Client = form, .InboundIds = inboundIds}); },
      [&] { return !!directory.UpdateByEmail(email, {.Client = form}); },
      [&] { return !!directory.UpdateByEmail(email, {.Client = form, .InboundIds = one}); },
      [&] {
        const auto client = store::GetRecordByEmail(storage_.Database, email);
        if (!client) return false;
        // With the stored SubID the form means the client who exists; without it, his email could
        // count as taken.
        form.SubID = client->SubID;
        return !!directory.Create({.Client = form, .InboundIds = inboundIds}, changes::Sender::Panel,
                                  {"totalGB", "expiryTime", "enable"});
      },
      [&] { return !!directory.UpdateByEmail(email, {.Client = renamed}); },
      [&] { return !!directory.DeleteByEmail(email, false); },
      [&] { return !!directory.AttachByEmail(email, inboundIds); },
      [&] { return !!directory.DetachByEmailMany(email, one); },
      [&] { return !!directory.SetClientEnableByEmail(email, form.Enable); },
      [&] { return !!directory.ChangeClientExpiryByEmail(email, [&](UnixMs) { return -number; }); },
      [&] { return !!bulk.BulkCreate({{.Client = form, .InboundIds = inboundIds}}); },
      [&] { return !!bulk.BulkSetEnable(both, form.Enable); },
      [&] {
        constexpr std::size_t members = boost::pfr::tuple_size_v<changes::BulkAdjustment>;
        static_assert(members == 6, "a new one belongs here, too");
        changes::BulkAdjustment wanted{.AddDays = number % 3,
                                       .FromNow = true,
                                       .AddBytes = number,
                                       .Flow = "none",
                                       .AdTag = "none",
                                       .LimitHwid = number};
        // Clears all members but one, drawn once per call, so each kind of adjustment also runs
        // alone. If `only` is 2, AddBytes keeps its value and the other five become empty.
        boost::pfr::for_each_field(wanted, [&, only = random() % members](auto& value, std::size_t member) {
          if (member != only) value = {};
        });
        return !!bulk.BulkAdjust(both, wanted);
      },
      [&] { return !!bulk.BulkAttach(both, inboundIds); },
      [&] { return !!bulk.BulkDetach(both, one); },
      [&] { return !!bulk.BulkDelete({email}, false); },
      [&] { return !!changes_.Groups.AddToGroup(both, "other"); },
      [&] { return !!changes_.Groups.RenameGroup("old", fmt::format("new {}", number)); },
      [&] { return !!changes_.ClientResets.ResetTrafficByEmail(email); },
      [&] { return !!changes_.ClientTransfer.DeleteOrphans(); },
      [&] { return !!changes_.ClientResets.BulkResetTraffic(both); },
      [&] {
        return !!changes_.ClientTransfer.ImportClients(
            {ExportedClient{{.Client = form, .InboundIds = inboundIds}}});
      },
      [&] { return !!bulk.DelAllClients(one[0]); },
      [&] { return !!bulk.DelDepleted(); },
      [&] { return !!saveInbound(one[0]); },
      [&] { return !!importCopy(one[0]); },
  };
  // The size comes from the array, so a new operation only needs a line above.
  return operations[random() % std::size(operations)]();
}

class AgreementTest : public test::DatabaseTest {
 protected:
  // Returns the source, not the connection, which closes here: panels and checks, also in other
  // processes, open their own.
  db::Source withInbounds() {
    const db::Source source = Fresh();
    db::Database database(source);
    EXPECT_TRUE(store::PrepareSchema(database));
    std::int64_t port = 1000;
    for (const char* protocol : {"vless", "vmess", "trojan"})
      EXPECT_TRUE(db::Insert(database, Inbound{.Enable = true,
                                               .Port = ++port,
                                               .Protocol = protocol,
                                               .Settings = {R"({"clients":[]})"},
                                               .Tag = protocol}));
    return source;
  }
};

TEST_P(AgreementTest, HoldsAtEveryMomentWhileThreadsChangeTheSameClients) {
  const db::Source source = withInbounds();
  db::Database database(source);
  Panel panel(source);
  std::atomic<int> successes = 0;
  std::vector<std::jthread> threads;
  for (int seed = 0; seed < threadCount; ++seed)
    threads.emplace_back([&, seed] {
      // The seed fixes what a thread picks, but not how the threads interleave, so a failure need
      // not come back with the same seed.
      std::mt19937 random(seed);
      // One disagreement ends all the threads early, before later operations blur its cause.
      for (int step = 0; step < 200 && !HasFailure(); ++step) {
        successes += panel.Meddle(random);
        EXPECT_THAT(test::Disagreements(database), IsEmpty());
      }
    });
  // Destroying the threads joins them, so the count below is final.
  threads.clear();
  // Of 6 * 200 = 1200 steps a good quarter must succeed. Otherwise nearly everything was refused,
  // and the agreement would prove little.
  EXPECT_GT(successes, 300);
}

// Writes a byte to the pipe after each operation.
[[noreturn]] void meddleForever(const db::Source& source, int round, int pipe) {
  // Built after the fork, so no connection or thread of the parent is shared with the child.
  Panel panel(source);
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < threadCount; ++thread)
    threads.emplace_back([&, thread] {
      // Differs for each thread of each round: thread 3 of round 2 gets 2 * 6 + 3 = 15.
      std::mt19937 random(round * threadCount + thread);
      do panel.Meddle(random);
      while (write(pipe, ".", 1) == 1);
    });
  threads.clear();
  // Leaves without the exit handlers that the child copied from the test process.
  _exit(1);
}

TEST_P(AgreementTest, HoldsAfterAKill) {
  const db::Source source = withInbounds();
  // The rounds share one database, so a later round goes on from whatever the last kill left.
  for (int round = 0; round < 20 && !HasFailure(); ++round) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) meddleForever(source, round, ends[1]);
    // With the parent's writing end closed, a child that dies early makes the read below return 0
    // instead of waiting forever.
    close(ends[1]);
    char byte = 0;
    // Ten finished operations show that the panel is up and the threads are at work before the
    // kill.
    for (int count = 0; count < 10; ++count) EXPECT_EQ(read(ends[0], &byte, 1), 1);
    usleep(round * 300);  // into the middle of the next operations
    kill(child, SIGKILL);
    // Only when the child is gone are its connections gone too, and nothing can write during the
    // check.
    ASSERT_EQ(waitpid(child, nullptr, 0), child);
    close(ends[0]);
    // Closes at the end of the round, before the next fork could copy it.
    db::Database database(source);
    EXPECT_THAT(test::Disagreements(database), IsEmpty()) << "round " << round;
  }
}

TEST_ON_BOTH_ENGINES(AgreementTest);

}  // namespace
