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
  DropMisspelledValues(settings);
  tombstones.StripTombstonedClients(settings);
  DedupeSettingsClients(settings);
  return settings;
}

std::vector<std::string> unlistedIn(const Inbound& inbound) {
  const auto settings = SettingsDocument::Parse(inbound.Settings.Text);
  std::vector<std::string> unlisted;
  if (!settings || !settings->Entries().empty()) return unlisted;
  for (const ClientTraffic& row : inbound.ClientStats)
    if (IsAttached(row)) unlisted.push_back(row.Email);
  return unlisted;
}

std::unordered_set<std::string> peopleIn(const SettingsDocument& settings) {
  return FoldedEmails(settings.Entries(), [](const json::value& entry) { return EmailOf(entry); });
}

class Clients {
 public:
  explicit Clients(const db::Handle& handle) : handle_(handle) {}

  void Add(InboundRow& inbound) {
    const auto people = inbound.Settings ? peopleIn(*inbound.Settings) : std::unordered_set<std::string>();
    if (people.empty()) inbound.Unlisted = unlistedIn(*inbound.There);
    for (const ClientTraffic& row : inbound.There->ClientStats) {
      if (row.Email.empty() || !db::CanStoreText(handle_, row.Email)) continue;
      // The traffic rows of a node may name clients that its settings no longer list.
      const bool isListed = !inbound.Settings || people.contains(FoldedEmail(row.Email));
      const auto [known, isNew] = byEmail_.try_emplace(row.Email, clients_.size());
      if (isNew) clients_.emplace_back();
      ReportedClient& client = clients_[known->second];
      const std::int64_t up = std::max(client.Row.Up, store::ClampCounter(row.Up));
      const std::int64_t down = std::max(client.Row.Down, store::ClampCounter(row.Down));
      client.Row = row;
      client.EmailThere = row.Email;
      client.Row.Up = up;
      client.Row.Down = down;
      if (isListed) client.Inbounds.push_back(&inbound);
    }
  }

  std::vector<ReportedClient> Take() { return std::move(clients_); }

 private:
  const db::Handle& handle_;
  std::unordered_map<std::string_view, std::size_t> byEmail_;  // the keys lie in the report
  std::vector<ReportedClient> clients_;
};

}  // namespace

const json::object* ReportedClient::FindEntry(std::string_view email) const {
  for (const InboundRow* inbound : Inbounds)
    if (const json::object* entry = inbound->FindEntry(email)) return entry;
  return nullptr;
}

Result<NodeReport> ReadReport(const db::Handle& handle, store::ClientTombstones& tombstones,
                              const runtime::TrafficSnapshot& snapshot) {
  NodeReport report;
  Clients clients(handle);
  report.Inbounds.reserve(snapshot.Inbounds.size());  // the clients refer to them
  for (const Inbound& inbound : snapshot.Inbounds) {
    // Without its tag, nobody knows which of the stored inbounds the node still has.
    if (inbound.Tag.empty()) return Fail("the node reports an inbound without a tag");
    InboundRow& row = report.Inbounds.emplace_back();
    row.There = &inbound;
    auto settings = readSettings(handle, tombstones, inbound);
    if (settings) row.Settings = *std::move(settings);
    else row.Problem = settings.error().Text;
    clients.Add(row);
  }
  report.Clients = clients.Take();
  return report;
}

}  // namespace nodes
