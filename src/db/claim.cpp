#include "db/claim.h"

#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>

#include "base/process/environment.h"
#include "db/database.h"

namespace db {
namespace {

constexpr const char* lastStatement = "SET LOCAL idle_in_transaction_session_timeout = 0";

// The folder, as an import replaces the database file.
Result<Descriptor> lockFolder(const std::string& path) {
  Descriptor folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  // Any other failure means that the file system has no locks, which must not keep the panel from starting.
  if (::flock(folder.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
    return FailAs(Taken, "another panel is running in {}", path);
  return folder;
}

// The lock belongs to a transaction that stays open, because a connection pooler may keep the session itself
// for other clients. With the keepalives, the server soon notices that a machine has lost power.
Result<std::unique_ptr<Handle>> lockSchema(std::unique_ptr<Handle> connection) {
  TRY(connection->Execute("BEGIN"));
  TRY(connection->Execute("SET LOCAL lock_timeout = '3s'"));
  TRY(connection->Execute("SET LOCAL tcp_keepalives_idle = 5"));
  TRY(connection->Execute("SET LOCAL tcp_keepalives_interval = 5"));
  const auto locked = connection->Execute(
      "SELECT pg_advisory_xact_lock(hashtext('running panel'), hashtext(current_schema()))");
  if (!locked && locked.error().Is(Unreachable)) return tl::unexpected(locked.error());
  if (!locked)
    return FailAs(Taken, "another panel is running on this PostgreSQL database: {}", locked.error().Text);
  // This comes last, as the snapshot of a SELECT would stay until the next statement, and VACUUM could remove
  // no dead rows meanwhile.
  TRY(connection->Execute(lastStatement));
  return connection;
}

}  // namespace

Result<Claim> Claim::Take(const Environment& environment) {
  Claim claim;
  if (!environment.IsPostgres()) {
    claim.folder_ = TRY(lockFolder(environment.GetDBFolderPath()));
    return claim;
  }
  claim.connect_ = Postgres(environment.GetDBDSN()).Open;
  claim.transaction_ = TRY(lockSchema(TRY(claim.connect_())));
  return claim;
}

Result<void> Claim::Keep() {
  if (!connect_ || (transaction_ && transaction_->Execute(lastStatement))) return {};
  transaction_.reset();
  transaction_ = TRY(lockSchema(TRY(connect_())));
  return {};
}

}  // namespace db
