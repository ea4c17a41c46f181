#include "changes/traffic/ban_log.h"

#include <cstring>

#include <fcntl.h>

#include "base/files/descriptor.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/time/time.h"
#include "base/time/time_zone.h"

namespace changes {
namespace {

constexpr std::chrono::minutes banTime(1);  // as in the jail that comes with the panel

std::string lastError() { return LowerAscii(strerrordesc_np(errno)); }

// Emails come from imports and nodes too, and addresses from nodes. A line break in either would start a
// forged line, with which anybody could be banned.
std::string onOneLine(const std::string& text) {
  return std::ranges::any_of(text, [](unsigned char c) { return c < ' '; }) ? Quoted(text) : text;
}

// fail2ban reads the date in the machine's zone, and ignores lines that seem old.
std::string banLine(const Ban& ban, UnixMs now) {
  std::string date = FormatTime(now, TimeZone());
  std::ranges::replace(date, '-', '/');
  return fmt::format("{} [LIMIT_IP] Email = {} || Disconnecting OLD IP = {} || Timestamp = {}\n", date,
                     onOneLine(ban.Email), onOneLine(ban.Address), ban.LastSeen);
}

Result<void> append(const std::string& path, const std::string& lines) {
  Descriptor file(::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NONBLOCK, 0644));
  if (!file) return Fail("{}", lastError());
  for (std::string_view rest = lines; !rest.empty();) {
    const ssize_t written = ::write(file.Get(), rest.data(), rest.size());
    if (written < 0) return Fail("{}", lastError());
    rest.remove_prefix(static_cast<std::size_t>(written));
  }
  if (::close(file.Release()) != 0) return Fail("{}", lastError());
  return {};
}

}  // namespace

void BanLog::Publish(const std::vector<Ban>& bans, UnixMs now) {
  std::erase_if(published_, [&](const auto& one) { return !IsRecent(now, one.second, banTime); });
  std::string lines;
  auto published = published_;
  for (const Ban& ban : bans)
    if (published.emplace(std::pair(ban.Email, ban.Address), now).second) lines += banLine(ban, now);
  if (lines.empty()) return;
  if (const auto written = append(path_, lines); !written)
    return logger::Error("failed to write the IP limit log {}: {}", path_, written.error().Text);
  published_ = std::move(published);
}

}  // namespace changes
