/*
 * Tests the remark that names a connection in an app. ExpandRemarkVars fills a template from the
 * client, its traffic, the inbound and the time; FilterRemarkTemplate removes chosen groups of
 * variables before that; GregorianToJalali supplies the Persian dates. Both template functions
 * treat the text between | signs as segments that can vanish together with their labels.
 */
#include "subscription/collect/remark.h"

#include <gtest/gtest.h>

#include "subscription/collect/jalali.h"

namespace subscription {
namespace {

using namespace std::chrono;

constexpr UnixMs now = 1'767'268'800'000;  // noon, so that the date is the same in nearly every time zone
constexpr UnixMs hour = 3'600'000;

TEST(RemarkTest, ExpandsVariablesAndDropsWhatShowsNothing) {
  // The creation time is in milliseconds, so 5999 shows as 5 seconds.
  const Client client{.ID = "0123456789", .Email = "ann", .Comment = "∞", .Reset = 30, .CreatedAt = 5999};
  const Inbound inbound{.Remark = "in", .Protocol = "vless"};
  const ClientTraffic unlimited{.Enable = true, .Up = 1024};
  // A negative expiry is read as a length of time: -48 hours shows as 2 days left, with 0 as its
  // Unix time and no date.
  const auto until = [](UnixMs expiry) { return ClientTraffic{.Enable = true, .ExpiryTime = expiry}; };
  // In the first case nothing is limited, so both later segments go, icons included, and "in-ann"
  // remains. Inside a segment an empty variable takes its separator along. Unknown names such as
  // {{email}} stay as typed. Times are rounded down: 3,700,000 ms is 1h 1m 40s and shows as "1h
  // 1m". An expiry exactly at now still counts as active. With Up and Down both at INT64_MAX, a
  // plain sum would overflow, yet 0 bytes must be left.
  const struct {
    const char* Template;
    ClientTraffic Traffic;
    const char* Expected;
  } cases[] = {
      {"{{INBOUND}}-{{EMAIL}}|📊{{TRAFFIC_LEFT}}|⏳{{DAYS_LEFT}}D", unlimited, "in-ann"},
      {"{{HOST}} - {{EMAIL}}-{{SUB_ID}}-{{SHORT_ID}}", unlimited, "ann-01234567"},
      {"-{{HOST}}-{{EMAIL}}", unlimited, "-ann"},
      {"{{TRAFFIC_USED}}/{{TRAFFIC_TOTAL}}|{{TRAFFIC_LEFT_BYTES}}|{{COMMENT}}", unlimited, "1.00KB/∞|0|∞"},
      {"{DATA_USAGE}|x{{DATA_USAGE}}|{INBOUND}|{{email}}|{}| ", unlimited, "1.00KB|{INBOUND}|{{email}}|{}| "},
      {"{{{EMAIL}}}{{EMAIL", unlimited, "{ann}{{EMAIL"},
      {"{PROTOCOL} {TRANSPORT} {SECURITY}", unlimited, "VLESS ws TLS"},
      {"{{TELEGRAM_ID}}|{{RESET_DAY}}|{{RESET_DAYS}}|{{CREATED_UNIX}}|{USAGE_PERCENTAGE}", unlimited, "30|5"},
      {"{USAGE_PERCENTAGE} {DATA_LEFT} {{STATUS}}",
       {.Enable = true, .Up = 9, .Total = 8},
       "100.0％ 0.00B depleted"},
      {"{USAGE_PERCENTAGE} {{STATUS}} {STATUS_EMOJI}", {.Down = 1, .Total = 8}, "12.5％ disabled 🚫"},
      {"{{STATUS}} {STATUS_EMOJI}", {.EndedBy = EndedByExpiry}, "expired ⏳"},
      {"{{STATUS}} {STATUS_EMOJI}", {.EndedBy = EndedByQuota}, "depleted 🚫"},
      {"{{TRAFFIC_LEFT_BYTES}}", {.Up = INT64_MAX, .Down = INT64_MAX, .Total = 8}, "0"},
      {"{DAYS_LEFT} {TIME_LEFT} {STATUS_EMOJI}", until(now + 36 * hour), "1 1d 12h 0m ✅"},
      {"{DAYS_LEFT} {TIME_LEFT} {STATUS_EMOJI}", until(now - 1000), "0 0 ⏳"},
      {"{DAYS_LEFT} {{EXPIRE_UNIX}}|{EXPIRE_DATE}", until(-48 * hour), "2 0"},
      {"{TIME_LEFT}", until(now + 3'700'000), "1h 1m"},
      {"{TIME_LEFT}", until(now + 90'000), "1m"},
      {"{EXPIRE_DATE} {JALALI_EXPIRE_DATE} {{STATUS}}", until(now), "2026-01-01 1404/10/11 active"},
  };
  for (const auto& one : cases)
    EXPECT_EQ(ExpandRemarkVars(one.Template, {client, one.Traffic, &inbound, "", "ws", "tls", now}),
              one.Expected);
}

TEST(RemarkTest, FilteringTakesTheLabelsWithTheVariables) {
  const struct {
    const char* Template;
    // A bit mask, so groups can be combined with |.
    int Groups;
    // Variables that stay are written with double braces, so {EMAIL} comes back as {{EMAIL}}.
    // Removing {{UP}} in the middle of a segment also takes the text up to the next variable, here
    // "(" and ") by".
    const char* Expected;
  } cases[] = {
      {"{{INBOUND}}-{{EMAIL}}|📊{{TRAFFIC_LEFT}}|⏳{{DAYS_LEFT}}D", UsageVars | IdentityVars, "{{INBOUND}}"},
      {"{{INBOUND}}-{EMAIL}|{DATA_LEFT}", UsageVars, "{{INBOUND}}-{{EMAIL}}"},
      {"[{{INBOUND}} ({{UP}}) by {{ID}}:{{HOST}}]", UsageVars, "[{{INBOUND}} {{ID}}:{{HOST}}]"},
      {" text | |{{PROTOCOL}} only", LinkShapeVars, "text"},
  };
  for (const auto& one : cases) EXPECT_EQ(FilterRemarkTemplate(one.Template, one.Groups), one.Expected);
}

TEST(RemarkTest, ConvertsDatesToTheJalaliCalendar) {
  // The year 1403 is a leap year with a 30th day in its last month, so 1404 starts on 21 March
  // although 1403 started on 20 March.
  const std::pair<year_month_day, const char*> cases[] = {
      {2024y / 1 / 1, "1402/10/11"}, {2024y / 3 / 20, "1403/1/1"},  {2025y / 3 / 20, "1403/12/30"},
      {2025y / 3 / 21, "1404/1/1"},  {2025y / 9 / 22, "1404/6/31"}, {1979y / 2 / 11, "1357/11/22"},
  };
  for (const auto& [gregorian, expected] : cases) {
    const JalaliDate date = GregorianToJalali(gregorian);
    EXPECT_EQ(fmt::format("{}/{}/{}", date.Year, date.Month, date.Day), expected);
  }
}

}  // namespace
}  // namespace subscription
