// Records written and read through db/record.h, beside the same work done with plain sqlite3 calls. Prints
// how fast it is in parts of the plain code's speed, and fails below 0.9.
#include <ctime>
#include <filesystem>

#include <sqlite3.h>

#include "db/record.h"
#include "model/clients/record.h"
#include "model/traffic/client.h"
#include "store/schema/tables.h"
#include "table.h"

namespace {

// Writes and reads 50,000 rows of two record types, once through the db layer and once through
// direct sqlite3 calls, and compares the processor time. Bench owns the records and a database for
// each side, with the same schema. Its Run hands pairs of work to compare, which alternates them
// and prints the median ratio as a row. The insert steps leave the tables full and the read steps
// count on that, so their order matters. A failed database call ends the program with status 2,
// while a missed limit gives 1.
constexpr int count = 50'000;
// Odd, so that the median is a single element: index 15 / 2 = 7 has seven ratios on either side.
constexpr int rounds = 15;
constexpr double least = 0.9;

// What one writes by hand for a record: a call for each column.
class Plain {
 public:
  // Owns neither the table nor the statement: both must outlive it, and the caller finalizes the
  // statement.
  Plain(const db::Table& table, sqlite3_stmt* statement) : table_(table), statement_(statement) {}

  // Leaves out the first column, just as insertSql does, so the two must change together. The
  // caller keeps `at` across the rows of one statement: with 5 bound columns, the first row takes
  // parameters 1 to 5 and the second 6 to 10.
  void Bind(const void* record, int& at) {
    for (const Field& field : std::span(table_.Columns).subspan(1)) {
      at_ = ++at;
      std::visit([this](const auto* member) { bind(*member); }, field.Of(record));
    }
  }
  // Result columns count from 0, while parameters count from 1. The query must select the columns
  // in the order of table_.Columns.
  void Read(void* record) {
    at_ = 0;
    for (const Field& field : table_.Columns) {
      std::visit([this](auto* member) { read(*member); }, field.Of(record));
      ++at_;
    }
  }

 private:
  void bind(std::int64_t value) { sqlite3_bind_int64(statement_, at_, value); }
  // SQLITE_STATIC makes SQLite keep the pointer instead of copying the text, so the record must
  // stay unchanged until the statement has been stepped.
  void bind(const std::string& value) {
    sqlite3_bind_text(statement_, at_, value.data(), static_cast<int>(value.size()), SQLITE_STATIC);
  }
  void bind(const RawJson& value) { bind(value.Text); }
  void bind(const auto&) { sqlite3_bind_text(statement_, at_, "null", 4, SQLITE_STATIC); }  // an empty list

  void read(std::int64_t& value) { value = sqlite3_column_int64(statement_, at_); }
  void read(bool& value) { value = sqlite3_column_int64(statement_, at_) != 0; }
  void read(std::string& value) {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, at_));
    // The length is asked for after the text, since fetching the text may convert the value and
    // change its size. The copy is needed because SQLite's buffer lasts only until the next step
    // or reset.
    value.assign(text, static_cast<std::size_t>(sqlite3_column_bytes(statement_, at_)));
  }
  void read(RawJson& value) { read(value.Text); }
  void read(auto& list) {
    if (std::string_view("null") == reinterpret_cast<const char*>(sqlite3_column_text(statement_, at_)))
      list = {};
  }

  const db::Table& table_;
  sqlite3_stmt* const statement_;
  // The position that the bind and read overloads work on, set by Bind and Read before each call.
  int at_ = 0;
};

void require(bool fine, const char* what) {
  if (fine) return;
  fmt::print(stderr, "{} failed\n", what);
  std::exit(2);
}

class Sqlite {
 public:
  explicit Sqlite(const std::string& path) {
    // NOMUTEX leaves out SQLite's lock on the connection, so only one thread at a time may use it.
    const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
    require(sqlite3_open_v2(path.c_str(), &handle_, flags, nullptr) == SQLITE_OK, "open");
    // A negative cache_size is in KiB, so this is 16 MiB rather than 16,384 pages.
    for (const char* pragma :
         {"journal_mode=WAL", "synchronous=NORMAL", "cache_size=-16384", "temp_store=MEMORY"})
      Run(std::string("PRAGMA ") + pragma);
  }
  ~Sqlite() { sqlite3_close_v2(handle_); }

  void Run(const std::string& sql) {
    require(sqlite3_exec(handle_, sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK, sql.c_str());
  }
  std::int64_t LastId() const { return sqlite3_last_insert_rowid(handle_); }
  // The caller must finalize the statement. The -1 makes SQLite read the text up to its
  // terminating zero.
  sqlite3_stmt* Prepare(const std::string& sql) {
    sqlite3_stmt* statement = nullptr;
    require(sqlite3_prepare_v2(handle_, sql.c_str(), -1, &statement, nullptr) == SQLITE_OK, sql.c_str());
    return statement;
  }

 private:
  sqlite3* handle_ = nullptr;
};

// For columns id, a and b and two rows it gives "INSERT INTO t(a, b) VALUES(?, ?), (?, ?)". The
// parameters run on from row to row, which is the order in which Plain::Bind numbers them.
template <class Record>
std::string insertSql(std::size_t rows) {
  std::string sql = fmt::format("INSERT INTO {}(", db::TableOf<Record>().Name);
  std::string marks = "(";
  for (const Field& field : std::span(db::TableOf<Record>().Columns).subspan(1)) {
    sql += fmt::format("{}{}", sql.ends_with('(') ? "" : ", ", field.Column);
    marks += marks.size() > 1 ? ", ?" : "?";
  }
  sql += ") VALUES";
  for (std::size_t row = 0; row < rows; ++row) sql += (row ? ", " : "") + marks + ")";
  return sql;
}

template <class Record>
class Bench {
 public:
  Bench(const std::string& folder, std::vector<Record> records)
      : records_(std::move(records)),
        database_(db::Sqlite(folder + "/ours-" + table_)),
        plainDatabase_(db::Sqlite(folder + "/plain-" + table_)),
        sqlite_(plainDatabase_.Path()) {
    for (db::Database* database : {&database_, &plainDatabase_})
      require(store::PrepareSchema(*database).has_value(), "schema");
  }

  // Uses &= rather than &&, so that a missed limit doesn't keep the later rows from being measured
  // and printed.
  bool Run() {
    bool fine = true;
    fine &= compare(
        "insert, one by one", [&] { plainInsert(1); },
        [&] {
          rewrite([&](db::Handle& handle) -> Result<void> {
            for (const Record& record : records_) TRY(db::Insert(handle, record));
            return {};
          });
        });
    // 200 rows to a statement make 250 statements for the 50,000 records.
    fine &= compare(
        "insert, many at once", [&] { plainInsert(200); },
        [&] {
          rewrite([&](db::Handle& handle) -> Result<void> {
            TRY(db::InsertAll(handle, records_));
            return {};
          });
        });
    fine &= compare(
        "read all", [&] { plainReadAll(); },
        [&] { require(db::Find<Record>(database_, "")->size() == records_.size(), "read"); });
    fine &= compare(
        "read by email", [&] { plainReadEach(); },
        [&] {
          for (const Record& record : records_)
            require(db::First<Record>(database_, "WHERE email = ?", record.Email).has_value(), "read");
        });
    return fine;
  }

 private:
  // Clears the table in a statement of its own before the transaction, as plainInsert does. So
  // each round starts empty, and both sides bear the same cost.
  void rewrite(const std::function<Result<void>(db::Handle&)>& work) {
    require(database_.Execute("DELETE FROM " + table_).has_value(), "clear");
    require(database_.Transaction(work).has_value(), "transaction");
  }

  // `rows` must divide the number of records, as the inner loop takes a full group without
  // checking the end. Both 1 and 200 divide 50,000.
  void plainInsert(std::size_t rows) {
    sqlite_.Run("DELETE FROM " + table_);
    sqlite_.Run("BEGIN IMMEDIATE");
    sqlite3_stmt* statement = sqlite_.Prepare(insertSql<Record>(rows));
    Plain plain(db::TableOf<Record>(), statement);
    for (std::size_t i = 0; i < records_.size(); i += rows) {
      int at = 0;
      for (std::size_t row = i; row < i + rows; ++row) plain.Bind(&records_[row], at);
      require(sqlite3_step(statement) == SQLITE_DONE && sqlite_.LastId() > 0, "insert");
      // A statement must be reset before its parameters can be bound again. The old bindings stay
      // until the next group overwrites them.
      sqlite3_reset(statement);
    }
    sqlite3_finalize(statement);
    sqlite_.Run("COMMIT");
  }

  void plainReadAll() {
    sqlite3_stmt* statement = sqlite_.Prepare(db::TableOf<Record>().Select);
    Plain plain(db::TableOf<Record>(), statement);
    std::vector<Record> found;
    while (sqlite3_step(statement) == SQLITE_ROW) plain.Read(&found.emplace_back());
    sqlite3_finalize(statement);
    require(found.size() == records_.size(), "read");
  }

  // Prepares once and runs the statement for each record. The clause is appended directly to
  // Select, which must therefore end in white space.
  void plainReadEach() {
    sqlite3_stmt* statement = sqlite_.Prepare(db::TableOf<Record>().Select + "WHERE email = ? LIMIT 1");
    Plain plain(db::TableOf<Record>(), statement);
    for (const Record& record : records_) {
      sqlite3_bind_text(statement, 1, record.Email.data(), static_cast<int>(record.Email.size()),
                        SQLITE_STATIC);
      require(sqlite3_step(statement) == SQLITE_ROW, "read");
      Record found;
      plain.Read(&found);
      sqlite3_reset(statement);
    }
    sqlite3_finalize(statement);
  }

  // The two versions alternate, so that other load hits them alike, and the median ratio counts.
  bool compare(const char* what, const std::function<void()>& plain, const std::function<void()>& ours) {
    // The clock counts the processor time of the whole process, so waiting for the disk doesn't
    // enter the ratio.
    const auto secondsOf = [](const std::function<void()>& work) {
      const std::clock_t start = std::clock();  // processor time
      work();
      return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    };
    std::vector<double> ratios;
    double seconds = 0;
    for (int round = 0; round < rounds; ++round) {
      const double plainSeconds = secondsOf(plain);
      const double ourSeconds = secondsOf(ours);
      seconds += ourSeconds;
      // Above 1 when the db layer is faster. If the plain code takes 0.10 s and ours 0.125 s, the
      // ratio is 0.8 and misses the limit.
      ratios.push_back(plainSeconds / ourSeconds);
    }
    // Puts only the median in its place and leaves the rest unsorted.
    std::ranges::nth_element(ratios, ratios.begin() + rounds / 2);
    // The rate covers all rounds: 15 times 50,000 rows in 5 seconds of our time would print 150000
    // rows/s.
    return bench::Row(fmt::format("{}, {}: speed beside plain sqlite3", table_, what), ratios[rounds / 2],
                      bench::Bound::Least, least, fmt::format("{:.0f} rows/s", rounds * count / seconds));
  }

  // The order of these members matters: the database paths are made from table_, and sqlite_ opens
  // the file that plainDatabase_ has set up.
  const std::string table_ = db::TableOf<Record>().Name;
  const std::vector<Record> records_;
  db::Database database_;
  db::Database plainDatabase_;
  Sqlite sqlite_;
};

// The emails differ, so a read by email has one match. The LL factors keep the products in 64
// bits: the last Down is 349,993,149,997.
std::vector<ClientTraffic> traffics() {
  std::vector<ClientTraffic> records(count);
  for (int i = 0; i < count; ++i)
    records[static_cast<std::size_t>(i)] = {.Id = i + 1,
                                            .InboundId = i % 7,
                                            .Enable = true,
                                            .Email = fmt::format("client-{}@example.com", i),
                                            .Up = i * 1'000'003LL,
                                            .Down = i * 7'000'003LL,
                                            .ExpiryTime = 1'800'000'000'000};
  return records;
}

// Padding keeps the generated texts at a fixed length: for 7, SubID has 16 digits and UUID ends in
// 000000000007.
std::vector<ClientRecord> clients() {
  std::vector<ClientRecord> records(count);
  for (int i = 0; i < count; ++i)
    records[static_cast<std::size_t>(i)] = {.Id = i + 1,
                                            .Email = fmt::format("client-{}@example.com", i),
                                            .SubID = fmt::format("{:016}", i),
                                            .UUID = fmt::format("00000000-0000-4000-8000-{:012}", i),
                                            .Password = "a password of some length",
                                            .Flow = "xtls-rprx-vision",
                                            .Comment = "somebody",
                                            .CreatedAt = 1'700'000'000'000};
  return records;
}

}  // namespace

int main() {
  // mkdtemp replaces the X's in this string itself, so afterwards it holds the real path.
  std::string folder = std::filesystem::temp_directory_path() / "records-XXXXXX";
  require(mkdtemp(folder.data()), "folder");
  // A single & runs the second benchmark even if the first misses a limit. Both objects are gone
  // at the end of the statement, so their databases are closed before the folder is removed.
  const bool fine =
      Bench<ClientTraffic>(folder, traffics()).Run() & Bench<ClientRecord>(folder, clients()).Run();
  std::filesystem::remove_all(folder);
  return fine ? 0 : 1;
}
