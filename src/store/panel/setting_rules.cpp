/*
 * Builds the list of checks that the panel's settings have to pass. Small functions test one value
 * each, and those named normalize also rewrite it in place. The helpers rule, needs and pair bind
 * them to members of AllSetting, and rules about several settings at once are written out as
 * lambdas or functions. PlainSettingRules puts single values first and combinations later, since
 * the latter compare text that the former have brought into normal form. Errors made by FailAt
 * carry the key of the setting to blame, those by Fail don't.
 */
#include "store/panel/setting_rules.h"

#include <filesystem>

#include "base/text/host_port.h"
#include "base/text/pattern.h"
#include "base/text/text.h"
#include "base/time/cron.h"
#include "base/time/time_zone.h"
#include "model/mail_address.h"
#include "model/panel/subscription_formats.h"
#include "model/panel/telegram.h"
#include "model/ports.h"
#include "model/stream/finalmask.h"
#include "net/address_guard.h"
#include "net/certificates.h"
#include "net/http_url.h"
#include "net/international_name.h"
#include "net/url.h"

namespace store {
namespace {

// Trims the address in place. An empty one is valid and means listening everywhere, as
// isWildcardListen has it.
Result<void> normalizeAddress(std::string& address, const char* complaint) {
  address = Trim(address);
  if (address.empty() || net::Address::Parse(address)) return {};
  return Fail("{} {}\n", complaint, address);
}

// The domain is compared with the name in the Host header, so anything but a bare name locks everybody out.
Result<void> normalizeDomain(std::string& name, const char* label) {
  // The typed text is kept for the error, because `name` is overwritten with its ASCII form before
  // the test.
  const std::string typed = Trim(name);
  name = net::AsciiName(typed);
  // The parameter is unsigned because std::isalnum is undefined for negative values, which a plain
  // char may have.
  const auto fits = [](unsigned char c) { return std::isalnum(c) || c == '.' || c == '-' || c == '_'; };
  const bool isIPv6 = name.starts_with('[') && name.ends_with(']') && name.contains(':') &&
                      net::Address::Parse(name.substr(1, name.size() - 2));
  if (isIPv6 || std::ranges::all_of(name, fits)) return {};
  return Fail("{} must be a host name without scheme, port or path: {}\n", label, typed);
}

Result<void> checkPort(std::int64_t port, const char* complaint) {
  if (port >= 1 && port <= 65535) return {};
  return Fail("{} {}\n", complaint, port);
}

bool isWildcardListen(const std::string& address) {
  if (address.empty()) return true;
  const auto parsed = net::Address::Parse(address);
  return parsed && std::ranges::all_of(parsed->Bytes, [](char byte) { return byte == 0; });
}

bool listenAddressesConflict(const std::string& web, const std::string& sub) {
  return web == sub || isWildcardListen(web) || isWildcardListen(sub);
}

// Uses `panelPort` in place of WebPort, because that is where the panel would really listen.
// Different ports settle the matter whatever the addresses are.
Result<void> checkListeners(const AllSetting& settings, std::int64_t panelPort) {
  if (panelPort != settings.SubPort || !listenAddressesConflict(settings.WebListen, settings.SubListen))
    return {};
  return Fail("Sub and Web could not use same ip:port,  {} : {}  &  {} : {}\n", settings.SubListen,
              settings.SubPort, settings.WebListen, panelPort);
}

// Reading a device or a pipe might never end.
Result<void> loadPair(const std::string& certificate, const std::string& key) {
  // The error code is ignored on purpose: for a path that doesn't exist, is_other returns false,
  // and CheckPair then gets to report the problem.
  std::error_code unknown;
  for (const std::string& path : {certificate, key})
    if (std::filesystem::is_other(path, unknown)) return Fail("{} is no regular file", path);
  return net::CheckPair(certificate, key);
}

// Refers to the path inside the AllSetting under check, so it mustn't outlive that call.
struct NamedFile {
  const char* Setting;
  const std::string& Path;
};

Result<void> checkCertificate(const NamedFile& certificate, const NamedFile& key) {
  // Neither file means no TLS, which is valid. One without the other goes on to loadPair.
  if (certificate.Path.empty() && key.Path.empty()) return {};
  const auto loaded = loadPair(certificate.Path, key.Path);
  if (loaded) return {};
  auto refusal =
      Fail("cert file <{}> or key file <{}> invalid: {}", certificate.Path, key.Path, loaded.error().Text);
  // Blames the first of the two files that doesn't exist. With an existing certificate and an
  // empty key path, that is the key, as an empty path doesn't exist either. If both are there, as
  // when they don't belong together, the error names no setting.
  std::error_code unknown;
  for (const NamedFile& file : {certificate, key})
    if (!std::filesystem::exists(file.Path, unknown))
      return FailAt({file.Setting, "unknown"}, std::move(refusal).value());
  return refusal;
}

// Tests the path before it is normalized, so a refused one stays as it was entered.
Result<void> normalizePath(std::string& path, const std::string& label) {
  if (!net::IsCleanPath(path)) return Fail("URI path contains an invalid character: {}\n", label);
  path = net::NormalizeBasePath(path);
  return {};
}

// Browsers treat a leading "//" as a host and resolve "." and ".." before they send a request, so nobody
// could open the panel under such a path.
Result<void> normalizeBasePath(std::string& path) {
  TRY(normalizePath(path, "web base path"));
  // The slashes on both sides restrict the match to whole segments: "/a/../b/" is refused, and
  // "/a..b/" passes.
  if (!path.starts_with("//") && !path.contains("/./") && !path.contains("/../")) return {};
  return Fail("URI path contains an invalid character: web base path\n");
}

// A blank schedule is accepted here. A bad one is blamed on `key`, which rule() passes in, so the
// same check serves several settings.
Result<void> checkSchedule(const std::string& schedule, const char* key) {
  if (Trim(schedule).empty()) return {};
  const auto parsed = ParseSchedule(schedule);
  if (parsed) return {};
  return FailAt({key, "format"}, "{}: {}\n", key, parsed.error().Text);
}

// Turns "fe80::1%eth0" into "fe80::1".
std::string withoutZone(const std::string& address) {
  const std::size_t percent = address.find('%');
  const bool hasZone = percent != address.npos && percent + 1 < address.size() &&
                       address.find(':') < percent && address.find('/') == address.npos;
  return hasZone ? address.substr(0, percent) : address;
}

// Tells checkAddressList whether to cut off a zone before parsing, or to hand the entry to the
// parser as it is.
enum class Zones { Refused, Allowed };

Result<void> checkAddressList(const std::string& list, Zones zones, const char* complaint) {
  for (const std::string& entry : CommaList(list)) {
    // The zone is cut from a copy, so the stored list keeps it, and the error shows the entry as
    // it was typed.
    const std::string prefix = zones == Zones::Allowed ? withoutZone(entry) : entry;
    if (!net::Prefix::Parse(prefix)) return Fail("{} {}\n", complaint, entry);
  }
  return {};
}

Result<void> checkTimeZone(const std::string& name) {
  if (TimeZone::Load(name)) return {};
  return Fail("time location not exist: {}\n", name);
}

// An empty sender passes, because the user name can stand in for it. A later rule demands one of
// the two once mail is switched on.
Result<void> checkSender(const std::string& address, const char* key) {
  if (address.empty() || MailAddress::Parse(address)) return {};
  return FailAt({key, "format"}, "SMTP from address is not valid: {}\n", address);
}

// The mail server gets these as they are: bare addresses, or local users.
Result<void> checkRecipients(const std::string& list, const char* key) {
  for (const std::string& entry : CommaList(list)) {
    const auto parsed = MailAddress::Parse(entry);
    const bool isLocal = entry.find_first_of("@<>;, ") == entry.npos;
    if (!isLocal && (!parsed || parsed->Address != entry))
      return FailAt({key, "format"}, "SMTP recipient is not a mail address: {}\n", entry);
  }
  return {};
}

Result<void> normalizeServer(std::string& host, const char* key) {
  // A blank host is left alone here. The rule made by needs() refuses it if the feature is on.
  if (Trim(host).empty()) return {};
  auto name = net::NormalizeHost(host);
  if (!name)
    return FailAt({key, "format"}, "{} must be a host name without scheme, port or path: {}\n", key, host);
  // Assigned only after success, so the error above can still quote what was entered.
  host = *std::move(name);
  return {};
}

// One wrong entry turns the bot off for all admins.
Result<void> checkAdminChats(const std::string& list, const char* key) {
  // Parses the list just to learn whether that works, and puts the key in front of the parser's
  // error.
  const auto chats = ParseAdminChats(list);
  return chats ? Result<void>() : Wrap(chats.error(), "{}", key);
}

Result<void> checkBotToken(const std::string& stored, const char* key) {
  // Only the test ignores spaces around the token. The stored value keeps them, so whoever uses it
  // has to trim it as well.
  const std::string token = Trim(stored);
  if (token.empty() || IsBotToken(token)) return {};
  return FailAt({key, "format"}, "{} is no bot token, which has digits, a colon and 35 characters", key);
}

// Discord shows names, and hides the ids until its developer mode is on.
Result<void> checkDiscordId(const std::string& id, const char* key) {
  // Nothing to test in a blank id, so it passes, and the rule for DiscordBotEnable is what demands
  // a channel.
  if (std::ranges::all_of(Trim(id), [](unsigned char c) { return std::isdigit(c); })) return {};
  return FailAt({key, "format"}, "{}: {} is no number", key, Quoted(Trim(id)));
}

Result<void> checkDiscordIds(const std::string& list, const char* key) {
  for (const std::string& id : CommaList(list)) TRY(checkDiscordId(id, key));
  return {};
}

// The bot would do without a proxy that it can't use.
Result<void> checkBotProxy(const std::string& address, const char* key) {
  if (address.empty()) return {};
  const auto url = net::HttpUrl::Parse(address);
  const bool isKnown =
      address.starts_with("socks5://") || address.starts_with("http://") || address.starts_with("https://");
  if (url && isKnown) return {};
  return FailAt({key, "format"}, "{} must be a URL that begins with socks5://, http:// or https://", key);
}

Result<void> normalizeUrl(std::string& address, const char* key) {
  // TRY leaves before the assignment, so an address that can't be sanitized stays unchanged.
  auto sanitized = TRY(Wrap(net::SanitizeHTTPURL(address), "{}", key));
  address = std::move(sanitized);
  return {};
}

// Compiles the expression only to find errors, and leaves the setting as it is.
Result<void> checkPattern(const std::string& expression) { return Pattern::Compile(expression); }

Result<void> normalizeSortMode(std::string& mode) {
  // Writes the default into the setting, so an empty mode is stored as "inbound-first".
  if (mode.empty()) mode = "inbound-first";
  if (mode == "inbound-first" || mode == "hosts-first") return {};
  return Fail("subscription host sort mode must be inbound-first or hosts-first");
}

// An empty mode is derived from the address: "custom" if there is one, otherwise "none". Unknown
// modes are refused here, unlike on reading, where profileMode turns them into "none".
Result<void> normalizeProfileMode(std::string& mode, const std::string& url) {
  if (mode.empty()) mode = Trim(url).empty() ? "none" : "custom";
  if (mode == "none" || mode == "builtin" || mode == "custom") return {};
  return Fail("subscription profile mode must be none, builtin, or custom");
}

// What lacks a part that it needs can't work, so it isn't stored as switched on.
Result<void> checkPart(bool isOn, const std::string& part, const char* key) {
  // Space alone counts as missing. The error has the key of the part and not of the switch, as the
  // part is what the operator has to fill in.
  return isOn && Trim(part).empty() ? FailAt({key, "required"}, "{} is missing", key) : Result<void>();
}

// Requests to addresses that operators enter never reach private networks. What a name leads to may change,
// so that is told when it is used.
Result<void> checkReport(const AllSetting& settings) {
  const char* key = KeyOf(&AllSetting::ExternalTrafficInformURI);
  const std::string& url = settings.ExternalTrafficInformURI;
  // Comes before the parsing, so that a blank address is reported as missing and not as malformed.
  TRY(checkPart(settings.ExternalTrafficInformEnable, url, key));
  // While the reports are off, a private address may be stored. The rule also lists the switch, so
  // turning it on brings the address under this test.
  if (!settings.ExternalTrafficInformEnable) return {};
  const std::string host = TRY(Wrap(net::HttpUrl::Parse(url), "{}", key)).Host;
  const auto address = net::Address::Parse(host);
  // `address` is empty if the host is a name, so names pass, except for "localhost" in whatever
  // case.
  if (!(address && net::IsBlockedIP(*address)) && !EqualIgnoringCase(host, "localhost")) return {};
  return FailAt({key, "private"}, "{}: {} is a private address, to which the panel sends nothing", key, host);
}

// Text that is not a JSON object is accepted.
Result<void> checkFinalMask(const std::string& mask) {
  const auto parsed = ParseJsonObject(mask);
  return parsed ? CheckSalamanderPasswords(*parsed) : Result<void>();
}

Result<void> checkSubscriptionPaths(const AllSetting& settings) {
  if (!settings.SubEnable) return {};
  std::vector<std::string> paths;
  // Formats that are switched off serve nothing, so their paths may equal others.
  for (const FormatSettings& format : SubscriptionFormats())
    if (settings.*format.Enable) paths.push_back(settings.*format.Path);
  // Sorting puts equal paths side by side for adjacent_find: "/sub/", "/json/", "/sub/" becomes
  // "/json/", "/sub/", "/sub/", and "/sub/" is reported.
  std::ranges::sort(paths);
  const auto twice = std::ranges::adjacent_find(paths);
  if (twice == paths.end()) return {};
  return Fail("two subscription routes have the same path: {}", *twice);
}

using S = AllSetting;

// A rule for one setting. The check gets its value, and behind `more` its key if it asks for that.
template <class T, class Check, class... More>
SettingRule rule(T S::*setting, Check check, More... more) {
  // Captures by value, because the rule outlives this call. That includes labels that were built
  // as strings, such as those of formatRules.
  return {{setting}, [=](S& settings) {
            T& value = settings.*setting;
            // Decided when compiling: checkPort can be called with the value and its complaint, so
            // it gets no key, while checkSchedule can't be called with the value alone and gets
            // it. Since complaints and keys are both const char*, a forgotten complaint would
            // still compile and show the key instead.
            if constexpr (std::invocable<Check, T&, More...>) return check(value, more...);
            else return check(value, more..., KeyOf(setting));
          }};
}

// A part without which the switch can't be on.
SettingRule needs(bool S::*isOn, std::string S::*part) {
  // Lists both settings, because either clearing the part or turning on the switch can break the
  // rule.
  return {{part, isOn}, [=](S& s) { return checkPart(s.*isOn, s.*part, KeyOf(part)); }};
}

// The two NamedFile values are made anew at each check and refer to strings in `s`, which lives
// through the call.
SettingRule pair(std::string S::*certificate, std::string S::*key) {
  return {{certificate, key}, [=](S& s) {
            return checkCertificate({KeyOf(certificate), s.*certificate}, {KeyOf(key), s.*key});
          }};
}

std::vector<SettingRule> formatRules() {
  std::vector<SettingRule> rules;
  // One rule for all formats together. It is appended last, so it stands behind the rules that
  // normalize the paths it compares.
  SettingRule apart{.Check = checkSubscriptionPaths};
  for (const FormatSettings& format : SubscriptionFormats()) {
    rules.push_back(rule(format.Path, normalizePath, fmt::format("subscription {}path", format.Label)));
    rules.push_back(rule(format.Uri, normalizeUrl));
    apart.Settings.push_back(format.Path);
  }
  // A loop of its own puts every path before the first switch. An error that names no setting
  // counts for the first changed one, so a clash is shown at a path if one was changed.
  for (const FormatSettings& format : SubscriptionFormats()) apart.Settings.push_back(format.Enable);
  rules.push_back(std::move(apart));
  return rules;
}

}  // namespace

std::vector<SettingRule> PlainSettingRules(std::int64_t panelPort) {
  // The order matters: checkListeners stands behind the rules that trim both listen addresses, and
  // the checks for required parts behind those for the format. For the mail sender, the address
  // and the user name are joined, so the text is blank only if both are, and one of them is
  // enough.
  std::vector<SettingRule> rules = {
      rule(&S::WebListen, normalizeAddress, "web listen is not valid ip:"),
      rule(&S::SubListen, normalizeAddress, "Sub listen is not valid ip:"),
      rule(&S::WebDomain, normalizeDomain, "web domain"),
      rule(&S::SubDomain, normalizeDomain, "subscription domain"),
      rule(&S::WebPort, checkPort, "web port is not a valid port:"),
      rule(&S::SubPort, checkPort, "Sub port is not a valid port:"),
      {{&S::SubPort, &S::SubListen, &S::WebPort, &S::WebListen},
       [=](S& s) { return checkListeners(s, panelPort); }},
      pair(&S::WebCertFile, &S::WebKeyFile),
      pair(&S::SubCertFile, &S::SubKeyFile),
      rule(&S::WebBasePath, normalizeBasePath),
      rule(&S::SubHostSortMode, normalizeSortMode),
      {{&S::SubProfileMode}, [](S& s) { return normalizeProfileMode(s.SubProfileMode, s.SubProfileUrl); }},
      rule(&S::SubJsonUserAgentRegex, checkPattern),
      rule(&S::SubClashUserAgentRegex, checkPattern),
      rule(&S::SubJsonFinalMask, checkFinalMask),
      rule(&S::ExternalTrafficInformURI, normalizeUrl),
      rule(&S::TrustedProxyCIDRs, checkAddressList, Zones::Refused, "trusted proxy CIDR is not valid:"),
      rule(&S::IpLimitAllowlist, checkAddressList, Zones::Allowed, "IP limit allowlist entry is not valid:"),
      rule(&S::TimeLocation, checkTimeZone),
      rule(&S::TgBotToken, checkBotToken),
      rule(&S::TgBotChatId, checkAdminChats),
      rule(&S::TgBotProxy, checkBotProxy),
      rule(&S::TgBotAPIServer, normalizeUrl),
      rule(&S::TgRunTime, checkSchedule),
      rule(&S::DiscordChannelId, checkDiscordId),
      rule(&S::DiscordAdminIds, checkDiscordIds),
      rule(&S::DiscordRunTime, checkSchedule),
      rule(&S::SmtpHost, normalizeServer),
      rule(&S::SmtpFrom, checkSender),
      rule(&S::SmtpTo, checkRecipients),
      rule(&S::LdapHost, normalizeServer),
      rule(&S::LdapSyncCron, checkSchedule),
      needs(&S::DiscordBotEnable, &S::DiscordChannelId),
      needs(&S::SmtpEnable, &S::SmtpHost),
      {{&S::SmtpFrom, &S::SmtpUsername, &S::SmtpEnable},
       [](S& s) { return checkPart(s.SmtpEnable, s.SmtpFrom + s.SmtpUsername, KeyOf(&S::SmtpFrom)); }},
      needs(&S::SmtpEnable, &S::SmtpTo),
      needs(&S::LdapEnable, &S::LdapHost),
      {{&S::ExternalTrafficInformURI, &S::ExternalTrafficInformEnable}, checkReport},
  };
  // The rules for the subscription formats come from the table of formats, so a format added there
  // is covered without a change here.
  std::ranges::move(formatRules(), std::back_inserter(rules));
  return rules;
}

}  // namespace store
