// The lowest wing, on which the panel and its maintenance commands stand: the database, its writer and the
// settings, with the environment and the clocks that all other wings use.
#pragma once

#include "base/process/environment.h"
#include "base/secrets/sealing.h"
#include "base/time/time.h"
#include "db/disk_reserve.h"
#include "store/panel/settings.h"

namespace wiring {

struct Storage {
  // Opens the database that the environment names, and creates or updates its schema. The environment must
  // outlive the storage.
  static Result<std::unique_ptr<Storage>> Open(const ::Environment& environment);

  // Unlike Open, doesn't create or update the schema. Without `present`, the clock is always right.
  Storage(const ::Environment& environment, ::Codec codec, db::Source source, Clock clock,
          PresentClock present = {});

  // Calls `work` with a storage whose writes all belong to one transaction: they are kept together or not at
  // all. No other process writes to SQLite meanwhile.
  Result<void> AllOrNothing(const std::function<Result<void>(Storage&)>& work);

  const ::Environment& Environment;
  const Clock Now;
  const PresentClock GetPresent;  // for what can't be taken back
  const ::Codec Codec;
  db::Database Database;
  db::DiskReserve Reserve;
  store::Writer Writer;
  store::Settings Settings;
};

}  // namespace wiring
