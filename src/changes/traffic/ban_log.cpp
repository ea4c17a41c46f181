#include "changes/traffic/ban_log.h"

#include <cstring>

#include <fcntl.h>

#include "base/descriptor.h"
#include "base/logger.h"
#include "base/text.h"
#include "base/time_zone.h"

namespace changes {
namespace {

std::string lastError() { return LowerAscii(strerrordesc_np(errno)); }

// Emails come from imports and nodes too, and addresses from nodes. A line break in either would start a
// forged line, with which anybody could be banned.
std::string onOneLine(const std::string& text) {
  return std::ranges::any_of(text, [](unsigned char c) { return c < ' '; }) ? Quoted(text) : text;
}

// fail2ban reads the date in the machine's zone, and ignores lines that seem old.
Result<void> writeBanLines(const Descriptor& file, const std::string& email,
                           const std::vector<ClientIpEntry>& entries, UnixMs now) {
  std::string date = FormatTime(now, TimeZone());
  std::ranges::replace(date, '-', '/');
  std::string lines;
  for (const ClientIpEntry& entry : entries)
    lines += fmt::format("{} [LIMIT_IP] Email = {} || Disconnecting OLD IP = {} || Timestamp = {}\n", date,
                         onOneLine(email), onOneLine(entry.IP), entry.Timestamp);
  for (std::string_view rest = lines; !rest.empty();) {
    const ssize_t written = ::write(file.Get(), rest.data(), rest.size());
    if (written < 0) return Fail("{}", lastError());
    rest.remove_prefix(static_cast<std::size_t>(written));
  }
  return {};
}

}  // namespace

std::map<std::string, std::vector<std::string>> BanLog::PublishBans(
    const std::map<std::string, IpSelection>& selections, UnixMs now) {
  std::erase_if(bannedSeen_, [&](const auto& seen) { return !selections.contains(seen.first); });
  std::map<std::string, std::vector<std::string>> published;
  Descriptor file;
  for (const auto& [email, selection] : selections) {
    if (const auto fresh = selectAdvancedSinceLastBan(email, selection.Candidates); !fresh.empty()) {
      if (!file)
        file =
            Descriptor(::open(path_.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NONBLOCK, 0644));
      if (!file) {
        logger::Error("failed to open IP limit log file: {}: {}", path_, lastError());
        return {};
      }
      if (const auto written = writeBanLines(file, email, fresh, now); !written) {
        logger::Error("failed to write IP limit bans for {}: {}", email, written.error().Text);
        continue;
      }
      logger::Info("[LIMIT_IP] Client {}: Kept {} live IPs, queued {} old IPs for fail2ban", onOneLine(email),
                   selection.KeptLive, fresh.size());
      for (const ClientIpEntry& entry : fresh) published[email].push_back(entry.IP);
    }
    recordBannedSeen(email, selection.Candidates);
  }
  if (file && ::close(file.Release()) != 0)
    logger::Error("failed to close IP limit log file: {}", lastError());
  return published;
}

std::vector<ClientIpEntry> BanLog::selectAdvancedSinceLastBan(
    const std::string& email, const std::vector<ClientIpEntry>& candidates) const {
  const auto seen = bannedSeen_.find(email);
  if (seen == bannedSeen_.end()) return candidates;
  std::vector<ClientIpEntry> fresh;
  for (const ClientIpEntry& candidate : candidates)
    if (const auto last = seen->second.find(candidate.IP);
        last == seen->second.end() || candidate.Timestamp > last->second)
      fresh.push_back(candidate);
  return fresh;
}

// A candidate's time falls when it was a node's, and only this panel's older one is left.
void BanLog::recordBannedSeen(const std::string& email, const std::vector<ClientIpEntry>& candidates) {
  auto before = bannedSeen_.extract(email);
  for (const auto& [ip, time] : candidates)
    bannedSeen_[email][ip] = before ? std::max(time, before.mapped()[ip]) : time;
}

}  // namespace changes
