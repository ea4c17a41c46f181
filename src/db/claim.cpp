#include "db/claim.h"

#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>

#include "base/process/environment.h"
#include "base/threads/uninterruptible.h"
#include "db/database.h"
#include "db/postgres_sessions.h"

namespace db {
namespace {

using namespace std::chrono_literals;

constexpr auto longestRenewal = 5s;
constexpr auto betweenRenewals = 5s;
constexpr auto betweenLooks = 100ms;

// The lock is that of the schema.
constexpr std::string_view lock = "(hashtext('running panel'), hashtext(current_schema()))";

constexpr const char* lastStatement = "SET LOCAL idle_in_transaction_session_timeout = 0";

// The folder, as an import replaces the database file.
Result<Descriptor> lockFolder(const std::string& path) {
  Descriptor folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  // Any other failure means that the file system has no locks, which must not keep the panel from starting.
  if (::flock(folder.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
    return FailAs(Taken, "another panel is running in {}", path);
  return folder;
}

// `function` takes the lock, alone or shared.
Result<void> lockSchema(Handle& connection, const char* function) {
  const auto locked = connection.Execute(fmt::format("SELECT {}{}", function, lock));
  if (locked) return {};
  if (locked.error().Is(Unreachable)) return tl::unexpected(locked.error());
  return FailAs(Taken, "another panel is running on this PostgreSQL database: {}", locked.error().Text);
}

// Begins a transaction that shares the lock. With the keepalives, the server soon notices that a machine has
// lost power.
Result<void> begin(Handle& connection) {
  TRY(connection.Execute("BEGIN"));
  TRY(connection.Execute("SET LOCAL lock_timeout = '3s'"));
  TRY(connection.Execute("SET LOCAL tcp_keepalives_idle = 5"));
  TRY(connection.Execute("SET LOCAL tcp_keepalives_interval = 5"));
  TRY(lockSchema(connection, "pg_advisory_xact_lock_shared"));
  // This comes last, as the snapshot of a SELECT would stay until the next statement, and VACUUM could remove
  // no dead rows meanwhile.
  return connection.Execute(lastStatement);
}

// Fails with Taken unless the transaction is the only one that shares the lock.
Result<void> checkAlone(Handle& transaction) {
  TRY(transaction.Execute("SAVEPOINT alone"));
  TRY(lockSchema(transaction, "pg_advisory_xact_lock"));
  TRY(transaction.Execute("ROLLBACK TO SAVEPOINT alone"));  // shares the lock again
  return {};
}

}  // namespace

// On PostgreSQL the claim is a lock, which belongs to an open transaction, because a connection pooler may
// keep the session itself for other clients. A panel that starts needs the lock for a moment alone; then it
// shares it, so that its next transaction can begin before the last one ends, and nobody gets in between.

Result<Claim> Claim::Take(const Environment& environment, std::chrono::seconds courtesy) {
  Claim claim;
  if (!environment.IsPostgres()) {
    claim.folder_ = TRY(lockFolder(environment.GetDBFolderPath()));
    return claim;
  }
  const std::string dsn = environment.GetDBDSN();
  claim.connect_ = Postgres(dsn).Open;
  claim.isPooled_ = TRY(IsPooled(dsn));
  TRY(claim.awaitOthers(courtesy));
  TRY(claim.takeLock());
  return claim;
}

// Whoever takes the claim waits for the lock, so it does no harm to have it for a moment.
Result<void> Claim::awaitOthers(std::chrono::seconds courtesy) const {
  if (courtesy == 0s) return {};
  const auto connection = TRY(connect_());
  for (const auto begun = std::chrono::steady_clock::now();
       std::chrono::steady_clock::now() - begun < courtesy; std::this_thread::sleep_for(betweenLooks))
    if (!TRY(connection->Query<bool>(fmt::format("SELECT pg_try_advisory_xact_lock{}", lock))).at(0))
      return FailAs(Taken, "another panel is running on this PostgreSQL database");
  return {};
}

bool Claim::Watch(const Context& context) const {
  const auto isLost = [this] { return transaction_ ? HasEnded(*transaction_) : !isTaken_; };
  for (auto waited = 0ms; waited < betweenRenewals; waited += betweenLooks) {
    if (!context.Sleep(betweenLooks)) return false;
    if (isLost()) break;
  }
  return true;
}

Result<void> Claim::Keep() {
  if (!connect_) return {};
  if (transaction_ && (isPooled_ ? renew() : transaction_->Execute(lastStatement).has_value())) return {};
  transaction_.reset();
  spare_.reset();
  const auto taken = takeLock();
  isTaken_ = !taken && taken.error().Is(Taken);
  return taken;
}

Result<void> Claim::takeLock() {
  std::shared_ptr<Handle> connection = TRY(connect_());
  TRY(begin(*connection));
  TRY(checkAlone(*connection));
  transaction_ = std::move(connection);
  return {};
}

// Begins the next transaction and ends the last one, for which a pooler that is to stop would wait. Such a
// pooler doesn't begin the next one any more.
bool Claim::renew() {
  using Begun = Result<std::shared_ptr<Handle>>;
  const auto next = AwaitCall<Begun>(Context().WithTimeout(longestRenewal),
                                     [connect = connect_, connection = spare_]() mutable -> Begun {
                                       if (!connection) connection = TRY(connect());
                                       TRY(begin(*connection));
                                       return connection;
                                     });
  const bool wasHeld = transaction_->Execute("COMMIT").has_value();
  if (!wasHeld || !next || !*next) return false;
  spare_ = std::exchange(transaction_, **next);
  return true;
}

}  // namespace db
