#include "host/upkeep/replacement.h"

#include <cstring>

#include <unistd.h>

namespace host {
namespace {

namespace fs = std::filesystem;

// Not every file system has hard links.
Result<void> keep(const std::string& path, const std::string& copy) {
  std::error_code error;
  fs::create_hard_link(path, copy, error);
  if (!error) return {};
  fs::copy_file(path, copy, error);
  if (!error) fs::last_write_time(copy, fs::last_write_time(path, error), error);
  if (error) return Fail("copy {}: {}", path, error.message());
  return {};
}

Result<void> replaceFile(const std::string& from, const std::string& to) {
  if (::rename(from.c_str(), to.c_str()) != 0) return Fail("rename to {}: {}", to, std::strerror(errno));
  return {};
}

}  // namespace

Result<void> Replacement::Install(const std::string& from, const std::string& to) {
  File file{.Path = to};
  if (std::error_code error; earlier_ && fs::exists(to, error)) {
    file.Earlier = folder_ + "/" + fs::path(to).filename().string() + ".earlier";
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

}  // namespace host
