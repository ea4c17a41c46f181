#include "host/upkeep/replacement.h"

#include <cstring>
#include <filesystem>

#include <unistd.h>

#include "base/files/files.h"
#include "base/logging/logger.h"

namespace host {
namespace {

namespace fs = std::filesystem;

constexpr const char* earlierSuffix = ".earlier";

Result<void> replaceFile(const std::string& from, const std::string& to) {
  if (::rename(from.c_str(), to.c_str()) != 0) return Fail("rename to {}: {}", to, std::strerror(errno));
  return {};
}

// Not every file system has hard links. An interrupted copy must not pass for the earlier file.
Result<void> keep(const std::string& path, const std::string& copy) {
  std::error_code error;
  fs::create_hard_link(path, copy, error);
  if (!error) return {};
  const std::string part = copy + ".part";
  fs::copy_file(path, part, error);
  if (!error) fs::last_write_time(part, fs::last_write_time(path, error), error);
  if (error) return Fail("copy {}: {}", path, error.message());
  return replaceFile(part, copy);
}

Result<void> putBack(const fs::path& staging) {
  std::error_code unreadable;
  for (const auto& file : fs::directory_iterator(staging, unreadable)) {
    if (file.path().extension() != earlierSuffix) continue;
    const std::string path = staging.parent_path() / file.path().stem();
    TRY(replaceFile(file.path(), path));
    logger::Warning("an update was interrupted, so the previous {} is back", path);
  }
  return {};
}

}  // namespace

Result<void> Replacement::Install(const std::string& from, const std::string& to) {
  File file{.Path = to};
  if (earlier_ && Exists(to)) {
    file.Earlier = folder_ + "/" + fs::path(to).filename().string() + earlierSuffix;
    TRY(keep(to, file.Earlier));
  }
  TRY(replaceFile(from, to));
  files_.push_back(std::move(file));
  return {};
}

// The old process keeps its replaced files, so it is stopped only by the restart, after the core has accepted
// the configuration with the new ones.
Result<void> Replacement::Restart(std::string_view what) {
  const Result<void> started = core_.Restart();
  if (started || !earlier_) return started;
  if (const Result<void> back = goBack(); !back)
    return Fail("{}; going back to the previous {} failed: {}", started.error().Text, what,
                back.error().Text);
  return Fail("{}; the previous {} was kept", started.error().Text, what);
}

Result<void> Replacement::goBack() {
  for (const File& file : files_) {
    if (!file.Earlier.empty()) TRY(replaceFile(file.Earlier, file.Path));
    else if (::unlink(file.Path.c_str()) != 0) return Fail("remove {}: {}", file.Path, std::strerror(errno));
  }
  // What runs after a failed start may have begun with the new files and a part of the configuration.
  if (core_.Running() != earlier_) return core_.Restart();
  std::ignore = core_.Reconcile();  // clears the refusal from the status
  return {};
}

void RemoveInterruptedReplacements(const std::string& parent, const std::string& prefix) {
  std::error_code missing;
  for (const auto& entry : fs::directory_iterator(parent, missing)) {
    if (!entry.path().filename().string().starts_with(prefix)) continue;
    if (const auto back = putBack(entry.path()); !back)
      return logger::Error("the previous file is still in {}: {}", entry.path().string(), back.error().Text);
  }
  PrivateFolder::RemoveAllIn(parent, prefix);
}

}  // namespace host
