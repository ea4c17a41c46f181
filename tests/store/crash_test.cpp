// The process dies in the middle of its writes, again and again.
#include <csignal>

#include <gmock/gmock.h>
#include <sys/wait.h>

#include "db/record.h"
#include "db/sqlite_files.h"
#include "model/traffic/client.h"
#include "store/schema/init.h"
#include "store/writer.h"
#include "support/database_fixture.h"

namespace {

constexpr int crashes = 25;
constexpr int writers = 4;

class CrashTest : public test::DatabaseTest {};

// Adds rows in pairs until it is killed, and reports each committed write on the pipe.
[[noreturn]] void writeForever(const db::Source& source, int round, int pipe) {
  // Opened after the fork, so that no connection is shared between processes. The test opens its
  // own once the last child is dead.
  db::Database database(source);
  store::Writer writer(database, SystemClock);
  // _exit ends the child without running the exit handlers and destructors it inherited from the
  // test.
  if (!store::InitDB(database)) _exit(1);
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < writers; ++thread)
    threads.emplace_back([&, thread] {
      for (int count = 0;; ++count) {
        // Keeps ids apart across rounds and threads, up to a million per thread: round 2, thread 3
        // starts at 11'000'000.
        const int id = (round * writers + thread) * 1'000'000 + count;
        const auto run = writer.Run([&](store::Write& write) -> Result<void> {
          for (const char* half : {"a", "b"})
            TRY(db::Insert(write, ClientTraffic{.Email = fmt::format("{}{}", half, id), .Up = id}));
          return {};
        });
        // Reported only after Run has returned, so an id on the pipe stands for a committed write.
        // So few bytes go through a pipe in one piece, and the threads cannot mix their ids.
        if (!run || write(pipe, &id, sizeof id) != sizeof id) _exit(1);
      }
    });
  threads.clear();
  _exit(1);
}

TEST_P(CrashTest, LosesNoAnsweredWriteAndKeepsNoHalfOfOne) {
  const db::Source source = Fresh();
  std::vector<int> answered;
  for (int round = 0; round < crashes; ++round) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) writeForever(source, round, ends[1]);
    // While the parent held this end open, the reads below would never see the end of the pipe.
    close(ends[1]);
    int id = 0;
    // The kill comes later each round, after 20 ids in the first and 188 in the last, so it
    // strikes at different stages.
    for (int count = 0; count < 20 + 7 * round && read(ends[0], &id, sizeof id) == sizeof id; ++count)
      answered.push_back(id);
    // Ids still in the pipe were committed too, so they are read until it ends.
    kill(child, SIGKILL);
    while (read(ends[0], &id, sizeof id) == sizeof id) answered.push_back(id);
    close(ends[0]);
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    // A child that gave up through _exit(1) was not killed by a signal and fails here.
    ASSERT_TRUE(WIFSIGNALED(status));
  }
  ASSERT_GT(answered.size(), 1000U);

  db::Database database(source);
  ASSERT_TRUE(store::InitDB(database));
  std::set<int> stored;
  const auto rows = database.Query<int, int>("SELECT up, COUNT(*) FROM client_traffics GROUP BY up");
  ASSERT_TRUE(rows);
  for (const auto& [id, halves] : *rows) {
    EXPECT_EQ(halves, 2);
    stored.insert(id);
  }
  // More may be stored than was answered, as the kill can fall between a commit and its report.
  EXPECT_THAT(stored, testing::IsSupersetOf(answered));
  if (source.IsPostgres) return;
  ASSERT_TRUE(database.Close());
  EXPECT_TRUE(db::ValidateSQLiteDB(source.Path));
}

TEST_ON_BOTH_ENGINES(CrashTest);

}  // namespace
