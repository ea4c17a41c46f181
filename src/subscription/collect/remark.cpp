#include "subscription/collect/remark.h"

#include "base/text/text.h"
#include "base/text/unicode.h"
#include "store/traffic/counters.h"
#include "subscription/collect/jalali.h"

namespace subscription {
namespace {

constexpr std::string_view unlimited = "∞";
constexpr std::int64_t secondsOfDay = 86'400;

// Values ----------------------------------------------------------------------------------------------------

using Values = const RemarkContext&;

std::string numberIf(bool isShown, std::int64_t number) { return isShown ? std::to_string(number) : ""; }

std::int64_t used(Values of) { return store::UsedTraffic(of.Traffic.Up, of.Traffic.Down); }

std::int64_t left(Values of) { return of.Traffic.Total > used(of) ? of.Traffic.Total - used(of) : 0; }

std::string unlessUnlimited(Values of, std::int64_t bytes) {
  return of.Traffic.Total > 0 ? FormatTraffic(bytes) : std::string(unlimited);
}

// A delayed start has its whole duration left.
std::int64_t secondsLeft(Values of) {
  const std::int64_t expiry = of.Traffic.ExpiryTime / 1000;
  return std::max<std::int64_t>(0, expiry > 0 ? expiry - of.Now / 1000 : -expiry);
}

std::string daysLeftLabel(Values of) {
  return of.Traffic.ExpiryTime == 0 ? std::string(unlimited) : std::to_string(secondsLeft(of) / secondsOfDay);
}

std::string timeLeftLabel(Values of) {
  if (of.Traffic.ExpiryTime == 0) return std::string(unlimited);
  const std::int64_t seconds = secondsLeft(of);
  if (seconds == 0) return "0";
  const std::int64_t days = seconds / secondsOfDay;
  const std::int64_t hours = seconds % secondsOfDay / 3600;
  const std::int64_t minutes = seconds % 3600 / 60;
  if (days > 0) return fmt::format("{}d {}h {}m", days, hours, minutes);
  return hours > 0 ? fmt::format("{}h {}m", hours, minutes) : fmt::format("{}m", minutes);
}

CivilTime expiryDate(Values of) {
  constexpr UnixMs lastDayOf9999 = 253'402'214'400'000;
  return of.Zone.At(std::min(of.Traffic.ExpiryTime, lastDayOf9999));
}

std::string expireDateLabel(Values of) {
  if (of.Traffic.ExpiryTime <= 0) return "";
  const CivilTime date = expiryDate(of);
  return fmt::format("{:04}-{:02}-{:02}", date.Year, date.Month, date.Day);
}

std::string jalaliExpireDateLabel(Values of) {
  if (of.Traffic.ExpiryTime <= 0) return "";
  const CivilTime civil = expiryDate(of);
  const JalaliDate date = GregorianToJalali(std::chrono::year(civil.Year) / civil.Month / civil.Day);
  return fmt::format("{}/{:02}/{:02}", date.Year, date.Month, date.Day);
}

std::string clientStatus(Values of) {
  const ClientTraffic& traffic = of.Traffic;
  if (traffic.EndedBy == EndedByExpiry) return "expired";
  if (traffic.EndedBy == EndedByQuota) return "depleted";
  if (!traffic.Enable) return "disabled";
  if (traffic.ExpiryTime > 0 && traffic.ExpiryTime / 1000 < of.Now / 1000) return "expired";
  return traffic.Total <= 0 || used(of) < traffic.Total ? "active" : "depleted";
}

std::string statusEmoji(Values of) {
  const std::string status = clientStatus(of);
  return status == "active" ? "✅" : status == "expired" ? "⏳" : "🚫";
}

std::string usagePercentage(Values of) {
  if (of.Traffic.Total <= 0) return "";
  const double share = static_cast<double>(used(of)) / static_cast<double>(of.Traffic.Total);
  return fmt::format("{:.1f}％", std::min(share * 100, 100.0));
}

struct Variable {
  std::string_view Name;
  std::string (*Value)(Values);
  int Group = 0;  // one of RemarkVars, or none
  std::string_view Alias = {};  // written in single braces
};

constexpr Variable variables[] = {
    {"INBOUND", [](Values of) { return of.Inbound ? of.Inbound->Remark : ""; }},
    {"HOST", [](Values of) { return std::string(of.Host); }},
    {"EMAIL", [](Values of) { return of.Client.Email; }, IdentityVars, "EMAIL"},
    {"USERNAME", [](Values of) { return of.Client.Email; }, IdentityVars},
    {"ID", [](Values of) { return of.Client.ID; }},
    {"SHORT_ID", [](Values of) { return of.Client.ID.substr(0, 8); }},
    {"SUB_ID", [](Values of) { return of.Client.SubID; }},
    {"COMMENT", [](Values of) { return of.Client.Comment; }},
    {"TELEGRAM_ID", [](Values of) { return numberIf(of.Client.TgID != 0, of.Client.TgID); }},
    {"RESET_DAY", [](Values of) { return numberIf(of.Client.ResetDay > 0, of.Client.ResetDay); }},
    {"RESET_DAYS", [](Values of) { return numberIf(of.Client.Reset > 0, of.Client.Reset); }},
    {"CREATED_UNIX",
     [](Values of) { return numberIf(of.Client.CreatedAt != 0, of.Client.CreatedAt / 1000); }},

    {"PROTOCOL", [](Values of) { return UpperUnicode(of.Inbound ? of.Inbound->Protocol : ""); },
     LinkShapeVars, "PROTOCOL"},
    {"TRANSPORT", [](Values of) { return std::string(of.Transport); }, LinkShapeVars, "TRANSPORT"},
    {"SECURITY", [](Values of) { return UpperUnicode(of.Security); }, LinkShapeVars, "SECURITY"},

    {"UP", [](Values of) { return FormatTraffic(of.Traffic.Up); }, UsageVars},
    {"DOWN", [](Values of) { return FormatTraffic(of.Traffic.Down); }, UsageVars},
    {"TRAFFIC_USED", [](Values of) { return FormatTraffic(used(of)); }, UsageVars, "DATA_USAGE"},
    {"TRAFFIC_LEFT", [](Values of) { return unlessUnlimited(of, left(of)); }, UsageVars, "DATA_LEFT"},
    {"TRAFFIC_TOTAL", [](Values of) { return unlessUnlimited(of, of.Traffic.Total); }, UsageVars,
     "DATA_LIMIT"},
    {"TRAFFIC_USED_BYTES", [](Values of) { return std::to_string(used(of)); }, UsageVars},
    {"TRAFFIC_LEFT_BYTES", [](Values of) { return std::to_string(left(of)); }, UsageVars},
    {"TRAFFIC_TOTAL_BYTES", [](Values of) { return std::to_string(of.Traffic.Total); }, UsageVars},
    {"USAGE_PERCENTAGE", usagePercentage, UsageVars, "USAGE_PERCENTAGE"},
    {"DAYS_LEFT", daysLeftLabel, UsageVars, "DAYS_LEFT"},
    {"TIME_LEFT", timeLeftLabel, UsageVars, "TIME_LEFT"},
    {"EXPIRE_DATE", expireDateLabel, UsageVars, "EXPIRE_DATE"},
    {"JALALI_EXPIRE_DATE", jalaliExpireDateLabel, UsageVars, "JALALI_EXPIRE_DATE"},
    {"EXPIRE_UNIX",
     [](Values of) { return std::to_string(std::max<UnixMs>(0, of.Traffic.ExpiryTime) / 1000); }, UsageVars},
    {"STATUS", clientStatus, UsageVars},
    {"STATUS_EMOJI", statusEmoji, UsageVars, "STATUS_EMOJI"},
};

const Variable* findVariable(std::string_view name, std::string_view Variable::*by = &Variable::Name) {
  const auto found = std::ranges::find(variables, name, by);
  return name.empty() || found == std::end(variables) ? nullptr : found;
}

// Templates -------------------------------------------------------------------------------------------------

// Rewrites aliases in single braces as variables in double braces.
std::string translateUISingleBrackets(std::string_view text) {
  std::string result;
  for (std::size_t at = 0; at < text.size(); ++at) {
    const bool opens = text[at] == '{' && (at == 0 || text[at - 1] != '{');
    const std::size_t end = opens ? text.find('}', at) : text.npos;
    const Variable* variable =
        end == text.npos ? nullptr : findVariable(text.substr(at + 1, end - at - 1), &Variable::Alias);
    if (variable) {
      result.append("{{").append(variable->Name).append("}}");
      at = end;
    } else {
      result += text[at];
    }
  }
  return result;
}

// Returns nullopt if the segment has variables and none of them has anything to show.
std::optional<std::string> expandSegment(std::string_view segment, const RemarkContext& context) {
  const std::vector<RemarkToken> tokens = RemarkTokens(segment);
  bool isMeaningful = tokens.empty();
  bool hasValue = false;
  std::string result;
  std::size_t at = 0;
  for (const RemarkToken& token : tokens) {
    const Variable* variable = findVariable(token.Name);
    const std::string value = variable ? variable->Value(context) : "";
    const std::string_view before = segment.substr(at, token.Start - at);
    const bool isLoneDash = at > 0 && (!hasValue || value.empty()) && Trim(before) == "-";
    if (!isLoneDash) result += before;
    result += value;
    at = token.End;
    hasValue |= !value.empty();
    isMeaningful |= !value.empty() && !(value == unlimited && variable->Group == UsageVars);
  }
  if (!isMeaningful) return std::nullopt;
  return result.append(segment.substr(at));
}

// Keeps the runs of variables between the removed ones. Literal text that touches a removed variable is taken
// for its label and goes with it.
std::string filterSegment(std::string_view segment, int groups) {
  std::vector<std::string> runs;
  std::optional<std::size_t> start;  // of the current run, once it has a variable
  std::size_t end = 0;
  bool hasRemoved = false;
  for (const RemarkToken& token : RemarkTokens(segment)) {
    if (const Variable* variable = findVariable(token.Name); variable && (variable->Group & groups)) {
      if (start) runs.push_back(Trim(segment.substr(*start, end - *start)));
      start.reset();
      hasRemoved = true;
      continue;
    }
    if (!start) start = hasRemoved ? token.Start : 0;
    end = token.End;
  }
  if (!hasRemoved) return Trim(segment);
  if (start) runs.push_back(Trim(segment.substr(*start)));
  return Join(runs, " ");
}

}  // namespace

std::vector<RemarkToken> RemarkTokens(std::string_view text) {
  std::vector<RemarkToken> tokens;
  for (std::size_t start = text.find("{{"); start != text.npos; start = text.find("{{", start + 1)) {
    const std::size_t name = start + 2;
    std::size_t end = name;
    while (end < text.size() && ((text[end] >= 'A' && text[end] <= 'Z') || text[end] == '_')) ++end;
    if (end > name && text.substr(end).starts_with("}}"))
      tokens.push_back({text.substr(name, end - name), start, end + 2});
  }
  return tokens;
}

std::string RemarkVarValue(std::string_view name, const RemarkContext& context) {
  const Variable* variable = findVariable(name);
  return variable ? variable->Value(context) : "";
}

std::string ExpandRemarkVars(std::string_view text, const RemarkContext& context) {
  std::vector<std::string> kept;
  for (const std::string& segment : Split(translateUISingleBrackets(text), '|'))
    if (auto expanded = expandSegment(segment, context)) kept.push_back(*std::move(expanded));
  return Join(kept, "|");
}

std::string FilterRemarkTemplate(std::string_view text, int groups) {
  std::vector<std::string> kept;
  for (const std::string& segment : Split(translateUISingleBrackets(text), '|'))
    if (std::string filtered = filterSegment(segment, groups); !filtered.empty())
      kept.push_back(std::move(filtered));
  return Join(kept, "|");
}

}  // namespace subscription
