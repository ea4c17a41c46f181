// Every setting of the settings page, with its default. A setting's JSON name is also its key in the table
// `settings`. Fields() tells the units.
#pragma once

#include "base/json/fields.h"

struct AllSetting {
  // Panel listener, proxies and lists
  std::string WebListen;
  std::string WebDomain;
  std::int64_t WebPort = 2053;
  std::string WebCertFile;
  std::string WebKeyFile;
  std::string WebBasePath = "/";
  std::int64_t SessionMaxAge = 1440;
  std::string TrustedProxyCIDRs = "127.0.0.1/32,::1/128";
  std::string RealityScanCandidates =
      "www.microsoft.com:443,www.apple.com:443,www.amazon.com:443,www.nvidia.com:443,www.amd.com:443,"
      "www.intel.com:443,www.cisco.com:443,www.oracle.com:443,www.mozilla.org:443,www.samsung.com:443";
  std::string IpLimitAllowlist;
  std::string PanelOutbound;
  std::int64_t PageSize = 25;
  std::int64_t ExpireDiff = 0;
  std::int64_t TrafficDiff = 0;

  // Remarks and dates
  std::string RemarkTemplate = "{{INBOUND}}-{{EMAIL}}|📊{{TRAFFIC_LEFT}}|⏳{{DAYS_LEFT}}D";
  bool SubShowIdentityOnAllLinks = false;
  bool SubInfoNodeEnable = false;
  std::string SubHostSortMode = "inbound-first";
  bool SubCalendarExpireInclusive = false;
  std::string SubExpiredTemplate = "⛔ {{EMAIL}} | Expired: {{EXPIRE_DATE}}";
  std::string SubTrafficDepletedTemplate =
      "🚫 {{EMAIL}} | Traffic Depleted | {{TRAFFIC_USED}}/{{TRAFFIC_TOTAL}}";
  std::string Datepicker = "gregorian";

  // Telegram bot
  bool TgBotEnable = false;
  std::string TgBotToken;
  std::string TgBotProxy;
  std::string TgBotAPIServer;
  std::string TgBotChatId;
  std::string TgRunTime = "@daily";
  bool TgBotBackup = false;
  std::int64_t TgCpu = 80;
  std::int64_t TgMemory = 80;
  std::string TgLang = "en-US";
  std::string TgEnabledEvents = "login.attempt,cpu.high,xray.crash,node.down,client.disturbs";

  // E-mail
  bool SmtpEnable = false;
  std::string SmtpHost;
  std::int64_t SmtpPort = 587;
  std::string SmtpUsername;
  std::string SmtpPassword;
  std::string SmtpFrom;
  std::string SmtpFromName;
  std::string SmtpTo;
  std::string SmtpEncryptionType = "starttls";
  std::string SmtpEnabledEvents = "login.attempt,cpu.high,xray.crash,node.down,client.disturbs";
  std::int64_t SmtpCpu = 80;
  std::int64_t SmtpMemory = 80;

  // Discord bot
  bool DiscordBotEnable = false;
  std::string DiscordBotToken;
  std::string DiscordChannelId;
  std::string DiscordAdminIds;
  std::string DiscordRunTime = "@daily";
  bool DiscordBotBackup = false;
  std::int64_t DiscordCpu = 80;
  std::int64_t DiscordMemory = 80;
  std::string DiscordLang = "en-US";
  std::string DiscordEnabledEvents = "login.attempt,cpu.high,xray.crash,node.down,client.disturbs";

  // Thresholds, time zone, two-factor login
  std::int64_t OutboundDownThreshold = 3;
  std::int64_t NodeDownThreshold = 1;
  std::string TimeLocation = "Local";
  bool TwoFactorEnable = false;
  std::string TwoFactorToken;

  // Subscription server
  bool HappLinkEnable = false;
  bool SubEnable = true;
  bool SubJsonEnable = false;
  bool SubJsonAutoDetect = false;
  bool SubJsonAlwaysArray = false;
  std::string SubJsonUserAgentRegex;
  bool SubClashAutoDetect = false;
  std::string SubClashUserAgentRegex;
  std::string SubTitle;
  std::string SubSupportUrl;
  std::string SubProfileMode = "none";
  std::string SubProfileUrl;
  std::string SubAnnounce;
  bool SubEnableRouting = false;
  std::string SubRoutingRules;
  bool SubIncyEnableRouting = false;
  std::string SubIncyRoutingRules;
  std::string SubListen;
  std::int64_t SubPort = 2096;
  std::string SubPath = "/sub/";
  std::string SubDomain;
  std::string SubCertFile;
  std::string SubKeyFile;
  std::string ExternalSubUserAgent;
  std::int64_t SubUpdates = 12;
  bool ExternalTrafficInformEnable = false;
  std::string ExternalTrafficInformURI;
  bool RestartXrayOnClientDisable = true;
  bool SubEncrypt = true;
  std::string SubURI;
  std::string SubJsonPath = "/json/";
  std::string SubJsonURI;
  bool SubClashEnable = false;
  std::string SubClashPath = "/clash/";
  std::string SubClashURI;
  bool SubClashEnableRouting = false;
  std::string SubClashRules;
  bool SubClashRemoteDNS = false;
  std::string SubJsonMux;
  std::string SubJsonRules;
  std::string SubJsonRoutingRules;
  std::string SubJsonDns;
  std::string SubJsonFinalMask;
  std::string SubJsonObservatory;
  std::string SubThemeDir;
  bool SubHideSettings = false;

  // Subscription headers for the Happ app
  bool SubHappAutoDetect = false;
  std::string SubHappProviderId;
  std::string SubHappNewUrl;
  std::string SubHappFallbackUrl;
  std::string SubHappSubInfoColor = "blue";
  std::string SubHappSubInfoText;
  std::string SubHappSubInfoButtonText;
  std::string SubHappSubInfoButtonLink;
  bool SubHappSubExpire = false;
  std::string SubHappSubExpireButtonLink;
  bool SubHappNotificationExpire = false;
  bool SubHappNoLimit = false;
  bool SubHappAlwaysHwid = false;
  std::string SubHappTunMode;
  std::string SubHappTunType;
  std::string SubHappExcludeRoutes;
  bool SubHappExcludeApns = false;
  std::string SubHappColorProfile;
  std::string SubHappPingType;
  bool SubHappAutoConnect = false;
  std::string SubHappAutoConnectType = "lowestdelay";
  std::string SubHappPerAppMode = "off";
  std::string SubHappPerAppList;
  std::string SubHappLocalProxyAuth = "auto";

  // Subscription headers for the Incy app
  bool SubIncyAppAutoDetect = false;
  std::string SubIncyProfileDescription;
  std::string SubIncySortOrder;
  std::string SubIncySupportEmail;
  std::string SubIncyAnnounceUrl;
  std::string SubIncyPremiumUrl;
  std::string SubIncyBannerText;
  std::string SubIncyBannerButtonText;
  std::string SubIncyBannerButtonUrl;
  std::string SubIncyBannerBgColor;
  std::string SubIncyBannerButtonColor;
  std::string SubIncyHideUrl;
  std::string SubIncyHideCheck;
  std::string SubIncyNoLimitEnabled;
  std::string SubIncyPerAppEnable;
  std::string SubIncyPerAppMode;
  std::string SubIncyPerAppList;
  std::string SubIncyFragmentationEnable;
  std::string SubIncyFragmentLength;
  std::string SubIncyFragmentInterval;
  std::string SubIncyFragmentPackets;
  std::string SubIncyNoisesEnable;
  std::string SubIncyNoisesType;
  std::string SubIncyNoisesPacket;
  std::string SubIncyNoisesDelay;
  std::string SubIncyResolveEnable;
  std::string SubIncyResolveDnsDomain;
  std::string SubIncyResolveDnsIp;

  // LDAP
  bool LdapEnable = false;
  std::string LdapHost;
  std::int64_t LdapPort = 389;
  bool LdapUseTLS = false;
  bool LdapInsecureSkipVerify = false;
  std::string LdapBindDN;
  std::string LdapPassword;
  std::string LdapBaseDN;
  std::string LdapUserFilter = "(objectClass=person)";
  std::string LdapUserAttr = "mail";
  std::string LdapVlessField = "vless_enabled";
  std::string LdapSyncCron = "@every 1m";
  std::string LdapFlagField;
  std::string LdapTruthyValues = "true,1,yes,on";
  bool LdapInvertFlag = false;
  std::string LdapInboundTags;
  bool LdapAutoCreate = false;
  bool LdapAutoDelete = false;
  std::int64_t LdapDefaultTotalGB = 0;
  std::int64_t LdapDefaultExpiryDays = 0;
  std::int64_t LdapDefaultLimitIP = 0;

  // WARP
  std::int64_t WarpUpdateInterval = 0;

  static std::span<const Field> Fields();
};

// The settings as they are sent to the settings page: secrets are blanked, and flags show which of them are
// set.
struct AllSettingView : AllSetting {
  bool HasTgBotToken = false;
  bool HasTwoFactorToken = false;
  bool HasLdapPassword = false;
  bool HasApiToken = false;
  bool HasWarpSecret = false;
  bool HasNordSecret = false;
  bool HasSmtpPassword = false;
  bool HasDiscordBotToken = false;

  static std::span<const Field> Fields();
};

// Returns a setting in the text form in which it is stored. `field` is one of AllSetting::Fields().
std::string GetText(const AllSetting& settings, const Field& field);

// Parses a stored text into a setting. Returns false, and changes nothing, if the text doesn't parse.
bool SetText(AllSetting& settings, const Field& field, const std::string& text);

// Parses the stored text of a setting: a bool in its usual spellings ("true", "T", "1", ...), a decimal
// integer, or any string. Returns false, and leaves `value` unchanged, if the text doesn't parse.
bool ReadText(const std::string& text, bool& value);
bool ReadText(const std::string& text, std::int64_t& value);
bool ReadText(const std::string& text, std::string& value);
