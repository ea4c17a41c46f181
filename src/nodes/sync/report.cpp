#include "nodes/sync/report.h"

#include <unordered_set>

#include "db/expressions.h"
#include "db/record.h"
#include "model/emails.h"
#include "model/inbounds/repairs.h"
#include "store/traffic/counters.h"

namespace nodes {
namespace {

bool canStore(const db::Handle& handle, const Inbound& inbound) {
  return std::ranges::all_of(db::TableOf<Inbound>().Columns, [&](const Field& column) {
    const db::Value value = db::StoredForm(column, &inbound);
    const std::string* text = db::TextOf(value);
    return !text || db::CanStoreText(handle, *text);
  });
}

Result<SettingsDocument> readSettings(const db::Handle& handle, store::ClientTombstones& tombstones,
                                      const Inbound& inbound) {
  for (const Issue& issue : CheckRules(Inbound::Fields(), &inbound)) return Fail("{}", issue.Message);
  if (!canStore(handle, inbound)) return Fail("it holds invalid text");
  SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
  tombstones.StripTombstonedClients(settings);
  DedupeSettingsClients(settings);
  return settings;
}

void readInto(const db::Handle& handle, store::ClientTombstones& tombstones, ReportedInbound& reported) {
  auto settings = readSettings(handle, tombstones, reported.Inbound);
  if (settings) reported.Settings = *std::move(settings);
  else reported.Problem = settings.error().Text;
}

// A traffic row has these only for a client that is attached to the inbound.
bool isAttached(const ClientTraffic& row) { return !row.UUID.empty() || !row.SubId.empty(); }

std::vector<std::string> unlistedIn(const Inbound& inbound) {
  const auto settings = SettingsDocument::Parse(inbound.Settings.Text);
  std::vector<std::string> unlisted;
  if (!settings || !settings->Entries().empty()) return unlisted;
  for (const ClientTraffic& row : inbound.ClientStats)
    if (isAttached(row)) unlisted.push_back(row.Email);
  return unlisted;
}

std::unordered_set<std::string> peopleIn(const SettingsDocument& settings) {
  return FoldedEmails(settings.Entries(), [](const json::value& entry) { return EmailOf(entry); });
}

class Clients {
 public:
  explicit Clients(const db::Handle& handle) : handle_(handle) {}

  void Add(std::size_t index, ReportedInbound& inbound) {
    const auto people = inbound.Settings ? peopleIn(*inbound.Settings) : std::unordered_set<std::string>();
    if (people.empty()) inbound.Unlisted = unlistedIn(inbound.Inbound);
    for (ClientTraffic& row : inbound.Inbound.ClientStats) {
      if (row.Email.empty() || !db::CanStoreText(handle_, row.Email)) continue;
      // The traffic rows of a node may name clients that its settings no longer list.
      const bool isListed = !inbound.Settings || people.contains(FoldedEmail(row.Email));
      const auto [known, isNew] = byEmail_.try_emplace(row.Email, clients_.size());
      if (isNew) clients_.push_back({.Row = ClientTraffic{.Email = row.Email}});
      ReportedClient& client = clients_[known->second];
      row.Up = std::max(client.Row.Up, store::ClampCounter(row.Up));
      row.Down = std::max(client.Row.Down, store::ClampCounter(row.Down));
      client.Row = std::move(row);
      if (isListed) client.Inbounds.push_back(index);
    }
    inbound.Inbound.ClientStats.clear();
  }

  std::vector<ReportedClient> Take() { return std::move(clients_); }

 private:
  const db::Handle& handle_;
  std::unordered_map<std::string, std::size_t> byEmail_;
  std::vector<ReportedClient> clients_;
};

}  // namespace

Result<NodeReport> ReadReport(const db::Handle& handle, store::ClientTombstones& tombstones,
                              runtime::TrafficSnapshot snapshot) {
  NodeReport report;
  Clients clients(handle);
  for (Inbound& inbound : snapshot.Inbounds) {
    // Without its tag, nobody knows which of the stored inbounds the node still has.
    if (inbound.Tag.empty()) return Fail("the node reports an inbound without a tag");
    inbound.Up = store::ClampCounter(inbound.Up);
    inbound.Down = store::ClampCounter(inbound.Down);
    ReportedInbound& reported = report.Inbounds.emplace_back();
    reported.Inbound = std::move(inbound);
    readInto(handle, tombstones, reported);
    clients.Add(report.Inbounds.size() - 1, reported);
  }
  report.Clients = clients.Take();
  snapshot.Inbounds.clear();
  report.Rest = std::move(snapshot);
  return report;
}

void RestoreSettings(const db::Handle& handle, store::ClientTombstones& tombstones, NodeReport& report) {
  for (ReportedInbound& reported : report.Inbounds)
    if (reported.Settings) readInto(handle, tombstones, reported);
}

}  // namespace nodes
