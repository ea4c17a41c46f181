#include "core/program/document_run.h"

#include <filesystem>

#include <sys/stat.h>

#include "base/files/files.h"
#include "base/text/text.h"

namespace core {
namespace {

constexpr const char* input = "stdin:";  // as the core calls it

std::string stamp(const std::string& path) {
  struct stat about {};
  if (stat(path.c_str(), &about) != 0) return "-";
  return fmt::format("{}:{}:{}:{}.{}", path, about.st_ino, about.st_size, about.st_mtim.tv_sec,
                     about.st_mtim.tv_nsec);
}

}  // namespace

Result<DocumentRun> RunOnDocument(const Context& context, const Environment& environment,
                                  const std::string& document, std::vector<std::string> arguments) {
  // In memory: it holds keys, and the disk may be full.
  const Descriptor output = TRY(FileInMemory());
  const std::string path = fmt::format("/proc/self/fd/{}", output.Get());
  for (std::string& argument : arguments)
    if (argument == "OUTPUT") argument = path;
  arguments.push_back(input);
  Command command = CoreCommand(environment, std::move(arguments));
  command.Input = document;
  command.Descriptors = {output.Get()};
  Finished finished = TRY(RunCommand(context, command));
  return DocumentRun{std::move(finished), ReadFile(path).value_or("")};
}

Error RefusalIn(const DocumentRun& run) {
  std::string reason;
  for (const std::string& line : Split(run.Answer.Errors + "\n" + run.Answer.Output, '\n')) {
    const bool crash = line.starts_with("panic: ") || line.starts_with("fatal error: ");
    const bool logged = line.contains(" [Warning] ") || line.contains(" [Info] ");
    if (!crash && (logged || !LowerAscii(line).contains("failed to"))) continue;
    reason = Trim(line);
    break;
  }
  if (reason.empty()) reason = run.Answer.Describe();
  for (const std::string& noise :
       {std::string("failed to load config: "), fmt::format("[{}] > ", input), fmt::format("{} > ", input)})
    if (const std::size_t at = reason.find(noise); at != reason.npos) reason.erase(at, noise.size());
  return {reason, {&RefusedByCore}};
}

bool WasCutShort(const Error& refusal) {
  return std::ranges::any_of(
      std::initializer_list<std::string_view>{
          "signal: ", "fatal error: runtime: ", "runtime: failed to create new OS thread"},
      [&](std::string_view words) { return refusal.Text.starts_with(words); });
}

bool IsLasting(const Error& refusal) {
  const std::string text = LowerAscii(refusal.Text);
  return !WasCutShort(refusal) && !text.contains("no such file") && !text.contains("permission denied");
}

std::string CoreStamp(const Environment& environment) {
  std::vector<std::string> stamps = {stamp(GetBinaryPath(environment))};
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(GeodataFolder(environment), error))
    if (LowerAscii(entry.path().string()).ends_with(".dat")) stamps.push_back(stamp(entry.path()));
  std::ranges::sort(stamps);
  return Join(stamps, "\n");
}

}  // namespace core
