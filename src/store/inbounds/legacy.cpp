/*
 * Pairs narrow reads with single-column or two-column updates, so that a repair can load what it
 * needs, compute the new value and write it back by id. Nothing is parsed or validated here: JSON
 * goes in and out as plain text. The updates touch neither other columns nor hosts, so whatever
 * depends on the changed value is up to the caller.
 */
#include "store/inbounds/legacy.h"

#include "db/expressions.h"
#include "db/record.h"

namespace store {

Result<std::vector<Inbound>> GetInboundsOfProtocols(db::Handle& handle,
                                                    const std::vector<std::string>& protocols) {
  return db::Find<Inbound>(handle, "WHERE " + db::In(handle, "protocol") + " ORDER BY id",
                           db::List(protocols));
}

Result<std::vector<Inbound>> GetInboundsExceptProtocols(db::Handle& handle,
                                                        const std::vector<std::string>& protocols) {
  return db::Find<Inbound>(handle, "WHERE NOT " + db::In(handle, "protocol") + " ORDER BY id",
                           db::List(protocols));
}

Result<std::vector<Inbound>> GetInboundsAllowingFlow(db::Handle& handle) {
  return db::Find<Inbound>(handle, "WHERE protocol = 'vless' AND disable_flow = ? ORDER BY id", false);
}

// Covers all inbounds in no particular order; each entry has its id, which SetInboundShareAddress
// needs to write it back.
Result<std::vector<InboundShareAddress>> GetInboundShareAddresses(db::Handle& handle) {
  std::vector<InboundShareAddress> shares;
  for (auto& [id, strategy, address] : TRY((handle.Query<std::int64_t, std::string, std::string>(
           "SELECT id, share_addr_strategy, share_addr FROM inbounds"))))
    shares.push_back({id, std::move(strategy), std::move(address)});
  return shares;
}

Result<void> SetInboundShareAddress(Write& write, const InboundShareAddress& share) {
  return write.Execute("UPDATE inbounds SET share_addr_strategy = ?, share_addr = ? WHERE id = ?",
                       share.Strategy, share.Address, share.InboundId);
}

Result<std::vector<InboundStream>> GetStreamsWithDomains(db::Handle& handle) {
  std::vector<InboundStream> streams;
  // The search is on the raw text, quotes included, so it is only a rough filter: "domains" may be
  // a key at any depth or a string value. The caller has to parse the settings to know.
  for (auto& [id, port, settings] : TRY((handle.Query<std::int64_t, std::int64_t, std::string>(
           "SELECT id, port, stream_settings FROM inbounds WHERE protocol IN ('vmess', 'vless', 'trojan') "
           "AND stream_settings LIKE '%\"domains\"%'"))))
    streams.push_back({id, port, std::move(settings)});
  return streams;
}

Result<void> SetInboundStreamSettings(Write& write, std::int64_t id, const std::string& settings) {
  // Replaces the whole text, so the caller passes the complete JSON and not just the part that
  // changed.
  return write.Execute("UPDATE inbounds SET stream_settings = ? WHERE id = ?", settings, id);
}

Result<std::map<std::int64_t, std::string>> GetInboundTagsById(db::Handle& handle) {
  return handle.QueryAs<std::map<std::int64_t, std::string>>("SELECT id, tag FROM inbounds");
}

Result<void> SetInboundTag(Write& write, std::int64_t id, const std::string& tag) {
  return write.Execute("UPDATE inbounds SET tag = ? WHERE id = ?", tag, id);
}

}  // namespace store
