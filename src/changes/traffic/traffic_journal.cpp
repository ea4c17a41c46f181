#include "changes/traffic/traffic_journal.h"

#include <filesystem>

#include "base/files.h"

namespace changes {

Result<void> TrafficJournal::write(const std::string& id, const std::string& text) const {
  TRY(MakeFolder(folder_));
  return WriteFile(pathOf(id), text, 0600);
}

Result<std::string> TrafficJournal::read(const std::string& id) const { return ReadFile(pathOf(id)); }

Result<std::vector<std::string>> TrafficJournal::List() const {
  std::error_code error;
  std::vector<std::string> ids;
  for (const auto& entry : std::filesystem::directory_iterator(folder_, error))
    if (entry.path().extension() == ".json") ids.push_back(entry.path().stem());
  if (error && error != std::errc::no_such_file_or_directory)
    return Fail("list {}: {}", folder_, error.message());
  return ids;
}

Result<void> TrafficJournal::Remove(const std::string& id) const {
  std::error_code error;
  std::filesystem::remove(pathOf(id), error);
  return error ? Fail("remove {}: {}", pathOf(id), error.message()) : Result<void>();
}

Result<void> TrafficJournal::Clear() const {
  std::error_code error;
  std::filesystem::remove_all(folder_, error);
  return error ? Fail("remove {}: {}", folder_, error.message()) : Result<void>();
}

}  // namespace changes
