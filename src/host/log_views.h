// Reads logs for the pages.
#pragma once

#include "base/json/fields.h"
#include "base/threads/context.h"
#include "base/time/time_zone.h"

namespace host {

// Like logger::GetLogs, but reads the system journal, which also covers earlier runs of the panel. If the
// journal is unavailable, returns one line that says so.
std::vector<std::string> GetSyslog(const Context& context, std::size_t count, std::string_view level,
                                   const std::string& program = "journalctl");

// Returns up to `count` lines about AmneziaWG from the panel's log, newest first. They must also contain
// `filter`, in any letter case.
std::vector<std::string> GetAmneziaWGEvents(std::size_t count, std::string_view filter);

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

// Returns the tags of the built-in template.
LogOutboundTags GetDefaultLogOutboundTags();

struct AccessLogQuery {
  std::size_t Count = 0;
  std::string Filter;  // a substring that the line must contain
  bool ShowDirect = true;
  bool ShowBlocked = true;
  bool ShowProxy = true;
  LogOutboundTags Tags = GetDefaultLogOutboundTags();
  TimeZone Zone;  // in which the core writes its times
};

// Returns the last `query.Count` matching connections, oldest first, without the panel's own calls to the
// core's API. Reads the whole file; returns an empty list if it can't.
std::vector<LogEntry> GetXrayLogs(const std::string& path, const AccessLogQuery& query);

}  // namespace host
