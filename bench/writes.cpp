// What it costs that a change survives a power failure: writes that wait for the disk, beside plain appends
// to a file that do the same. Of changes made at once, each waits for itself, but the next one is written
// meanwhile.
#include <fcntl.h>
#include <unistd.h>

#include "store/writer.h"
#include "support/temporary_folder.h"
#include "table.h"

namespace {

constexpr int count = 50;

bool write(store::Writer& writer, bool mustLast) {
  const auto done = writer.Run([&](store::Write& write) -> Result<void> {
    write.MustLast = mustLast;
    TRY(write.Execute("UPDATE counter SET value = value + 1"));
    return {};
  });
  return done.has_value();
}

}  // namespace

int main() {
  const test::TemporaryFolder folder;
  db::Database database(db::Sqlite(folder.Path() + "/panel.db"));
  store::Writer writer(database, SystemClock);
  if (!database.Execute("CREATE TABLE counter(value BIGINT)") ||
      !database.Execute("INSERT INTO counter VALUES(0)"))
    return 1;
  const int file = ::open((folder.Path() + "/plain").c_str(), O_CREAT | O_WRONLY | O_APPEND, 0600);

  const auto lasting = [&] {
    int done = 0;
    for (int i = 0; i < count; ++i) done += write(writer, true);
    return done;
  };
  const auto counted = [&] {
    int done = 0;
    for (int i = 0; i < count; ++i) done += write(writer, false);
    return done;
  };
  const auto plain = [&] {
    int done = 0;
    const std::string page(4096, 'x');
    for (int i = 0; i < count; ++i)
      done += ::write(file, page.data(), page.size()) > 0 && ::fdatasync(file) == 0;
    return done;
  };
  bool holds =
      bench::AtMost("a change that is on the disk when it is answered, beside an append", 2, lasting, plain);
  holds &=
      bench::AtMost("counted bytes, which need not be there yet, beside such a change", 1, counted, lasting);
  ::close(file);
  return holds ? 0 : 1;
}
