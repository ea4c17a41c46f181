#include "core/program/core_logs.h"

#include "base/text/text.h"

namespace core {
namespace {

void forEachLine(std::string_view lines, const std::function<void(std::string_view)>& use) {
  while (!lines.empty()) {
    const std::size_t end = lines.find('\n');
    use(lines.substr(0, end));
    lines.remove_prefix(end + 1);
  }
}

}  // namespace

Result<std::unique_ptr<CoreLogs>> CoreLogs::Open(std::string_view section) {
  if (!section.empty()) TRY(CheckJson(section));
  const LogSection asked(section);
  std::unique_ptr<CoreLogs> logs(new CoreLogs);
  if (!asked.Mask.empty()) {
    logs->mask_ = AddressMask::Read(asked.Mask);
    if (!logs->mask_) return Fail("no mask for addresses: {}", Quoted(asked.Mask));
  }
  logs->access_ = asked.Access;
  logs->error_ = asked.Error;
  logs->section_ = asked.ForCore();
  return logs;
}

void CoreLogs::Begin(Hooks hooks) {
  hooks_ = std::move(hooks);
  if (access_.Is == LogTarget::File) accessCopy_ = copyToFile(access_.Path, hooks_.Shown);
  if (access_.Is == LogTarget::Console)
    accessCopy_ = std::make_unique<LogCopy>([this](std::string_view lines) {
      forEachLine(lines, [&](std::string_view line) { hooks_.Console(masked(hooks_.Shown(line))); });
    });
  if (error_.Is == LogTarget::File)
    errorCopy_ = copyToFile(error_.Path, [](std::string_view line) { return std::string(line); });
  begun_.count_down();
}

std::unique_ptr<LogCopy> CoreLogs::copyToFile(
    const std::string& path, const std::function<std::string(std::string_view line)>& shown) const {
  return std::make_unique<LogCopy>(
      [this, shown, file = std::make_shared<SharedLogFile>(path)](std::string_view lines) {
        std::string written;
        forEachLine(lines, [&](std::string_view line) { written.append(masked(shown(line))).append("\n"); });
        file->Append(written);
      });
}

void CoreLogs::Take(std::string_view record) {
  begun_.wait();
  if (record.ends_with('\n')) record.remove_suffix(1);
  const bool isLogged = BeginsWithTime(record);
  const bool isAccess = isLogged && !record.substr(TimeLength).starts_with('[');  // as "[Warning]" begins
  if (isAccess) hooks_.Accessed(record);
  LogCopy* const copy = isAccess ? accessCopy_.get() : isLogged ? errorCopy_.get() : nullptr;
  if (copy) copy->Add(OneLine(record) + "\n");
  else if (!isAccess) hooks_.Output(masked(OneLine(record)));
}

std::string CoreLogs::masked(std::string_view line) const {
  return mask_ ? mask_->Apply(line) : std::string(line);
}

}  // namespace core
