/*
 * Turns traffic figures into JSON messages and broadcasts them through the hub, with fuller ones
 * for the Full audience than for the Brief one. The three Push functions check which audience is
 * listening before they read database rows for it, so absent pages cost no queries. For Full
 * pages, one read of the client rows feeds both "traffic" and "client_stats", so the two messages
 * agree with each other. Failed reads of traffic figures are logged and don't stop the messages
 * that follow.
 */
#include "api/live_traffic.h"

#include "base/logging/logger.h"
#include "model/clients/emails_of.h"
#include "store/traffic/outbounds.h"
#include "store/traffic/rows.h"

namespace api {
namespace {

constexpr std::int64_t mostRowsOfSnapshot = 5000;

// Logs a failed read and goes on with an empty T, such as 0 for a count or an empty list for rows.
// Callers can't tell that from a result that was really empty.
template <class T>
T orNothing(Result<T> read, std::string_view failure) {
  if (read) return *std::move(read);
  logger::Warning("{} {}", failure, read.error().Text);
  return T();
}

struct ClientStats {
  bool IsSnapshot = false;  // Rows has every client, not only the active ones
  std::vector<ClientTraffic> Rows;
};

// The count decides which rows are read: with 5000 clients all of them, with 5001 only those named
// in `activeEmails`. The flag travels with the rows, so that pages know whether a client that
// isn't listed is gone or merely idle.
ClientStats readClientStats(wiring::Storage& storage, const std::vector<std::string>& activeEmails) {
  db::Database& database = storage.Database;
  const bool isSnapshot = orNothing(store::CountClientTraffics(database),
                                    "count client traffics for websocket failed:") <= mostRowsOfSnapshot;
  auto rows = isSnapshot ? store::GetAllClientTraffics(database, storage.Now())
                         : store::GetActiveClientTraffics(database, activeEmails, storage.Now());
  return {isSnapshot, orNothing(std::move(rows), "get client traffics for websocket failed:")};
}

std::string text(const auto& names) { return CompactJson(json::value_from(names)); }

// `members` are those that only this message has.
void pushNews(wiring::Wings& wings, Hub& hub, const std::string& members, const ClientStats& clients) {
  // Keyed by email, so a page can look a client up directly. It covers just the rows that were
  // read, thus only active clients if they are no snapshot.
  json::object lastOnline;
  for (const ClientTraffic& row : clients.Rows) lastOnline[row.Email] = row.LastOnline;
  const core::OnlineClients& online = wings.Core.Xray.Online();
  const std::string guid = wings.Storage.Settings.GetPanelGuid().value_or("");
  // `members` is pasted in behind the opening brace and followed by a comma, so it must hold at
  // least one complete member, without braces or a comma at its end: "nodeTraffics":null becomes
  // {"nodeTraffics":null,"onlineClients":... and so on.
  hub.Broadcast(
      "traffic",
      {fmt::format(R"({{{},"onlineClients":{},"onlineByGuid":{},)"
                   R"("activeInbounds":{},"lastOnlineMap":{}}})",
                   members, text(online.GetOnlineClients()), text(online.GetOnlineClientsByGuid(guid)),
                   text(online.GetActiveInboundsByGuid(guid)), CompactJson(std::move(lastOnline)))},
      Audience::Full);
}

// `clients` is finished JSON, or "" if there are none. An empty part is left out of the message
// instead of being sent as an empty list, and if both parts are empty, nothing is sent.
void pushStats(db::Handle& handle, Hub& hub, Audience audience, bool isSnapshot, const std::string& clients) {
  const auto inbounds = orNothing(store::GetInboundsTrafficSummary(handle),
                                  "get inbounds traffic summary for websocket failed:");
  if (clients.empty() && inbounds.empty()) return;
  std::string stats = fmt::format(R"({{"snapshot":{})", isSnapshot);
  if (!clients.empty()) stats += R"(,"clients":)" + clients;
  if (!inbounds.empty()) stats += R"(,"inbounds":)" + ToJson(inbounds).Text;
  hub.Broadcast("client_stats", {std::move(stats += '}')}, audience);
}

// Passes "" for no rows, as their JSON would be "[]", which the overload above would take for
// content.
void pushStats(db::Handle& handle, Hub& hub, const ClientStats& clients) {
  pushStats(handle, hub, Audience::Full, clients.IsSnapshot,
            clients.Rows.empty() ? "" : ToJson(clients.Rows).Text);
}

// Only figures that move, of clients who were active.
void pushBriefStats(wiring::Storage& storage, Hub& hub, const std::vector<std::string>& activeEmails) {
  json::array clients;
  for (const ClientTraffic& row :
       orNothing(store::GetActiveClientTraffics(storage.Database, activeEmails, storage.Now()),
                 "get client traffics for websocket failed:"))
    clients.push_back(
        {{"email", row.Email}, {"up", row.Up}, {"down", row.Down}, {"lastOnline", row.LastOnline}});
  // It is no snapshot on a small panel either, since the rows are those of active clients only.
  pushStats(storage.Database, hub, Audience::Brief, false,
            clients.empty() ? "" : CompactJson(std::move(clients)));
}

// Checks for its audience itself, so callers may call it unconditionally.
void pushBrief(wiring::Wings& wings, Hub& hub, const std::vector<std::string>& activeEmails) {
  if (!hub.HasClients(Audience::Brief)) return;
  const std::string online = text(wings.Core.Xray.Online().GetOnlineClients());
  hub.Broadcast("traffic", {fmt::format(R"({{"onlineClients":{}}})", online)}, Audience::Brief);
  pushBriefStats(wings.Storage, hub, activeEmails);
}

// Unlike the client figures, a failed read sends no message here, so pages aren't told that there
// are no outbounds.
void pushOutbounds(db::Handle& handle, Hub& hub) {
  const auto outbounds = store::GetOutboundsTraffic(handle);
  if (outbounds) hub.Broadcast("outbounds", ToJson(*outbounds));
  else logger::Warning("get all outbounds for websocket failed: {}", outbounds.error().Text);
}

}  // namespace

void PushTraffic(wiring::Wings& wings, Hub& hub, const changes::TrafficNews& news) {
  if (!hub.HasClients()) return;
  pushBrief(wings, hub, news.ActiveEmails);
  if (hub.HasClients(Audience::Full)) {
    const ClientStats clients = readClientStats(wings.Storage, news.ActiveEmails);
    pushNews(
        wings, hub,
        fmt::format(R"("traffics":{},"clientTraffics":{})", ToJson(news.Tags).Text, ToJson(news.Moved).Text),
        clients);
    pushStats(wings.Storage.Database, hub, clients);
  }
  pushOutbounds(wings.Storage.Database, hub);
}

// The news itself goes out first. The rows are then read from the database for the same clients,
// once per audience that is listening, as the two get different members.
void PushServerTraffic(wiring::Storage& storage, Hub& hub, const changes::ServerNews& news) {
  if (!hub.HasClients() || news.Clients.empty()) return;
  hub.Broadcast(
      "traffic",
      {fmt::format(R"({{"clientTraffics":{},"clientTrafficSource":"{}","clientTrafficIntervalMs":{}}})",
                   ToJson(news.Clients).Text, news.Protocol, news.Interval.count())},
      Audience::Full);
  const std::vector<std::string> emails = EmailsOf(news.Clients);
  if (hub.HasClients(Audience::Brief)) pushBriefStats(storage, hub, emails);
  if (!hub.HasClients(Audience::Full)) return;
  auto rows = store::GetActiveClientTraffics(storage.Database, emails, storage.Now());
  // IsSnapshot keeps its default of false, as the rows cover only the clients in the news.
  pushStats(storage.Database, hub,
            {.Rows = orNothing(std::move(rows), "get client traffics for websocket failed:")});
}

void PushNodeTraffic(wiring::Wings& wings, Hub& hub, const nodes::NodeTrafficNews& news) {
  pushBrief(wings, hub, news.ActiveEmails);
  if (!hub.HasClients(Audience::Full)) return;
  const ClientStats clients = readClientStats(wings.Storage, news.ActiveEmails);
  // Without speeds the member is still sent, as null, which also keeps the pasted text valid.
  pushNews(wings, hub, R"("nodeTraffics":)" + (news.Speeds ? ToJson(*news.Speeds).Text : "null"), clients);
  pushStats(wings.Storage.Database, hub, clients);
}

}  // namespace api
