#include "wiring/storage.h"

#include <filesystem>

#include "base/time/timekeeper.h"
#include "store/schema/init.h"

namespace wiring {

Storage::Storage(const ::Environment& environment, ::Codec codec, db::Source source, Clock clock,
                 PresentClock present)
    : Environment(environment),
      Now(std::move(clock)),
      GetPresent(present ? std::move(present) : PresentClock(Now)),
      Codec(std::move(codec)),
      Database(std::move(source)),
      Reserve(Database, environment.GetDBFolderPath()),
      Writer(Database, GetPresent),
      Settings(Database, Writer, Codec, environment) {}

Result<std::unique_ptr<Storage>> Storage::Open(const ::Environment& environment) {
  auto codec = TRY(Wrap(::Codec::FromEnvironment(environment), "Error initializing node-token encryption"));
  const auto source = TRY(Wrap(store::FindDatabase(environment), "Error initializing database"));
  const auto keeper = std::make_shared<Timekeeper>(environment.GetDBFolderPath() + "/clock");
  // Earlier versions kept this file for a full disk, on which the database now needs the room for its update.
  std::error_code ignored;
  std::filesystem::remove(environment.GetDBFolderPath() + "/disk-reserve", ignored);
  auto storage = std::make_unique<Storage>(environment, std::move(codec), source, SystemClock,
                                           [keeper] { return keeper->Look(); });
  TRY(Wrap(store::InitDB(storage->Database), "Error initializing database"));
  return storage;
}

Result<void> Storage::AllOrNothing(const std::function<Result<void>(Storage&)>& work) {
  return Writer.Run([&](store::Write& write) {
    Storage part(
        Environment, Codec, db::Within(write), [now = write.Now] { return now; },
        [present = write.Present] { return present; });
    return work(part);
  });
}

}  // namespace wiring
