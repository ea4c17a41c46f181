#include "changes/traffic/traffic_journal.h"

#include <filesystem>

#include "base/files.h"

namespace changes {

std::span<const Field> CountedTraffic::Fields() {
  static constexpr Field fields[] = {Key<&CountedTraffic::ID>("id"),
                                     Nested<&CountedTraffic::Deltas>("deltas")};
  return fields;
}

Result<void> TrafficJournal::Store(const CountedTraffic& batch) const {
  TRY(MakeFolder(folder_));
  return WriteFile(pathOf(batch), ToJson(batch).Text, 0600);
}

Result<void> TrafficJournal::Replay(const std::function<Result<void>(const CountedTraffic&)>& charge) const {
  namespace fs = std::filesystem;
  std::error_code error;
  std::vector<fs::path> files;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder_, error))
    if (entry.path().extension() == ".json") files.push_back(entry.path());
  if (error == std::errc::no_such_file_or_directory) return {};
  if (error) return Fail("list {}: {}", folder_, error.message());

  for (const fs::path& file : files) {
    const auto batch = FromJson<CountedTraffic>(TRY(ReadFile(file)));
    if (!batch) return Wrap(batch.error(), "traffic journal {}", file.filename().string());
    if (file != pathOf(*batch)) return Fail("traffic journal batch ID mismatch");
    TRY(charge(*batch));
    if (!fs::remove(file, error) || error) return Fail("remove {}: {}", file.string(), error.message());
  }
  return {};
}

Result<void> TrafficJournal::Clear() const {
  std::error_code error;
  std::filesystem::remove_all(folder_, error);
  return error ? Fail("remove {}: {}", folder_, error.message()) : Result<void>();
}

}  // namespace changes
