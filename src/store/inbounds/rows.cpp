#include "store/inbounds/rows.h"

#include "db/expressions.h"
#include "db/handle.h"
#include "db/kept_texts.h"
#include "db/record.h"
#include "model/inbounds/hosts.h"
#include "model/protocols.h"
#include "store/inbounds/earlier.h"
#include "store/inbounds/hosts.h"

namespace store {
namespace {

Result<void> leaveBalancers(Write& write, std::int64_t id) {
  for (SubBalancer& balancer : TRY(db::Find<SubBalancer>(write, "")))
    if (std::erase(balancer.InboundIds, id) > 0) TRY(db::Save(write, balancer));
  return {};
}

}  // namespace

Result<Inbound> GetInbound(db::Handle& handle, std::int64_t id) {
  return db::First<Inbound>(handle, "WHERE id = ?", id);
}

Result<Inbound> GetInboundForUpdate(Write& write, std::int64_t id) {
  return db::First<Inbound>(write, "WHERE id = ?" + db::ForUpdate(write), id);
}

Result<std::vector<std::int64_t>> AllInboundIds(db::Handle& handle) {
  return handle.Query<std::int64_t>("SELECT id FROM inbounds");
}

Result<InboundPlaces> FindInboundPlaces(db::Handle& handle, const std::vector<std::int64_t>& inboundIds) {
  InboundPlaces places;
  for (auto& [id, protocol, nodeId] :
       TRY((handle.Query<std::int64_t, std::string, std::optional<std::int64_t>>(
           "SELECT id, protocol, node_id FROM inbounds WHERE " + db::InNumbers(handle, "id"),
           db::List(inboundIds)))))
    places[id] = {std::move(protocol), nodeId};
  return places;
}

Result<bool> ServesProtocol(db::Handle& handle, const std::string& protocol) {
  return !TRY(handle.Query<std::int64_t>(
                  "SELECT id FROM inbounds WHERE protocol = ? AND enable AND node_id IS NULL LIMIT 1",
                  protocol))
              .empty();
}

Result<std::vector<std::string>> GetAllStreamSettings(db::Handle& handle) {
  return handle.Query<std::string>("SELECT stream_settings FROM inbounds ORDER BY id");
}

Result<std::vector<Inbound>> GetOwnCertificates(db::Handle& handle) {
  // The core's servers have their certificates in the stream settings.
  const auto ownProtocols =
      ProtocolsWhere([](const ProtocolInfo& one) { return one.RunsOverQuic && !one.OwnServer.empty(); });
  const std::string settingsOfOwn = "CASE WHEN " + db::In(handle, "protocol") + " THEN settings ELSE '' END";
  std::vector<Inbound> inbounds;
  for (auto& [id, tag, protocol, settings, stream, certificates] :
       TRY((handle.Query<std::int64_t, std::string, std::string, std::string, std::string, std::string>(
           "SELECT id, tag, protocol, " + settingsOfOwn +
               ", stream_settings, COALESCE(certificates, '') FROM inbounds "
               "WHERE node_id IS NULL ORDER BY id",
           db::List(ownProtocols)))))
    inbounds.push_back({.Id = id,
                        .Protocol = std::move(protocol),
                        .Settings = {std::move(settings)},
                        .StreamSettings = {std::move(stream)},
                        .Tag = std::move(tag),
                        .Certificates = {std::move(certificates)}});
  return inbounds;
}

Result<std::vector<Inbound>> GetShownCertificates(db::Handle& handle) {
  std::vector<Inbound> inbounds;
  for (auto& [id, tag, certificates] : TRY((handle.Query<std::int64_t, std::string, std::string>(
           "SELECT id, tag, certificates FROM inbounds WHERE enable AND certificates <> '' ORDER BY id"))))
    inbounds.push_back({.Id = id, .Tag = std::move(tag), .Certificates = {std::move(certificates)}});
  return inbounds;
}

Result<void> SaveCertificates(Write& write, const Inbound& inbound) {
  return write.Execute("UPDATE inbounds SET certificates = ? WHERE id = ?", inbound.Certificates.Text,
                       inbound.Id);
}

Result<std::int64_t> InsertInbound(Write& write, const Inbound& inbound) {
  return db::Insert(write, inbound);
}

Result<void> SaveInbound(Write& write, const Inbound& inbound) { return db::Save(write, inbound); }

Result<void> SetInboundSettings(Write& write, std::int64_t id, const std::string& settings) {
  return db::Send(write, fmt::format("UPDATE inbounds SET settings = {} WHERE id = ?", db::NewLongText),
                  settings, id);
}

Result<void> SetInboundEnable(Write& write, std::int64_t id, bool enable) {
  return write.Execute("UPDATE inbounds SET enable = ?, ended_by = '' WHERE id = ?", enable, id);
}

Result<void> SetInboundSubSortIndex(Write& write, std::int64_t id, std::int64_t index) {
  return write.Execute("UPDATE inbounds SET sub_sort_index = ? WHERE id = ?", index, id);
}

Result<void> ResetInboundTraffic(Write& write, std::int64_t id) {
  return write.Execute("UPDATE inbounds SET up = 0, down = 0 WHERE id = ?", id);
}

Result<void> ResetTrafficOfAllInbounds(Write& write) {
  return write.Execute("UPDATE inbounds SET up = 0, down = 0, last_traffic_reset_time = ? WHERE user_id > 0",
                       write.Now);
}

Result<void> DetachInbound(Write& write, std::int64_t inboundId) {
  TRY(NoteLoss(write, inboundId));
  return write.Execute("DELETE FROM client_inbounds WHERE inbound_id = ?", inboundId);
}

Result<void> DeleteInbound(Write& write, std::int64_t id) {
  TRY(DetachInbound(write, id));
  TRY(write.Execute("DELETE FROM inbounds WHERE id = ?", id));
  for (const char* table : {"node_pending_inbound_resets", "earlier_inbounds"})
    TRY(write.Execute(fmt::format("DELETE FROM {} WHERE inbound_id = ?", table), id));
  TRY(DeleteHosts(write, "inbound_id = ?", id));
  return leaveBalancers(write, id);
}

}  // namespace store
