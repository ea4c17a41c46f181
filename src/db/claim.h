// A panel's claim to be the only one on its database.
//
// Other programs may use the database meanwhile, such as the maintenance commands, which take no claim.
#pragma once

#include <functional>
#include <memory>

#include "base/files/descriptor.h"
#include "base/threads/context.h"
#include "db/handle.h"

class Environment;

namespace db {

// Another panel has the claim.
inline constexpr ErrorKind Taken;

class Claim {
 public:
  // Claims the existing database that the environment variables select; on SQLite its whole folder. Fails if
  // another panel has it. On PostgreSQL it waits up to 3 s for that panel to end, because the server may not
  // have noticed yet that it was killed.
  //
  // On PostgreSQL it also fails if another panel takes the claim within `courtesy`. That is for a panel that
  // was refused before: while the server restarts, nobody has the claim, and who had it comes first.
  //
  // The claim ends with this object and with the process.
  static Result<Claim> Take(const Environment& environment, std::chrono::seconds courtesy = {});

  // Waits until Keep is due: for some seconds, or until the server ends the claim's connection. Returns false
  // once the context has ended.
  bool Watch(const Context& context) const;

  // Takes the claim again if it was lost, as when the PostgreSQL server has restarted. Call it whenever Watch
  // says so, as a connection pooler can't stop in between. Fails with Taken if another panel has it by now.
  // Until then both write: the claim is there to refuse a second panel at its start, not to guard each write.
  Result<void> Keep();

 private:
  Result<void> awaitOthers(std::chrono::seconds courtesy) const;
  Result<void> takeLock();
  bool renew();

  Descriptor folder_;
  std::function<Result<std::unique_ptr<Handle>>()> connect_;  // empty on SQLite
  bool isPooled_ = false;
  bool isTaken_ = false;  // by another panel, when this one tried last
  std::shared_ptr<Handle> transaction_;
  std::shared_ptr<Handle> spare_;  // the connection of the transaction before
};

}  // namespace db
