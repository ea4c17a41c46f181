/*
 * Compares the directory rows of clients with their traffic rows, their attachments and their
 * entries in the settings of inbounds, all within one snapshot. Run loads the rows and attachments
 * first, then checks traffic, then entries. Each check copies what it found, puts the directory's
 * values into the copy and compares the two, so a value that the directory doesn't govern can't
 * differ. Entries strike off their attachments, and whatever remains has no entry. The findings
 * gather in Lines.
 */
#include "support/agreement.h"

#include <set>

#include "db/record.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/clients/shared.h"
#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"
#include "model/protocols/shadowsocks.h"
#include "model/traffic/client.h"

namespace test {
namespace {

// Returns the values of an entry that the directory tells otherwise, as "key: entry / directory".
std::string differences(const Client& entry, const ClientRecord& row, bool hasOwnKeys) {
  Client wanted = WithSharedValues(entry, row, hasOwnKeys);
  // Credentials that came with another inbound, as this one needs none of that kind.
  for (const SharedCredential& credential : SharedCredentials)
    if ((entry.*credential.Value).empty()) (wanted.*credential.Value).clear();
  // An entry can't tell an empty list from none.
  if (wanted.ClientHostRuleIds && wanted.ClientHostRuleIds->empty()) wanted.ClientHostRuleIds.reset();
  // Both sides go through the same JSON form, so that the report shows values under the keys that
  // ChangedValues names.
  const json::object there = ParseJsonObject(ToJson(entry).Text).value();
  const json::object inDirectory = ParseJsonObject(ToJson(wanted).Text).value();
  // A key that the JSON lacks shows as "none": with 5 in the directory only, the line reads "key:
  // none / 5; ".
  const auto valueIn = [](const json::object& client, const std::string& key) {
    const json::value* value = client.if_contains(key);
    return value ? CompactJson(*value) : "none";
  };
  std::string text;
  for (const std::string& key : ChangedValues(entry, wanted))
    text += fmt::format("{}: {} / {}; ", key, valueIn(there, key), valueIn(inDirectory, key));
  return text;
}

// Serves for a single run, as Run uses up attachments_ and clears nothing beforehand.
class Comparison {
 public:
  // The first read that fails ends the run with its error. Lines found until then stay in Lines.
  Result<void> Run(db::Handle& handle) {
    for (const ClientRecord& row : TRY(db::Find<ClientRecord>(handle, ""))) rows_[row.Email] = row;
    for (const ClientInbound& link : TRY(db::Find<ClientInbound>(handle, "")))
      attachments_.emplace(link.ClientId, link.InboundId);
    // Must come before the entries, because checkEntry looks up in counted_ what this loop puts
    // there.
    for (const ClientTraffic& traffic : TRY(db::Find<ClientTraffic>(handle, ""))) checkTraffic(traffic);
    for (const Inbound& inbound : TRY(db::Find<Inbound>(handle, ""))) {
      const auto settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
      const bool hasOwnKeys = Shadowsocks2022KeyBytes(FindText(settings.Root(), "method"));
      for (const Client& entry : TRY(settings.Clients())) checkEntry(inbound.Id, entry, hasOwnKeys);
    }
    // Each entry has removed its own pair by now, so these are the attachments that no entry
    // claimed.
    for (const auto& [clientId, inboundId] : attachments_)
      Lines.push_back(
          fmt::format("client {} on inbound {}: an attachment without entry", clientId, inboundId));
    return {};
  }

  std::vector<std::string> Lines;

 private:
  void compare(const std::string& place, const std::string& there, const std::string& inDirectory) {
    if (there != inDirectory)
      Lines.push_back(fmt::format("{}: {}; directory: {}", place, there, inDirectory));
  }

  void checkTraffic(const ClientTraffic& traffic) {
    // Noted before the directory lookup, so that a missing directory row isn't also reported as a
    // missing traffic row.
    counted_.insert(traffic.Email);
    const std::string place = "traffic row of " + traffic.Email;
    const auto row = rows_.find(traffic.Email);
    if (row == rows_.end()) return Lines.push_back(place + ": no directory row");
    ClientTraffic wanted = traffic;
    // Starts from the traffic row itself, so only what CopyLimits sets from the directory can
    // differ.
    CopyLimits(ToClient(row->second), wanted);
    wanted.SubId = traffic.SubId;  // is not stored
    compare(place, ToJson(traffic).Text, ToJson(wanted).Text);
  }

  void checkEntry(std::int64_t inboundId, const Client& entry, bool hasOwnKeys) {
    const std::string place = fmt::format("{} on inbound {}", entry.Email, inboundId);
    // Goes on after this finding, as the directory row and the attachment can still be checked.
    if (!counted_.contains(entry.Email)) Lines.push_back(place + ": no traffic row");
    const auto found = rows_.find(entry.Email);
    if (found == rows_.end()) return Lines.push_back(place + ": no directory row");
    const ClientRecord& row = found->second;
    // Erasing also finds duplicates: if client 3 has two entries in inbound 5, the first removes
    // the pair {3, 5} and the second is reported.
    if (!attachments_.erase({row.Id, inboundId})) Lines.push_back(place + ": no attachment of its own");
    if (const std::string text = differences(entry, row, hasOwnKeys); !text.empty())
      Lines.push_back(fmt::format("{} (there / in the directory): {}", place, text));
  }

  std::map<std::string, ClientRecord> rows_;  // by email
  std::set<std::pair<std::int64_t, std::int64_t>> attachments_;  // client and inbound; no entry seen so far
  std::set<std::string> counted_;  // the emails that have a traffic row
};

}  // namespace

// A failed read becomes a line as well. Otherwise a test that expects no differences would pass
// without a full comparison.
std::vector<std::string> Disagreements(db::Database& database) {
  Comparison comparison;
  const auto compared = database.Snapshot([&](db::Handle& handle) { return comparison.Run(handle); });
  if (!compared) comparison.Lines.push_back(compared.error().Text);
  return comparison.Lines;
}

}  // namespace test
