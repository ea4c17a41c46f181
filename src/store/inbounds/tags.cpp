#include "store/inbounds/tags.h"

#include <set>

#include "base/json/json.h"
#include "base/text/text.h"
#include "model/inbounds/tags.h"

namespace store {
namespace {

constexpr int mostOfOneName = 99;

}  // namespace

Result<std::vector<std::string>> GetInboundTags(db::Handle& handle) {
  return handle.Query<std::string>("SELECT tag FROM inbounds ORDER BY id");
}

Result<std::optional<std::int64_t>> FindInboundIdByTag(db::Handle& handle, const std::string& tag) {
  const auto ids = TRY(handle.Query<std::int64_t>("SELECT id FROM inbounds WHERE tag = ?", tag));
  return ids.empty() ? std::nullopt : std::optional(ids.front());
}

Result<std::vector<std::string>> GetClientReverseTags(db::Handle& handle) {
  std::set<std::string> tags;
  for (const std::string& text :
       TRY(handle.Query<std::string>("SELECT DISTINCT clients.reverse FROM clients "
                                     "JOIN client_inbounds link ON link.client_id = clients.id "
                                     "JOIN inbounds ON inbounds.id = link.inbound_id "
                                     "WHERE inbounds.protocol = 'vless' AND clients.reverse <> ''"))) {
    const json::value reverse = ParseJson(text).value_or(json::value());
    if (std::string tag = Trim(FindText(reverse, "tag")); !tag.empty()) tags.insert(std::move(tag));
  }
  return std::vector(tags.begin(), tags.end());
}

Result<ReservedTags> GetReservedTags(const Settings& settings) {
  const json::value config = TRY(ParseJson(TRY(settings.GetXrayConfigTemplate())));
  ReservedTags tags{"api"};
  if (const json::object* api = FindObject(config, "api")) tags.emplace(FindText(*api, "tag"));
  for (const json::value& inbound : Elements(config, "inbounds")) tags.emplace(FindText(inbound, "tag"));
  tags.erase("");
  return tags;
}

Result<std::string> ResolveInboundTag(Write& write, const Inbound& inbound, unsigned transports,
                                      const ReservedTags& reserved) {
  const auto taken = TRY(
      write.QueryAs<std::unordered_set<std::string>>("SELECT tag FROM inbounds WHERE id <> ?", inbound.Id));
  const auto isFree = [&](const std::string& tag) { return !taken.contains(tag) && !reserved.contains(tag); };
  if (!inbound.Tag.empty() && isFree(inbound.Tag)) return inbound.Tag;

  const std::string composed = ComposeInboundTag(inbound.Port, inbound.NodeID, transports);
  if (isFree(composed)) return composed;
  for (int number = 2; number <= mostOfOneName; ++number)
    if (std::string tag = fmt::format("{}-{}", composed, number); isFree(tag)) return tag;
  return Fail("could not pick a unique inbound tag for port: {}\n", inbound.Port);
}

Result<void> RenameManagedTag(Write& write, const std::string& from, const std::string& to) {
  if (from == to) return {};
  const char* managed = KeyOf(&AllSetting::LdapInboundTags);
  for (const std::string& stored :
       TRY(write.Query<std::string>("SELECT value FROM settings WHERE key = ?", managed))) {
    std::vector<std::string> tags = CommaList(stored);
    if (std::ranges::find(tags, from) == tags.end()) continue;
    if (to.contains(','))
      return FailAt({"tag", "format"}, "LDAP manages this inbound, so its tag can't contain a comma");
    std::ranges::replace(tags, from, to);
    TRY(write.Execute("UPDATE settings SET value = ? WHERE key = ?", Join(tags, ","), managed));
  }
  return {};
}

}  // namespace store
