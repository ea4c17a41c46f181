#include "model/panel/all_setting.h"

#include "base/text/text.h"
#include "model/meanings.h"

std::span<const Field> AllSetting::Fields() {
  static constexpr Field fields[] = {
      Key<&AllSetting::WebListen>("webListen"),
      Key<&AllSetting::WebDomain>("webDomain"),
      Key<&AllSetting::WebPort>("webPort").Must("min=1,max=65535"),
      Key<&AllSetting::WebCertFile>("webCertFile"),
      Key<&AllSetting::WebKeyFile>("webKeyFile"),
      Key<&AllSetting::WebBasePath>("webBasePath"),
      Key<&AllSetting::SessionMaxAge>("sessionMaxAge").Means("in minutes").Must("min=1,max=525600"),
      Key<&AllSetting::TrustedProxyCIDRs>("trustedProxyCIDRs"),
      Key<&AllSetting::RealityScanCandidates>("realityScanCandidates"),
      Key<&AllSetting::IpLimitAllowlist>("ipLimitAllowlist"),
      Key<&AllSetting::PanelOutbound>("panelOutbound"),
      Key<&AllSetting::PageSize>("pageSize").Means("clients on a page").Must("min=0,max=1000"),
      Key<&AllSetting::ExpireDiff>("expireDiff").Means("warns so many days before the end").Must("min=0"),
      Key<&AllSetting::TrafficDiff>("trafficDiff")
          .Means("warns when less than this is left, in GiB")
          .Must("min=0,max=100"),
      Key<&AllSetting::RemarkTemplate>("remarkTemplate"),
      Key<&AllSetting::SubShowIdentityOnAllLinks>("subShowIdentityOnAllLinks"),
      Key<&AllSetting::SubInfoNodeEnable>("subInfoNodeEnable"),
      Key<&AllSetting::SubHostSortMode>("subHostSortMode"),
      Key<&AllSetting::SubCalendarExpireInclusive>("subCalendarExpireInclusive"),
      Key<&AllSetting::SubExpiredTemplate>("subExpiredTemplate"),
      Key<&AllSetting::SubTrafficDepletedTemplate>("subTrafficDepletedTemplate"),
      Key<&AllSetting::Datepicker>("datepicker"),
      Key<&AllSetting::TgBotEnable>("tgBotEnable"),
      Key<&AllSetting::TgBotToken>("tgBotToken"),
      Key<&AllSetting::TgBotProxy>("tgBotProxy"),
      Key<&AllSetting::TgBotAPIServer>("tgBotAPIServer"),
      Key<&AllSetting::TgBotChatId>("tgBotChatId"),
      Key<&AllSetting::TgRunTime>("tgRunTime"),
      Key<&AllSetting::TgBotBackup>("tgBotBackup"),
      Key<&AllSetting::TgCpu>("tgCpu").Means(InPercent).Must("min=0,max=100"),
      Key<&AllSetting::TgMemory>("tgMemory").Means(InPercent).Must("min=0,max=100"),
      Key<&AllSetting::TgLang>("tgLang"),
      Key<&AllSetting::TgEnabledEvents>("tgEnabledEvents"),
      Key<&AllSetting::SmtpEnable>("smtpEnable"),
      Key<&AllSetting::SmtpHost>("smtpHost"),
      Key<&AllSetting::SmtpPort>("smtpPort").Must("min=1,max=65535"),
      Key<&AllSetting::SmtpUsername>("smtpUsername"),
      Key<&AllSetting::SmtpPassword>("smtpPassword"),
      Key<&AllSetting::SmtpFrom>("smtpFrom"),
      Key<&AllSetting::SmtpFromName>("smtpFromName"),
      Key<&AllSetting::SmtpTo>("smtpTo"),
      Key<&AllSetting::SmtpEncryptionType>("smtpEncryptionType").Must("oneof=starttls tls none"),
      Key<&AllSetting::SmtpEnabledEvents>("smtpEnabledEvents"),
      Key<&AllSetting::SmtpCpu>("smtpCpu").Means(InPercent).Must("min=0,max=100"),
      Key<&AllSetting::SmtpMemory>("smtpMemory").Means(InPercent).Must("min=0,max=100"),
      Key<&AllSetting::DiscordBotEnable>("discordBotEnable"),
      Key<&AllSetting::DiscordBotToken>("discordBotToken"),
      Key<&AllSetting::DiscordChannelId>("discordChannelId"),
      Key<&AllSetting::DiscordAdminIds>("discordAdminIds"),
      Key<&AllSetting::DiscordRunTime>("discordRunTime"),
      Key<&AllSetting::DiscordBotBackup>("discordBotBackup"),
      Key<&AllSetting::DiscordCpu>("discordCpu").Means(InPercent).Must("min=0,max=100"),
      Key<&AllSetting::DiscordMemory>("discordMemory").Means(InPercent).Must("min=0,max=100"),
      Key<&AllSetting::DiscordLang>("discordLang"),
      Key<&AllSetting::DiscordEnabledEvents>("discordEnabledEvents"),
      Key<&AllSetting::OutboundDownThreshold>("outboundDownThreshold")
          .Means("failed probes in a row")
          .Must("min=1,max=100"),
      Key<&AllSetting::NodeDownThreshold>("nodeDownThreshold")
          .Means("failed probes in a row")
          .Must("min=1,max=100"),
      Key<&AllSetting::TimeLocation>("timeLocation"),
      Key<&AllSetting::TwoFactorEnable>("twoFactorEnable"),
      Key<&AllSetting::TwoFactorToken>("twoFactorToken"),
      Key<&AllSetting::HappLinkEnable>("happLinkEnable"),
      Key<&AllSetting::SubEnable>("subEnable"),
      Key<&AllSetting::SubJsonEnable>("subJsonEnable"),
      Key<&AllSetting::SubJsonAutoDetect>("subJsonAutoDetect"),
      Key<&AllSetting::SubJsonAlwaysArray>("subJsonAlwaysArray"),
      Key<&AllSetting::SubJsonUserAgentRegex>("subJsonUserAgentRegex"),
      Key<&AllSetting::SubClashAutoDetect>("subClashAutoDetect"),
      Key<&AllSetting::SubClashUserAgentRegex>("subClashUserAgentRegex"),
      Key<&AllSetting::SubTitle>("subTitle"),
      Key<&AllSetting::SubSupportUrl>("subSupportUrl"),
      Key<&AllSetting::SubProfileMode>("subProfileMode"),
      Key<&AllSetting::SubProfileUrl>("subProfileUrl"),
      Key<&AllSetting::SubAnnounce>("subAnnounce"),
      Key<&AllSetting::SubEnableRouting>("subEnableRouting"),
      Key<&AllSetting::SubRoutingRules>("subRoutingRules"),
      Key<&AllSetting::SubIncyEnableRouting>("subIncyEnableRouting"),
      Key<&AllSetting::SubIncyRoutingRules>("subIncyRoutingRules"),
      Key<&AllSetting::SubListen>("subListen"),
      Key<&AllSetting::SubPort>("subPort").Must("min=1,max=65535"),
      Key<&AllSetting::SubPath>("subPath"),
      Key<&AllSetting::SubDomain>("subDomain"),
      Key<&AllSetting::SubCertFile>("subCertFile"),
      Key<&AllSetting::SubKeyFile>("subKeyFile"),
      Key<&AllSetting::ExternalSubUserAgent>("externalSubUserAgent"),
      Key<&AllSetting::SubUpdates>("subUpdates").Means("in hours").Must("min=0,max=525600"),
      Key<&AllSetting::ExternalTrafficInformEnable>("externalTrafficInformEnable"),
      Key<&AllSetting::ExternalTrafficInformURI>("externalTrafficInformURI"),
      Key<&AllSetting::RestartXrayOnClientDisable>("restartXrayOnClientDisable"),
      Key<&AllSetting::SubEncrypt>("subEncrypt"),
      Key<&AllSetting::SubURI>("subURI"),
      Key<&AllSetting::SubJsonPath>("subJsonPath"),
      Key<&AllSetting::SubJsonURI>("subJsonURI"),
      Key<&AllSetting::SubClashEnable>("subClashEnable"),
      Key<&AllSetting::SubClashPath>("subClashPath"),
      Key<&AllSetting::SubClashURI>("subClashURI"),
      Key<&AllSetting::SubClashEnableRouting>("subClashEnableRouting"),
      Key<&AllSetting::SubClashRules>("subClashRules"),
      Key<&AllSetting::SubClashRemoteDNS>("subClashRemoteDNS"),
      Key<&AllSetting::SubJsonMux>("subJsonMux"),
      Key<&AllSetting::SubJsonRules>("subJsonRules"),
      Key<&AllSetting::SubJsonRoutingRules>("subJsonRoutingRules"),
      Key<&AllSetting::SubJsonDns>("subJsonDns"),
      Key<&AllSetting::SubJsonFinalMask>("subJsonFinalMask"),
      Key<&AllSetting::SubJsonObservatory>("subJsonObservatory"),
      Key<&AllSetting::SubThemeDir>("subThemeDir"),
      Key<&AllSetting::SubHideSettings>("subHideSettings"),
      Key<&AllSetting::SubHappAutoDetect>("subHappAutoDetect"),
      Key<&AllSetting::SubHappProviderId>("subHappProviderId"),
      Key<&AllSetting::SubHappNewUrl>("subHappNewUrl"),
      Key<&AllSetting::SubHappFallbackUrl>("subHappFallbackUrl"),
      Key<&AllSetting::SubHappSubInfoColor>("subHappSubInfoColor"),
      Key<&AllSetting::SubHappSubInfoText>("subHappSubInfoText"),
      Key<&AllSetting::SubHappSubInfoButtonText>("subHappSubInfoButtonText"),
      Key<&AllSetting::SubHappSubInfoButtonLink>("subHappSubInfoButtonLink"),
      Key<&AllSetting::SubHappSubExpire>("subHappSubExpire"),
      Key<&AllSetting::SubHappSubExpireButtonLink>("subHappSubExpireButtonLink"),
      Key<&AllSetting::SubHappNotificationExpire>("subHappNotificationExpire"),
      Key<&AllSetting::SubHappNoLimit>("subHappNoLimit"),
      Key<&AllSetting::SubHappAlwaysHwid>("subHappAlwaysHwid"),
      Key<&AllSetting::SubHappTunMode>("subHappTunMode"),
      Key<&AllSetting::SubHappTunType>("subHappTunType"),
      Key<&AllSetting::SubHappExcludeRoutes>("subHappExcludeRoutes"),
      Key<&AllSetting::SubHappExcludeApns>("subHappExcludeApns"),
      Key<&AllSetting::SubHappColorProfile>("subHappColorProfile"),
      Key<&AllSetting::SubHappPingType>("subHappPingType"),
      Key<&AllSetting::SubHappAutoConnect>("subHappAutoConnect"),
      Key<&AllSetting::SubHappAutoConnectType>("subHappAutoConnectType"),
      Key<&AllSetting::SubHappPerAppMode>("subHappPerAppMode"),
      Key<&AllSetting::SubHappPerAppList>("subHappPerAppList"),
      Key<&AllSetting::SubHappLocalProxyAuth>("subHappLocalProxyAuth"),
      Key<&AllSetting::SubIncyAppAutoDetect>("subIncyAppAutoDetect"),
      Key<&AllSetting::SubIncyProfileDescription>("subIncyProfileDescription"),
      Key<&AllSetting::SubIncySortOrder>("subIncySortOrder"),
      Key<&AllSetting::SubIncySupportEmail>("subIncySupportEmail"),
      Key<&AllSetting::SubIncyAnnounceUrl>("subIncyAnnounceUrl"),
      Key<&AllSetting::SubIncyPremiumUrl>("subIncyPremiumUrl"),
      Key<&AllSetting::SubIncyBannerText>("subIncyBannerText"),
      Key<&AllSetting::SubIncyBannerButtonText>("subIncyBannerButtonText"),
      Key<&AllSetting::SubIncyBannerButtonUrl>("subIncyBannerButtonUrl"),
      Key<&AllSetting::SubIncyBannerBgColor>("subIncyBannerBgColor"),
      Key<&AllSetting::SubIncyBannerButtonColor>("subIncyBannerButtonColor"),
      Key<&AllSetting::SubIncyHideUrl>("subIncyHideUrl"),
      Key<&AllSetting::SubIncyHideCheck>("subIncyHideCheck"),
      Key<&AllSetting::SubIncyNoLimitEnabled>("subIncyNoLimitEnabled"),
      Key<&AllSetting::SubIncyPerAppEnable>("subIncyPerAppEnable"),
      Key<&AllSetting::SubIncyPerAppMode>("subIncyPerAppMode"),
      Key<&AllSetting::SubIncyPerAppList>("subIncyPerAppList"),
      Key<&AllSetting::SubIncyFragmentationEnable>("subIncyFragmentationEnable"),
      Key<&AllSetting::SubIncyFragmentLength>("subIncyFragmentLength"),
      Key<&AllSetting::SubIncyFragmentInterval>("subIncyFragmentInterval"),
      Key<&AllSetting::SubIncyFragmentPackets>("subIncyFragmentPackets"),
      Key<&AllSetting::SubIncyNoisesEnable>("subIncyNoisesEnable"),
      Key<&AllSetting::SubIncyNoisesType>("subIncyNoisesType"),
      Key<&AllSetting::SubIncyNoisesPacket>("subIncyNoisesPacket"),
      Key<&AllSetting::SubIncyNoisesDelay>("subIncyNoisesDelay"),
      Key<&AllSetting::SubIncyResolveEnable>("subIncyResolveEnable"),
      Key<&AllSetting::SubIncyResolveDnsDomain>("subIncyResolveDnsDomain"),
      Key<&AllSetting::SubIncyResolveDnsIp>("subIncyResolveDnsIp"),
      Key<&AllSetting::LdapEnable>("ldapEnable"),
      Key<&AllSetting::LdapHost>("ldapHost"),
      Key<&AllSetting::LdapPort>("ldapPort").Must("min=0,max=65535"),
      Key<&AllSetting::LdapUseTLS>("ldapUseTLS"),
      Key<&AllSetting::LdapInsecureSkipVerify>("ldapInsecureSkipVerify"),
      Key<&AllSetting::LdapBindDN>("ldapBindDN"),
      Key<&AllSetting::LdapPassword>("ldapPassword"),
      Key<&AllSetting::LdapBaseDN>("ldapBaseDN"),
      Key<&AllSetting::LdapUserFilter>("ldapUserFilter"),
      Key<&AllSetting::LdapUserAttr>("ldapUserAttr"),
      Key<&AllSetting::LdapVlessField>("ldapVlessField"),
      Key<&AllSetting::LdapSyncCron>("ldapSyncCron"),
      Key<&AllSetting::LdapFlagField>("ldapFlagField"),
      Key<&AllSetting::LdapTruthyValues>("ldapTruthyValues")
          .Means("with commas between them; the DN of a group needs a line of its own"),
      Key<&AllSetting::LdapInvertFlag>("ldapInvertFlag"),
      Key<&AllSetting::LdapInboundTags>("ldapInboundTags"),
      Key<&AllSetting::LdapAutoCreate>("ldapAutoCreate"),
      Key<&AllSetting::LdapAutoDelete>("ldapAutoDelete"),
      Key<&AllSetting::LdapDefaultTotalGB>("ldapDefaultTotalGB")
          .Means("in GiB, unlike a client's totalGB; 0: unlimited")
          .Must("min=0"),
      Key<&AllSetting::LdapDefaultExpiryDays>("ldapDefaultExpiryDays").Means("0: never").Must("min=0"),
      Key<&AllSetting::LdapDefaultLimitIP>("ldapDefaultLimitIP")
          .Means("in addresses; 0: unlimited")
          .Must("min=0"),
      Key<&AllSetting::WarpUpdateInterval>("warpUpdateInterval").Means("in days; 0: never").Must("min=0"),
  };
  return fields;
}

std::span<const Field> AllSettingView::Fields() {
  static const std::vector<Field> fields =
      WithMore(AllSetting::Fields(), {Key<&AllSettingView::HasTgBotToken>("hasTgBotToken"),
                                      Key<&AllSettingView::HasTwoFactorToken>("hasTwoFactorToken"),
                                      Key<&AllSettingView::HasLdapPassword>("hasLdapPassword"),
                                      Key<&AllSettingView::HasApiToken>("hasApiToken"),
                                      Key<&AllSettingView::HasWarpSecret>("hasWarpSecret"),
                                      Key<&AllSettingView::HasNordSecret>("hasNordSecret"),
                                      Key<&AllSettingView::HasSmtpPassword>("hasSmtpPassword"),
                                      Key<&AllSettingView::HasDiscordBotToken>("hasDiscordBotToken")});
  return fields;
}

bool ReadText(const std::string& text, bool& value) {
  constexpr std::string_view yes[] = {"1", "t", "T", "true", "TRUE", "True"};
  constexpr std::string_view no[] = {"0", "f", "F", "false", "FALSE", "False"};
  const bool isYes = std::ranges::find(yes, text) != std::end(yes);
  if (!isYes && std::ranges::find(no, text) == std::end(no)) return false;
  value = isYes;
  return true;
}

bool ReadText(const std::string& text, std::int64_t& value) {
  const auto read = ParseInteger(text);
  if (read) value = *read;
  return read.has_value();
}

bool ReadText(const std::string& text, std::string& value) {
  value = text;
  return true;
}

std::string GetText(const AllSetting& settings, const Field& field) {
  const Member member = field.Of(&settings);
  if (const auto* number = std::get_if<std::int64_t*>(&member)) return std::to_string(**number);
  if (const auto* flag = std::get_if<bool*>(&member)) return **flag ? "true" : "false";
  return *std::get<std::string*>(member);
}

bool SetText(AllSetting& settings, const Field& field, const std::string& text) {
  const Member member = field.Of(&settings);
  if (const auto* number = std::get_if<std::int64_t*>(&member)) return ReadText(text, **number);
  if (const auto* flag = std::get_if<bool*>(&member)) return ReadText(text, **flag);
  return ReadText(text, *std::get<std::string*>(member));
}
