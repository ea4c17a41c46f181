// What published versions have stored and sent. Older databases, backups and nodes know no other names,
// whatever the members are called. New ones join the list once a version that has them is published.
#include <map>
#include <sstream>

#include <gmock/gmock.h>

#include "db/record.h"
#include "model/clients/client.h"
#include "model/panel/all_setting.h"
#include "store/panel/setting_keys.h"
#include "store/schema/tables.h"

namespace {

using testing::HasSubstr;

// Columns by their table, the keys of settings, and those of a client's entry.
constexpr const char* published = R"(
api_tokens: name token enabled created_at scope expires_at
client_external_links: client_id kind value remark enable expiry_time name_prefix last_fetch_at
  last_fetch_error sort_index created_at
client_global_traffics: master_guid email up down updated_at
client_groups: name reset_up reset_down created_at updated_at
client_hwids: sub_id hwid_hash first_seen last_seen user_agent device_os os_version device_model
client_inbounds: client_id inbound_id flow_override password_override created_at
client_traffics: inbound_id enable email up down expiry_time total reset reset_day reset_weekday reset_max
  reset_count last_online last_sub_fetch
clients: email sub_id uuid password auth flow security reverse client_host_rule_ids wg_private_key
  wg_public_key wg_allowed_ips wg_pre_shared_key wg_keep_alive wg_keep_alive_range forwarded_ports secret
  ad_tag limit_ip limit_hwid total_gb expiry_time enable tg_id group_name comment reset reset_day
  reset_weekday reset_max traffic_reset traffic_reset_day sync_orphaned_at created_at updated_at
history_of_seeders: seeder_name
host_tombstones: host_id inbound_id
hosts: group_id inbound_id sort_order remark server_description is_disabled is_hidden tags address port
  security sni snis sni_shared_random host_header path alpn fingerprint cipher_suites
  override_sni_from_address keep_sni_blank pinned_peer_cert_sha256 verify_peer_cert_by_name allow_insecure
  ech_config_list mux_params sockopt_params final_mask vless_route exclude_from_sub_types mihomo_ip_version
  mihomo_x25519 shuffle_host random_count node_guids created_at updated_at
inbound_client_ips: client_email ips
inbound_fallbacks: master_id child_id name alpn path dest xver sort_order
inbounds: user_id up down total remark sub_sort_index exclude_from_sub enable expiry_time traffic_reset
  traffic_reset_day last_traffic_reset_time listen port protocol settings stream_settings tag sniffing
  node_id share_addr_strategy share_addr disable_flow origin_node_guid
node_client_ips: node_guid email ips
node_client_traffics: node_id email up down reset_count row_id
node_pending_inbound_resets: inbound_id queued_at
node_pending_resets: node_id email queued_at
node_seen_inbounds: node_id inbound_id id_there tag tag_here settings form
nodes: name remark scheme address port base_path api_token enable allow_private_address tls_verify_mode
  pinned_cert_sha256 inbound_sync_mode inbound_tags outbound_tag guid data_id status last_heartbeat
  latency_ms xray_version panel_version cpu_pct mem_pct uptime_secs unavailable_metrics net_up net_down
  last_error xray_state xray_error config_dirty config_dirty_at inbounds_adopted_at down_notified created_at
  updated_at
outbound_subscriptions: remark url enabled allow_private allow_insecure user_agent tag_prefix
  update_interval priority prepend last_updated last_error last_fetched_outbounds link_identities created_at
  updated_at
outbound_traffics: tag up down total
settings: key value
sub_balancers: remark strategy inbound_ids member_weights sort_order enabled created_at updated_at
users: username password login_epoch
setting: webListen webDomain webPort webCertFile webKeyFile webBasePath sessionMaxAge trustedProxyCIDRs
  realityScanCandidates ipLimitAllowlist panelOutbound pageSize expireDiff trafficDiff remarkTemplate
  subShowIdentityOnAllLinks subInfoNodeEnable subHostSortMode subCalendarExpireInclusive subExpiredTemplate
  subTrafficDepletedTemplate datepicker tgBotEnable tgBotToken tgBotProxy tgBotAPIServer tgBotChatId
  tgRunTime tgBotBackup tgCpu tgMemory tgLang tgEnabledEvents smtpEnable smtpHost smtpPort smtpUsername
  smtpPassword smtpFrom smtpFromName smtpTo smtpEncryptionType smtpEnabledEvents smtpCpu smtpMemory
  discordBotEnable discordBotToken discordChannelId discordAdminIds discordRunTime discordBotBackup
  discordCpu discordMemory discordLang discordEnabledEvents outboundDownThreshold nodeDownThreshold
  timeLocation twoFactorEnable twoFactorToken happLinkEnable subEnable subJsonEnable subJsonAutoDetect
  subJsonAlwaysArray subJsonUserAgentRegex subClashAutoDetect subClashUserAgentRegex subTitle subSupportUrl
  subProfileMode subProfileUrl subAnnounce subEnableRouting subRoutingRules subIncyEnableRouting
  subIncyRoutingRules subListen subPort subPath subDomain subCertFile subKeyFile externalSubUserAgent
  subUpdates externalTrafficInformEnable externalTrafficInformURI restartXrayOnClientDisable subEncrypt
  subURI subJsonPath subJsonURI subClashEnable subClashPath subClashURI subClashEnableRouting subClashRules
  subClashRemoteDNS subJsonMux subJsonRules subJsonRoutingRules subJsonDns subJsonFinalMask
  subJsonObservatory subThemeDir subHideSettings subHappAutoDetect subHappProviderId subHappNewUrl
  subHappFallbackUrl subHappSubInfoColor subHappSubInfoText subHappSubInfoButtonText
  subHappSubInfoButtonLink subHappSubExpire subHappSubExpireButtonLink subHappNotificationExpire
  subHappNoLimit subHappAlwaysHwid subHappTunMode subHappTunType subHappExcludeRoutes subHappExcludeApns
  subHappColorProfile subHappPingType subHappAutoConnect subHappAutoConnectType subHappPerAppMode
  subHappPerAppList subHappLocalProxyAuth subIncyAppAutoDetect subIncyProfileDescription subIncySortOrder
  subIncySupportEmail subIncyAnnounceUrl subIncyPremiumUrl subIncyBannerText subIncyBannerButtonText
  subIncyBannerButtonUrl subIncyBannerBgColor subIncyBannerButtonColor subIncyHideUrl subIncyHideCheck
  subIncyNoLimitEnabled subIncyPerAppEnable subIncyPerAppMode subIncyPerAppList subIncyFragmentationEnable
  subIncyFragmentLength subIncyFragmentInterval subIncyFragmentPackets subIncyNoisesEnable subIncyNoisesType
  subIncyNoisesPacket subIncyNoisesDelay subIncyResolveEnable subIncyResolveDnsDomain subIncyResolveDnsIp
  ldapEnable ldapHost ldapPort ldapUseTLS ldapInsecureSkipVerify ldapBindDN ldapPassword ldapBaseDN
  ldapUserFilter ldapUserAttr ldapVlessField ldapSyncCron ldapFlagField ldapTruthyValues ldapInvertFlag
  ldapInboundTags ldapAutoCreate ldapAutoDelete ldapDefaultTotalGB ldapDefaultExpiryDays ldapDefaultLimitIP
  warpUpdateInterval xrayTemplateConfig xrayOutboundTestUrl devChannelEnable warp warpLastUpdate nord pia
  panelGuid twoFactorUsedCodes nodeMtlsCaCertPem nodeMtlsCaKeyPem nodeMtlsClientCertPem
  nodeMtlsClientKeyPem nodeMtlsClientCertSha256 nodeMtlsClientCAPem
entry: reverse keepAlive forwardedPorts allowedIPsByInbound id security password flow auth privateKey
  publicKey allowedIPs clientHostRuleIds preSharedKey secret adTag email limitIp totalGB expiryTime enable
  tgId subId group comment reset resetDay resetWeekday resetMax trafficReset trafficResetDay created_at
  updated_at
)";

// What their values are counted in.
constexpr std::pair<const char*, const char*> publishedUnits[] = {
    {"bytes", R"(
client_traffics: up down total
clients: total_gb
inbounds: up down total
nodes: net_up net_down
outbound_traffics: up down total
entry: totalGB)"},
    {"GiB", "setting: trafficDiff ldapDefaultTotalGB"},
    {"milliseconds", R"(
client_external_links: expiry_time last_fetch_at created_at
client_groups: created_at updated_at
client_traffics: expiry_time last_online last_sub_fetch
clients: expiry_time created_at updated_at
hosts: created_at updated_at
inbounds: expiry_time last_traffic_reset_time
nodes: config_dirty_at created_at updated_at
outbound_subscriptions: created_at updated_at
sub_balancers: created_at updated_at
entry: expiryTime created_at updated_at)"},
    {"in seconds", R"(
nodes: last_heartbeat
outbound_subscriptions: update_interval last_updated
entry: keepAlive)"},
    {"in minutes", "setting: sessionMaxAge"},
    {"in hours", "setting: subUpdates"},
    {"days", R"(
client_traffics: reset
clients: reset
setting: expireDiff warpUpdateInterval
entry: reset)"},
};

// Returns each name with what its field means.
std::map<std::string, std::string> currentNames() {
  // The map is keyed by place and name together, so a column "up" that several tables have stands
  // once for each of them. Its values are the texts of Field::Meaning, in which KeepTheirUnits
  // looks for the unit.
  std::map<std::string, std::string> names;
  // The key is spelt place, colon, one space, name: add("clients", "email", ...) makes "clients:
  // email". namesIn() must build the same spelling from the lists, since both tests compare whole
  // strings. If one side changes its separator, every published name counts as gone.
  const auto add = [&](const std::string& place, const char* name, const char* meaning) {
    // Tables and JSON entries share the type Field, and one that has no name for the place asked
    // about gives null and is left out. A null meaning is stored as an empty text, because a
    // std::string can't be assigned from a null pointer.
    if (name) names[place + ": " + name] = meaning ? meaning : "";
  };
  // The defaults come first because they bring no meanings. A setting that AllSetting lists too is
  // then written again with its meaning by the next loop; in the opposite order its meaning would
  // be wiped and KeepTheirUnits would fail for it. The pointer from c_str() only has to last for
  // the call, as add copies the name into the key.
  for (const auto& [key, value] : store::SettingDefaults(Environment())) add("setting", key.c_str(), nullptr);
  // A setting found only among the defaults still counts as kept, but its meaning stays empty. It
  // therefore can't be listed in publishedUnits unless it gets a field here with a text that names
  // the unit.
  for (const Field& field : AllSetting::Fields()) add("setting", field.Json, field.Meaning);
  // The names are taken from what the tables declare and not from a live database, so no engine is
  // needed. A table that is dropped from store::Tables() takes all its columns with it, and each
  // published one is then reported by itself.
  for (const db::Table* table : store::Tables())
    for (const Field& field : table->Columns) add(table->Name, field.Column, field.Meaning);
  // A client's entry has a place of its own because its JSON keys differ from the columns of the
  // clients table: "entry: totalGB" and "clients: total_gb" are both published, and each has to be
  // kept by itself.
  for (const Field& field : Client::Fields()) add("entry", field.Json, field.Meaning);
  return names;
}

// Splits a list at any white space, so line breaks and indentation in the raw strings above mean
// nothing. A word that ends with a colon opens a place, which holds for all words up to the next
// such word: "nodes: net_up net_down" gives "nodes: net_up" and "nodes: net_down".
std::vector<std::string> namesIn(const char* list) {
  std::vector<std::string> names;
  std::istringstream words(list);
  // It lives outside the loop so that a place reaches over the continuation lines of its list. A
  // name written before the first place would come out bare and match nothing, as each key of
  // currentNames() begins with a place.
  std::string place;
  // The colon stays part of the place and one space is added, which gives exactly the separator
  // that currentNames() uses. A table's name and its colon must be written without a space between
  // them, or the name would be taken for a column of the table before.
  for (std::string word; words >> word;)
    if (word.ends_with(':')) place = word + " ";
    else names.push_back(place + word);
  return names;
}

// It starts with a semicolon because it is appended to a finished clause, as in "clients: email is
// gone; ...".
constexpr const char* advice = "; \"A renamed key\" in docs/recipes.md tells what to do";

// The check goes one way: a current name that isn't published yet passes, while a published one
// that is missing fails. Renaming a C++ member alone does no harm; what counts is the Column or
// Json text of its Field.
TEST(PublishedNamesTest, AreKept) {
  const auto current = currentNames();
  // EXPECT rather than ASSERT lets the loop go on, so one run names everything that is gone.
  for (const std::string& name : namesIn(published))
    EXPECT_TRUE(current.contains(name)) << name << " is gone" << advice;
}

// The unit is searched for as a part of the field's meaning, so the text may be reworded as long
// as the unit stays in it. The units "in seconds", "in minutes" and "in hours" carry their
// preposition on purpose: a plain "seconds" is also found within "milliseconds", and a field
// changed from one to the other would pass unnoticed.
TEST(PublishedNamesTest, KeepTheirUnits) {
  // Not const, since operator[] below adds an empty meaning for a name that is missing. Such a
  // name then fails here as well, with the message about its unit, beside the failure in AreKept.
  auto current = currentNames();
  for (const auto& [unit, list] : publishedUnits)
    for (const std::string& name : namesIn(list))
      EXPECT_THAT(current[name], HasSubstr(unit)) << name << " is counted in something else" << advice;
}

}  // namespace
