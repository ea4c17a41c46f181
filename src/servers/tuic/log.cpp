#include "servers/tuic/log.h"

#include "base/text.h"

namespace servers::tuic {
namespace {

constexpr std::chrono::seconds pause(30);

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

bool Log::isDue(std::string_view topic) {
  const net::Moment now = std::chrono::steady_clock::now();
  const auto written = written_.find(topic);
  if (written != written_.end() && now < written->second + pause) return false;
  written_.insert_or_assign(std::string(topic), now);
  return true;
}

}  // namespace servers::tuic
