/*
 * Turns log text into the lists that the pages show. For the core's access log, GetXrayLogs lets
 * lastWantedLines filter the file while reading and keep only its end; entryOf then splits each
 * kept line into fields, and kindOf decides its event from the outbound's tag. GetSyslog and
 * GetAmneziaWGEvents instead filter lines that a journal program or the panel's logger hands over.
 * Nothing is kept between calls, so each call reads its source again.
 */
#include "host/log_views.h"

#include <deque>
#include <filesystem>
#include <fstream>
#include <ranges>

#include "base/logging/logger.h"
#include "base/process/child_process.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "core/config/own_outbounds.h"
#include "core/connections/visits.h"
#include "model/panel/xray_template.h"

namespace host {
namespace {

constexpr std::size_t mostScannedLines = 10'000;
constexpr std::chrono::seconds journalPatience(10);
// In bytes. A longer line makes getline fail before the end of the file, and lastWantedLines then
// returns nothing at all.
constexpr std::size_t longestLine = 64 << 10;

// "2025/01/02 03:04:05 WARNING - text". Other lines, as those of a crash, count as errors.
logger::Level levelOf(std::string_view line) {
  // The level is the third word, after date and time. A line with fewer words yields "" and so an
  // error, which passes whatever level was asked for.
  const auto words = WordsOf(line);
  return logger::ParseLevel(words.size() > 2 ? words[2] : "").value_or(logger::Level::Error);
}

// Whether the text has a digit wherever the pattern has "0", and equals the pattern elsewhere.
bool looksLike(std::string_view text, std::string_view pattern) {
  // Texts of different lengths are never equal, so the pattern also fixes the length.
  return std::ranges::equal(text, pattern,
                            [](char c, char like) { return like == '0' ? c >= '0' && c <= '9' : c == like; });
}

// "2025/01/02" and "03:04:05.123456" as RFC 3339.
std::optional<std::string> parseTime(std::string_view date, std::string_view time, const TimeZone& zone) {
  // The fraction may have up to six digits or be absent, so the pattern is cut to the length of
  // the time: "03:04:05.12" is held against "00:00:00.00".
  constexpr std::string_view longest = "00:00:00.000000";
  constexpr std::size_t dot = longest.find('.');
  if (!looksLike(date, "0000/00/00") || time.size() < dot || !looksLike(time, longest.substr(0, time.size())))
    return std::nullopt;
  // The result is used unchecked, because looksLike has left only digits in these places.
  const auto number = [](std::string_view digits) { return static_cast<int>(*ParseInteger(digits)); };
  const CivilTime civil{number(date.substr(0, 4)), number(date.substr(5, 2)), number(date.substr(8, 2)),
                        number(time.substr(0, 2)), number(time.substr(3, 2)), number(time.substr(6, 2))};
  // The pattern admits any digits, so "2025/02/30" or hour 24 is refused only here.
  const auto day = std::chrono::year(civil.Year) / civil.Month / civil.Day;
  if (!day.ok() || civil.Hour > 23 || civil.Minute > 59 || civil.Second > 59) return std::nullopt;

  // Trailing zeros go: ".120000" becomes ".12", and ".000000" becomes empty, as npos + 1 is 0. The
  // rest is inserted at 10 + 1 + 8 = 19, right behind the seconds and before the zone.
  std::string_view fraction = time.substr(dot);
  fraction = fraction.substr(0, fraction.find_last_not_of(".0") + 1);
  return FormatRfc3339(zone.Moment(civil), zone).insert(date.size() + 1 + dot, fraction);
}

std::string_view withoutSlashes(std::string_view address) {
  return address.substr(std::min(address.find_first_not_of('/'), address.size()));
}

// The core also logs connections that it has rejected, and others of its own.
LogEntry entryOf(std::string_view line, const TimeZone& zone) {
  const auto words = WordsOf(line);
  LogEntry entry;
  // A line without a readable time keeps the default one, year 1.
  if (words.size() >= 2) entry.DateTime = parseTime(words[0], words[1], zone).value_or(entry.DateTime);
  if (words.size() >= 4 && words[2] == "from") entry.FromAddress = withoutSlashes(words[3]);
  const auto read = core::ReadAccessLine(line);
  if (!read) return entry;
  entry.ToAddress = withoutSlashes(read->Site);
  entry.Inbound = read->InboundTag;
  entry.Outbound = core::OperatorsTag(read->OutboundTag);
  entry.Email = read->Name;
  return entry;
}

// Tags match as endings, so with "direct" among the direct tags, "x-direct" is direct too. Direct
// is tested first and wins if both lists match; what matches neither, such as an empty tag, is
// proxied.
LogEntry::Kind kindOf(std::string_view outboundTag, const LogOutboundTags& tags) {
  const auto isAmong = [&](const std::vector<std::string>& some) {
    return std::ranges::any_of(some, [&](const std::string& tag) { return outboundTag.ends_with(tag); });
  };
  if (isAmong(tags.Direct)) return LogEntry::Direct;
  return isAmong(tags.Blocked) ? LogEntry::Blocked : LogEntry::Proxied;
}

// A line that ReadAccessLine can't read isn't dropped for that: it goes by an empty AccessLine, so
// it counts as proxied.
bool isWanted(std::string_view line, const AccessLogQuery& query) {
  if (line.empty() || !line.contains(query.Filter)) return false;
  const auto read = core::ReadAccessLine(line).value_or(core::AccessLine());
  // Indexed by LogEntry::Kind, so the order must stay that of the enumerators.
  const bool shown[] = {query.ShowDirect, query.ShowBlocked, query.ShowProxy};
  return read.InboundTag != "api" && shown[kindOf(read.OutboundTag, query.Tags)];
}

std::deque<std::string> lastWantedLines(const std::string& path, const AccessLogQuery& query) {
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) return {};  // "/dev/stdout" has no end
  std::ifstream file(path);
  std::deque<std::string> lines;
  // Keeps a window over the wanted lines, so memory depends on the count and not on the file's
  // size. With a count of 2 and lines a, b, c, adding c drops a.
  for (std::string buffer(longestLine + 1, '\0'); file.getline(buffer.data(), std::ssize(buffer));) {
    std::string_view line = buffer.c_str();
    line = line.substr(0, line.find_last_not_of(" \t\r") + 1);
    if (!isWanted(line, query)) continue;
    lines.emplace_back(line);
    if (lines.size() > query.Count) lines.pop_front();
  }
  // Reading also ends at an error or an overlong line. Only the end of the file shows that the
  // window really holds the last lines.
  return file.eof() ? lines : std::deque<std::string>();
}

}  // namespace

std::vector<std::string> GetSyslog(const Context& context, std::size_t count, std::string_view level,
                                   const std::string& program) {
  const auto journal = RunCommand(
      context.WithTimeout(journalPatience),
      {.Program = program,
       .Arguments = {"--identifier=tolvi", "--lines=10000", "--output=cat", "--no-pager", "--quiet"}});
  if (!journal || journal->Status != 0)
    return {
        "Syslog is not available on this machine. Please use application logs instead by unchecking the "
        "'Syslog' option."};
  // An unknown level shows errors only.
  const logger::Level least = logger::ParseLevel(level).value_or(logger::Level::Error);
  const auto all = LinesOf(journal->Output);
  std::vector<std::string> lines;
  // The journal prints oldest first, so the list is walked backwards. The count applies after the
  // level, so lines that are too minor don't use it up.
  for (const std::string_view line : std::views::reverse(all))
    if (lines.size() < count && levelOf(line) >= least) lines.emplace_back(line);
  return lines;
}

std::vector<std::string> GetAmneziaWGEvents(std::size_t count, std::string_view filter) {
  const std::string wanted = LowerUnicode(Trim(filter));
  std::vector<std::string> events = logger::GetLogs(mostScannedLines, "debug");
  // Filtering comes before the cut to `count`; otherwise lines about other things would use up the
  // places.
  std::erase_if(events, [&](const std::string& line) {
    const std::string text = LowerUnicode(line);
    return !text.contains("amneziawg") || !text.contains(wanted);
  });
  events.resize(std::min(events.size(), count));
  return events;
}

std::span<const Field> LogEntry::Fields() {
  static constexpr Field fields[] = {
      Key<&LogEntry::DateTime>("DateTime"),   Key<&LogEntry::FromAddress>("FromAddress"),
      Key<&LogEntry::ToAddress>("ToAddress"), Key<&LogEntry::Inbound>("Inbound"),
      Key<&LogEntry::Outbound>("Outbound"),   Key<&LogEntry::Email>("Email"),
      Key<&LogEntry::Event>("Event"),
  };
  return fields;
}

LogOutboundTags GetDefaultLogOutboundTags() {
  const json::value config = GetDefaultXrayConfig().value_or(json::value());
  LogOutboundTags tags;
  for (const json::value& outbound : Elements(config, "outbounds")) {
    const std::string_view tag = FindText(outbound, "tag");
    // Every text ends with an empty one, so an empty tag here would make kindOf match all
    // outbounds.
    if (tag.empty()) continue;
    if (FindText(outbound, "protocol") == "freedom") tags.Direct.emplace_back(tag);
    if (FindText(outbound, "protocol") == "blackhole") tags.Blocked.emplace_back(tag);
  }
  if (tags.Direct.empty()) tags.Direct = {"direct"};
  if (tags.Blocked.empty()) tags.Blocked = {"blocked"};
  return tags;
}

std::vector<LogEntry> GetXrayLogs(const std::string& path, const AccessLogQuery& query) {
  std::vector<LogEntry> entries;
  for (const std::string& line : lastWantedLines(path, query)) {
    entries.push_back(entryOf(line, query.Zone));
    // entryOf doesn't know the query's tags and leaves the event at its default.
    entries.back().Event = kindOf(entries.back().Outbound, query.Tags);
  }
  return entries;
}

}  // namespace host
