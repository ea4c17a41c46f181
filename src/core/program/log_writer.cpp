#include "core/program/log_writer.h"

#include <ctime>
#include <filesystem>

#include <fmt/chrono.h>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "base/text/text.h"
#include "core/program/log_section.h"

namespace core {
namespace {

constexpr std::size_t reportsKept = 10;

bool beginsCrash(std::string_view line) {
  return line.starts_with("panic: ") || line.starts_with("fatal error: ");
}

bool tellsOfStatusOne(std::string_view line) {
  constexpr std::string_view words = "exit status 1";
  const std::size_t at = LowerAscii(line).find(words);
  return at != line.npos && line.find_first_of("0123456789", at + words.size()) != at + words.size();
}

// "2024/01/31 23:59:59.123456 [Warning] message"
struct CoreLine {
  std::string_view Level;
  std::string_view Message;
};

std::optional<CoreLine> split(std::string_view line) {
  if (!BeginsWithTime(line) || !line.substr(TimeLength).starts_with('[')) return std::nullopt;
  line.remove_prefix(TimeLength + 1);
  const std::size_t end = line.find(']');
  if (end == 0 || end == line.npos || end + 2 >= line.size() || line[end + 1] != ' ') return std::nullopt;
  return CoreLine{line.substr(0, end), line.substr(end + 2)};
}

struct Entry {
  logger::Level Level;
  std::string_view Text;
};

Entry entryFor(std::string_view line, const std::optional<CoreLine>& parts) {
  const std::string_view text = parts ? parts->Message : line;
  const std::string lower = LowerAscii(text);
  if (lower.contains("tls handshake error") || lower.contains("connection ends"))
    return {logger::Level::Debug, text};
  if (lower.contains("failed")) return {logger::Level::Error, text};
  if (!parts) return {logger::Level::Debug, line};
  if (parts->Level == "Error") return {logger::Level::Error, text};
  if (parts->Level == "Warning") return {logger::Level::Warning, text};
  if (parts->Level == "Info") return {logger::Level::Info, text};
  return {logger::Level::Debug, parts->Level == "Debug" ? text : line};
}

// The names contain the time, so sorting them puts the oldest first.
void pruneOldCrashReports(const std::string& folder, std::size_t keep) {
  std::vector<std::filesystem::path> reports;
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator(folder, ignored)) {
    const std::string name = entry.path().filename().string();
    if (!entry.is_directory(ignored) && name.starts_with("core_crash_") && name.ends_with(".log"))
      reports.push_back(entry.path());
  }
  std::ranges::sort(reports);
  for (std::size_t i = 0; i + keep < reports.size(); ++i) std::filesystem::remove(reports[i], ignored);
}

}  // namespace

void LogWriter::Write(std::string_view line) {
  if (crash_.empty() && !beginsCrash(line)) return log(Trim(line));
  if (crash_.empty()) lastLine_.Set(Trim(line));
  crash_.append(line).append("\n");
}

void LogWriter::WriteAccess(std::string_view line) {
  const Entry entry = entryFor(line, std::nullopt);
  logger::Write(entry.Level, fmt::format("XRAY: {}", entry.Text));
}

void LogWriter::log(const std::string& line) {
  if (line.empty() || tellsOfStatusOne(line)) return;
  const auto parts = split(line);
  if (crash_.empty()) lastLine_.Set(parts ? "" : line);
  const Entry entry = entryFor(line, parts);
  if (reports_.empty()) return logger::Debug("XRAY on trial: {}", entry.Text);
  logger::Write(entry.Level, fmt::format("XRAY: {}", entry.Text));
}

void LogWriter::Flush() {
  if (crash_.empty()) return;
  logger::Debug("Core crash detected:\n{}", crash_);
  if (const auto written = reports_.empty() ? Result<void>() : report(); !written)
    logger::Error("Unable to write crash report: {}", written.error().Text);
  crash_.clear();
}

Result<void> LogWriter::report() const {
  TRY(MakeFolder(reports_));
  pruneOldCrashReports(reports_, reportsKept - 1);
  const std::string name = fmt::format("core_crash_{:%Y%m%d_%H%M%S}_{}.log",
                                       fmt::localtime(std::time(nullptr)), RandomLowerText(8));
  return WriteFile(reports_ + "/" + name, crash_, 0640);
}

}  // namespace core
