// What the panel and its maintenance commands keep: the opened database, and the way to change it.
#pragma once

#include "base/sealing.h"
#include "store/panel/settings.h"

namespace app {

struct Storage {
  // Makes or updates the schema. The environment must outlive it.
  static Result<std::unique_ptr<Storage>> Open(const ::Environment& environment, Clock clock = SystemClock);

  // Hands the work a storage whose changes are kept all together, or none of them. Nobody else writes to
  // SQLite meanwhile.
  Result<void> AllOrNothing(const std::function<Result<void>(Storage&)>& work);

  const ::Environment& Environment;
  const ::Codec Codec;
  db::Database Database;
  store::Writer Writer;
  store::Settings Settings;

 private:
  Storage(const ::Environment& environment, ::Codec codec, db::Source source, const Clock& clock);
};

}  // namespace app
