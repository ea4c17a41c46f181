/*
 * Creates, empties and rotates the logs of the IP limit, and empties those of Xray. ClearLogs does
 * it at once and whatever the size, while PruneXrayLogs touches only Xray's logs that have grown
 * too large. Failures are logged as warnings and don't stop the remaining steps.
 */
#include "host/log_files.h"

#include <cstring>
#include <filesystem>

#include <fcntl.h>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/program/executable.h"

namespace host {
namespace {

namespace fs = std::filesystem;

// 64 MiB, or 67,108,864 bytes. A log of exactly this size is still kept.
constexpr std::uintmax_t largestXrayLog = 64 << 20;

Result<void> ensureFileExists(const std::string& path) {
  std::error_code error;
  fs::create_directories(fs::path(path).parent_path(), error);
  if (error) return Fail("{}", LowerAscii(error.message()));
  // Opened without O_TRUNC, so an existing log keeps its content.
  if (Descriptor(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644))) return {};
  return Fail("{}", LowerAscii(strerrordesc_np(errno)));
}

void emptyLog(const std::string& path) {
  std::error_code error;
  // Shortens the file in place instead of replacing it, so a process that has it open goes on
  // writing to the same file.
  fs::resize_file(path, 0, error);
  if (error) logger::Warning("Failed to truncate log file: {} - {}", path, LowerAscii(error.message()));
}

// After a failure both logs are unchanged.
void rotate(const std::string& path, const std::string& previous) {
  const auto copy = NewFile::Create(previous);
  if (!copy)
    return logger::Warning("Failed to open previous log file for writing: {} - {}", previous,
                           copy.error().Text);
  const auto lines = ReadFile(path);
  if (!lines)
    return logger::Warning("Failed to open current log file for reading: {} - {}", path, lines.error().Text);
  auto copied = (*copy)->Write(*lines);
  if (copied) copied = (*copy)->Commit();
  if (!copied)
    return logger::Warning("Failed to copy log file: {} to {} - {}", path, previous, copied.error().Text);
  // Must stay last: until the copy is committed, the current log is the only place with these
  // lines.
  emptyLog(path);
}

// Leaves alone what is no regular file, such as /dev/stdout.
void truncateXrayLog(const std::string& path, std::uintmax_t limit) {
  std::error_code error;
  if (path.empty() || path == "none") return;
  const fs::file_status status = fs::status(path, error);
  // A missing file has a known status too, so it ends here without a warning. If the status can't
  // be determined, file_size below fails as well and gives the error for the warning.
  if (fs::status_known(status) && !fs::is_regular_file(status)) return;
  const std::uintmax_t size = fs::file_size(path, error);
  if (error) return logger::Warning("Failed to stat Xray log: {} - {}", path, LowerAscii(error.message()));
  // With a limit of 0, any log that isn't empty is emptied. If nothing is resized, error is still
  // clear from file_size.
  if (size > limit) fs::resize_file(path, 0, error);
  if (error) logger::Warning("Failed to truncate Xray log: {} - {}", path, LowerAscii(error.message()));
}

void truncateXrayLogs(const Environment& environment, std::uintmax_t limit) {
  if (!Exists(core::GetConfigPath(environment))) return;  // no core has run yet
  // A path that can't be found out becomes empty, which truncateXrayLog skips.
  truncateXrayLog(core::GetAccessLogPath(environment).value_or(""), limit);
  truncateXrayLog(core::GetErrorLogPath(environment).value_or(""), limit);
}

}  // namespace

void ClearLogs(const Environment& environment) {
  // Comes first, as emptying and rotating would warn about files that don't exist yet.
  EnsureIpLimitLogs(environment);
  emptyLog(core::GetIPLimitLogPath(environment));
  // Overwrites the previous log, so the banned lines survive one clearing and are gone after the
  // second. The log emptied above is not kept at all.
  rotate(core::GetIPLimitBannedLogPath(environment), core::GetIPLimitBannedPrevLogPath(environment));
  truncateXrayLogs(environment, 0);
}

void PruneXrayLogs(const Environment& environment) { truncateXrayLogs(environment, largestXrayLog); }

void EnsureIpLimitLogs(const Environment& environment) {
  // A failure with one path doesn't keep the others from being created.
  for (const std::string& path :
       {core::GetIPLimitLogPath(environment), core::GetIPLimitBannedLogPath(environment),
        core::GetIPLimitBannedPrevLogPath(environment)})
    if (const auto ensured = ensureFileExists(path); !ensured)
      logger::Warning("Failed to ensure log file exists: {} - {}", path, ensured.error().Text);
}

}  // namespace host
