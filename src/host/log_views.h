// The logs as the pages show them. A log that can't be read is empty.
#pragma once

#include "base/context.h"
#include "base/fields.h"
#include "base/time_zone.h"

namespace host {

// The panel's lines in the system's journal, which reaches back beyond its last start: like logger::GetLogs.
// Without a journal, one line that says so.
std::vector<std::string> GetSyslog(const Context& context, std::size_t count, std::string_view level,
                                   const std::string& program = "journalctl");

// One connection in the core's access log.
struct LogEntry {
  enum Kind : std::int64_t { Direct, Blocked, Proxied };

  std::string DateTime = "0001-01-01T00:00:00Z";
  std::string FromAddress;
  std::string ToAddress;
  std::string Inbound;
  std::string Outbound;
  std::string Email;
  std::int64_t Event = Direct;

  static std::span<const Field> Fields();
};

// The outbounds by which a connection counts as direct or as blocked.
struct LogOutboundTags {
  std::vector<std::string> Direct;
  std::vector<std::string> Blocked;
};
LogOutboundTags GetDefaultLogOutboundTags();  // of the built-in template

struct AccessLogQuery {
  std::size_t Count = 0;
  std::string Filter;  // a text that the line must hold
  bool ShowDirect = true;
  bool ShowBlocked = true;
  bool ShowProxy = true;
  LogOutboundTags Tags = GetDefaultLogOutboundTags();
  TimeZone Zone;  // in which the core writes its times
};

// The last entries that fit, oldest first, without the panel's own calls of the core.
std::vector<LogEntry> GetXrayLogs(const std::string& path, const AccessLogQuery& query);

}  // namespace host
