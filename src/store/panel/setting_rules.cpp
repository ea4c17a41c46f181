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

Result<void> normalizeAddress(std::string& address, const char* complaint) {
  address = Trim(address);
  if (address.empty() || net::Address::Parse(address)) return {};
  return Fail("{} {}\n", complaint, address);
}

// The domain is compared with the name in the Host header, so anything but a bare name locks everybody out.
Result<void> normalizeDomain(std::string& name, const char* label) {
  const std::string typed = Trim(name);
  name = net::AsciiName(typed);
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

Result<void> checkListeners(const AllSetting& settings, std::int64_t panelPort) {
  if (panelPort != settings.SubPort || !listenAddressesConflict(settings.WebListen, settings.SubListen))
    return {};
  return Fail("Sub and Web could not use same ip:port,  {} : {}  &  {} : {}\n", settings.SubListen,
              settings.SubPort, settings.WebListen, panelPort);
}

// Reading a device or a pipe might never end.
Result<void> loadPair(const std::string& certificate, const std::string& key) {
  std::error_code unknown;
  for (const std::string& path : {certificate, key})
    if (std::filesystem::is_other(path, unknown)) return Fail("{} is no regular file", path);
  return net::CheckPair(certificate, key);
}

struct NamedFile {
  const char* Setting;
  const std::string& Path;
};

Result<void> checkCertificate(const NamedFile& certificate, const NamedFile& key) {
  if (certificate.Path.empty() && key.Path.empty()) return {};
  const auto loaded = loadPair(certificate.Path, key.Path);
  if (loaded) return {};
  auto refusal =
      Fail("cert file <{}> or key file <{}> invalid: {}", certificate.Path, key.Path, loaded.error().Text);
  std::error_code unknown;
  for (const NamedFile& file : {certificate, key})
    if (!std::filesystem::exists(file.Path, unknown))
      return FailAt({file.Setting, "unknown"}, std::move(refusal).value());
  return refusal;
}

Result<void> normalizePath(std::string& path, const std::string& label) {
  if (!net::IsCleanPath(path)) return Fail("URI path contains an invalid character: {}\n", label);
  path = net::NormalizeBasePath(path);
  return {};
}

// Browsers treat a leading "//" as a host and resolve "." and ".." before they send a request, so nobody
// could open the panel under such a path.
Result<void> normalizeBasePath(std::string& path) {
  TRY(normalizePath(path, "web base path"));
  if (!path.starts_with("//") && !path.contains("/./") && !path.contains("/../")) return {};
  return Fail("URI path contains an invalid character: web base path\n");
}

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

enum class Zones { Refused, Allowed };

Result<void> checkAddressList(const std::string& list, Zones zones, const char* complaint) {
  for (const std::string& entry : CommaList(list)) {
    const std::string prefix = zones == Zones::Allowed ? withoutZone(entry) : entry;
    if (!net::Prefix::Parse(prefix)) return Fail("{} {}\n", complaint, entry);
  }
  return {};
}

Result<void> checkTimeZone(const std::string& name) {
  if (TimeZone::Load(name)) return {};
  return Fail("time location not exist: {}\n", name);
}

Result<void> checkSender(const std::string& address) {
  if (address.empty() || MailAddress::Parse(address)) return {};
  return FailAt({"smtpFrom", "format"}, "SMTP from address is not valid: {}\n", address);
}

// The mail server gets these as they are: bare addresses, or local users.
Result<void> checkRecipients(const std::string& list) {
  for (const std::string& entry : CommaList(list)) {
    const auto parsed = MailAddress::Parse(entry);
    const bool isLocal = entry.find_first_of("@<>;, ") == entry.npos;
    if (!isLocal && (!parsed || parsed->Address != entry))
      return FailAt({"smtpTo", "format"}, "SMTP recipient is not a mail address: {}\n", entry);
  }
  return {};
}

Result<void> normalizeServer(std::string& host, const char* key) {
  if (Trim(host).empty()) return {};
  auto name = net::NormalizeHost(host);
  if (!name)
    return FailAt({key, "format"}, "{} must be a host name without scheme, port or path: {}\n", key, host);
  host = *std::move(name);
  return {};
}

// One wrong entry turns the bot off for all admins.
Result<void> checkAdminChats(const std::string& list) {
  const auto chats = ParseAdminChats(list);
  return chats ? Result<void>() : Wrap(chats.error(), "tgBotChatId");
}

Result<void> checkBotToken(const std::string& stored) {
  const std::string token = Trim(stored);
  if (token.empty() || IsBotToken(token)) return {};
  return FailAt({"tgBotToken", "format"},
                "tgBotToken is no bot token, which has digits, a colon and 35 characters");
}

// Discord shows names, and hides the ids until its developer mode is on.
Result<void> checkDiscordIds(const std::vector<std::string>& ids, const char* key) {
  for (const std::string& id : ids)
    if (!std::ranges::all_of(id, [](unsigned char c) { return std::isdigit(c); }))
      return FailAt({key, "format"}, "{}: {} is no number", key, Quoted(id));
  return {};
}

// The bot would do without a proxy that it can't use.
Result<void> checkBotProxy(const std::string& address) {
  if (address.empty()) return {};
  const auto url = net::HttpUrl::Parse(address);
  const bool isKnown =
      address.starts_with("socks5://") || address.starts_with("http://") || address.starts_with("https://");
  if (url && isKnown) return {};
  return FailAt({"tgBotProxy", "format"},
                "tgBotProxy must be a URL that begins with socks5://, http:// or https://");
}

Result<void> normalizeUrl(std::string& address, const std::string& key) {
  auto sanitized = TRY(Wrap(net::SanitizeHTTPURL(address), "{}", key));
  address = std::move(sanitized);
  return {};
}

Result<void> checkPattern(const std::string& expression) { return Pattern::Compile(expression); }

Result<void> normalizeSortMode(std::string& mode) {
  if (mode.empty()) mode = "inbound-first";
  if (mode == "inbound-first" || mode == "hosts-first") return {};
  return Fail("subscription host sort mode must be inbound-first or hosts-first");
}

Result<void> normalizeProfileMode(std::string& mode, const std::string& url) {
  if (mode.empty()) mode = Trim(url).empty() ? "none" : "custom";
  if (mode == "none" || mode == "builtin" || mode == "custom") return {};
  return Fail("subscription profile mode must be none, builtin, or custom");
}

// What lacks a part that it needs can't work, so it isn't stored as switched on.
Result<void> checkPart(bool isOn, const std::string& part, const char* key) {
  return isOn && Trim(part).empty() ? FailAt({key, "required"}, "{} is missing", key) : Result<void>();
}

// Requests to addresses that operators enter never reach private networks. What a name leads to may change,
// so that is told when it is used.
Result<void> checkReport(const AllSetting& settings) {
  constexpr const char* key = "externalTrafficInformURI";
  const std::string& url = settings.ExternalTrafficInformURI;
  TRY(checkPart(settings.ExternalTrafficInformEnable, url, key));
  if (!settings.ExternalTrafficInformEnable) return {};
  const std::string host = TRY(Wrap(net::HttpUrl::Parse(url), key)).Host;
  const auto address = net::Address::Parse(host);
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
  for (const FormatSettings& format : SubscriptionFormats())
    if (settings.*format.Enable) paths.push_back(settings.*format.Path);
  std::ranges::sort(paths);
  const auto twice = std::ranges::adjacent_find(paths);
  if (twice == paths.end()) return {};
  return Fail("two subscription routes have the same path: {}", *twice);
}

std::vector<SettingRule> formatRules() {
  using S = AllSetting;
  std::vector<SettingRule> rules;
  SettingRule apart{.Check = checkSubscriptionPaths};
  for (const FormatSettings& format : SubscriptionFormats()) {
    const std::string path = format.Key("Path"), uri = format.Key("URI");
    const std::string label = fmt::format("subscription {}path", format.Label);
    rules.push_back({{path}, [=](S& s) { return normalizePath(s.*format.Path, label); }});
    rules.push_back({{uri}, [=](S& s) { return normalizeUrl(s.*format.Uri, uri); }});
    apart.Keys.push_back(path);
  }
  for (const FormatSettings& format : SubscriptionFormats()) apart.Keys.push_back(format.Key("Enable"));
  rules.push_back(std::move(apart));
  return rules;
}

}  // namespace

std::vector<SettingRule> PlainSettingRules(std::int64_t panelPort) {
  using S = AllSetting;
  std::vector<SettingRule> rules = {
      {{"webListen"}, [](S& s) { return normalizeAddress(s.WebListen, "web listen is not valid ip:"); }},
      {{"subListen"}, [](S& s) { return normalizeAddress(s.SubListen, "Sub listen is not valid ip:"); }},
      {{"webDomain"}, [](S& s) { return normalizeDomain(s.WebDomain, "web domain"); }},
      {{"subDomain"}, [](S& s) { return normalizeDomain(s.SubDomain, "subscription domain"); }},
      {{"webPort"}, [](S& s) { return checkPort(s.WebPort, "web port is not a valid port:"); }},
      {{"subPort"}, [](S& s) { return checkPort(s.SubPort, "Sub port is not a valid port:"); }},
      {{"subPort", "subListen", "webPort", "webListen"}, [=](S& s) { return checkListeners(s, panelPort); }},
      {{"webCertFile", "webKeyFile"},
       [](S& s) {
         return checkCertificate({"webCertFile", s.WebCertFile}, {"webKeyFile", s.WebKeyFile});
       }},
      {{"subCertFile", "subKeyFile"},
       [](S& s) {
         return checkCertificate({"subCertFile", s.SubCertFile}, {"subKeyFile", s.SubKeyFile});
       }},
      {{"webBasePath"}, [](S& s) { return normalizeBasePath(s.WebBasePath); }},
      {{"subHostSortMode"}, [](S& s) { return normalizeSortMode(s.SubHostSortMode); }},
      {{"subProfileMode"}, [](S& s) { return normalizeProfileMode(s.SubProfileMode, s.SubProfileUrl); }},
      {{"subJsonUserAgentRegex"}, [](S& s) { return checkPattern(s.SubJsonUserAgentRegex); }},
      {{"subClashUserAgentRegex"}, [](S& s) { return checkPattern(s.SubClashUserAgentRegex); }},
      {{"subJsonFinalMask"}, [](S& s) { return checkFinalMask(s.SubJsonFinalMask); }},
      {{"externalTrafficInformURI"},
       [](S& s) { return normalizeUrl(s.ExternalTrafficInformURI, "externalTrafficInformURI"); }},
      {{"trustedProxyCIDRs"},
       [](S& s) {
         return checkAddressList(s.TrustedProxyCIDRs, Zones::Refused, "trusted proxy CIDR is not valid:");
       }},
      {{"ipLimitAllowlist"},
       [](S& s) {
         return checkAddressList(s.IpLimitAllowlist, Zones::Allowed,
                                 "IP limit allowlist entry is not valid:");
       }},
      {{"timeLocation"}, [](S& s) { return checkTimeZone(s.TimeLocation); }},
      {{"tgBotToken"}, [](S& s) { return checkBotToken(s.TgBotToken); }},
      {{"tgBotChatId"}, [](S& s) { return checkAdminChats(s.TgBotChatId); }},
      {{"tgBotProxy"}, [](S& s) { return checkBotProxy(s.TgBotProxy); }},
      {{"tgBotAPIServer"}, [](S& s) { return normalizeUrl(s.TgBotAPIServer, "tgBotAPIServer"); }},
      {{"tgRunTime"}, [](S& s) { return checkSchedule(s.TgRunTime, "tgRunTime"); }},
      {{"discordChannelId"},
       [](S& s) { return checkDiscordIds({Trim(s.DiscordChannelId)}, "discordChannelId"); }},
      {{"discordAdminIds"},
       [](S& s) { return checkDiscordIds(CommaList(s.DiscordAdminIds), "discordAdminIds"); }},
      {{"discordRunTime"}, [](S& s) { return checkSchedule(s.DiscordRunTime, "discordRunTime"); }},
      {{"smtpHost"}, [](S& s) { return normalizeServer(s.SmtpHost, "smtpHost"); }},
      {{"smtpFrom"}, [](S& s) { return checkSender(s.SmtpFrom); }},
      {{"smtpTo"}, [](S& s) { return checkRecipients(s.SmtpTo); }},
      {{"ldapHost"}, [](S& s) { return normalizeServer(s.LdapHost, "ldapHost"); }},
      {{"ldapSyncCron"}, [](S& s) { return checkSchedule(s.LdapSyncCron, "ldapSyncCron"); }},
      {{"discordChannelId", "discordBotEnable"},
       [](S& s) { return checkPart(s.DiscordBotEnable, s.DiscordChannelId, "discordChannelId"); }},
      {{"smtpHost", "smtpEnable"}, [](S& s) { return checkPart(s.SmtpEnable, s.SmtpHost, "smtpHost"); }},
      {{"smtpFrom", "smtpUsername", "smtpEnable"},
       [](S& s) { return checkPart(s.SmtpEnable, s.SmtpFrom + s.SmtpUsername, "smtpFrom"); }},
      {{"smtpTo", "smtpEnable"}, [](S& s) { return checkPart(s.SmtpEnable, s.SmtpTo, "smtpTo"); }},
      {{"ldapHost", "ldapEnable"}, [](S& s) { return checkPart(s.LdapEnable, s.LdapHost, "ldapHost"); }},
      {{"externalTrafficInformURI", "externalTrafficInformEnable"}, checkReport},
  };
  std::ranges::move(formatRules(), std::back_inserter(rules));
  return rules;
}

}  // namespace store
