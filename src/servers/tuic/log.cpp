/*
 * Sets a server's tag and least level, and puts the inbound's id, and the tag if there is one,
 * before each line that goes out.
 */
#include "servers/tuic/log.h"

#include "base/text/text.h"

namespace servers::tuic {
namespace {

// Case and outer blanks don't matter: " WARN " gives Warning, and an empty name gives Info.
logger::Level parseLogLevel(std::string_view name) {
  const std::string folded = LowerAscii(Trim(name));
  if (folded == "debug") return logger::Level::Debug;
  if (folded == "warn" || folded == "warning") return logger::Level::Warning;
  return folded == "error" ? logger::Level::Error : logger::Level::Info;
}

}  // namespace

void Log::Configure(std::string tag, std::string_view level) {
  tag_ = std::move(tag);
  least_ = parseLogLevel(level);
}

void Log::write(logger::Level level, const std::string& message) const {
  const std::string suffix = tag_.empty() ? "" : fmt::format(" ({})", tag_);
  logger::Write(level, fmt::format("tuic: inbound {}{}: {}", inboundId_, suffix, message));
}

}  // namespace servers::tuic
