#include "nodes/sync/people.h"

#include <set>

#include "base/text/text.h"
#include "model/clients/dates.h"
#include "model/clients/shared.h"
#include "nodes/sync/entries.h"

namespace nodes {
namespace {

using store::NodeClient;

// Returns what tells an entry from the others of its inbound, whatever its email; "" if it has no such
// values.
std::string identityOf(const json::value& entry) {
  std::string identity;
  const auto add = [&](std::string_view key) {
    if (const std::string_view text = FindText(entry, key); !text.empty())
      identity += fmt::format("{}={}\n", key, text);
  };
  for (const SharedCredential& credential : SharedCredentials) add(credential.Key);
  add("publicKey");
  return identity;
}

// Whether two entries with one email may be of one client, who may have got new credentials.
bool areAlike(const json::object* a, const json::object* b) {
  return a && b && (FindText(*a, "subId") == FindText(*b, "subId") || identityOf(*a) == identityOf(*b));
}

template <class Key>
const NodeClient* find(const std::unordered_map<Key, const NodeClient*>& clients, const Key& key) {
  const auto client = clients.find(key);
  return client == clients.end() ? nullptr : client->second;
}

class Recognition {
 public:
  Recognition(const StoredNode& here, NodeReport& report) : here_(here), report_(report) {
    for (const NodeClient& client : here.Clients) {
      if (client.Row.RowId.value_or(0)) byRow_.emplace(*client.Row.RowId, &client);
      byEmail_.emplace(client.Row.Email, &client);
      if (client.Row.CreatedAt) byCreation_.emplace(client.Row.CreatedAt, &client);
    }
  }

  // Each step matches whom those before it have left.
  People Find() {
    const auto takeByRow = [this](bool hasLeft) {
      for (ReportedClient& client : report_.Clients)
        if (client.Inbounds.empty() == hasLeft) take(client, find(byRow_, client.Row.Id));
    };
    takeByRow(false);
    for (int i = 0; i < 2; ++i)  // of several who were created together, the last remains
      for (ReportedClient& client : report_.Clients)
        if (!client.Known) take(client, findByCreation(client));
    takeByRow(true);
    for (ReportedClient& client : report_.Clients)
      if (!client.Known) take(client, findByEmail(client));
    for (ReportedClient& client : report_.Clients)
      if (!client.Known) guess(client);
    giveNames();
    return std::move(people_);
  }

 private:
  using Entries = std::unordered_multimap<std::string, const json::value*>;  // by what tells them apart

  void take(ReportedClient& client, const NodeClient* known);
  void noteName(const ReportedClient& client);
  const NodeClient* findByCreation(const ReportedClient& client) const;
  const NodeClient* findByEmail(const ReportedClient& client) const;
  void guess(ReportedClient& client);
  const json::value* findUnderOtherEmail(const ReportedClient& client, const InboundRow& inbound);
  void giveNames();

  UnixMs creationOf(const ReportedClient& client) const;
  const json::object* entryHere(const ReportedClient& client, const std::string& email);
  const Entries& missingThere(const InboundRow& inbound);
  const SettingsDocument& settingsHere(const InboundRow& inbound);

  const StoredNode& here_;
  NodeReport& report_;
  std::unordered_map<std::int64_t, const NodeClient*> byRow_;  // by id there
  std::unordered_map<std::string, const NodeClient*> byEmail_;  // there
  std::unordered_multimap<UnixMs, const NodeClient*> byCreation_;
  std::unordered_set<std::int64_t> taken_;  // ids here of the clients who were found
  std::unordered_set<std::string> named_;  // their emails here
  std::unordered_set<std::string> reported_;  // all emails there, if needed
  std::map<std::int64_t, SettingsDocument> settings_;  // of inbounds here by their ids, as far as needed
  std::map<std::int64_t, Entries> missing_;  // see missingThere
  People people_;
};

void Recognition::take(ReportedClient& client, const NodeClient* known) {
  if (!known || (known->Row.ClientId && !taken_.insert(known->Row.ClientId).second)) return;
  client.Known = known;
  if (known->Email) {
    client.Row.Email = *known->Email;
    noteName(client);
  } else if (!areAlike(client.FindEntry(client.EmailThere), entryHere(client, client.EmailThere))) {
    client.Row.Email.clear();  // nobody has taken his place on the node yet
  }
  named_.insert(client.Row.Email);
}

// Ann was put on the node, and got another name or new keys before the node has reported her: she is found by
// when she was created. So is Bob, whom a push has made anew there under the email that he has here, while
// his former row there is on no inbound any more.
const NodeClient* Recognition::findByCreation(const ReportedClient& client) const {
  const UnixMs created = creationOf(client);
  if (!created) return nullptr;
  const NodeClient* named = find(byEmail_, client.EmailThere);
  if (named && named->Row.CreatedAt == created) return named;
  const NodeClient* found = nullptr;
  const auto [first, last] = byCreation_.equal_range(created);
  for (auto one = first; one != last; ++one) {
    const NodeClient& other = *one->second;
    if (taken_.contains(other.Row.ClientId)) continue;
    if (other.Row.RowId && other.Email == client.EmailThere) return &other;
    if (other.Row.RowId) continue;
    if (found && found->Row.ClientId != other.Row.ClientId) return nullptr;
    found = &other;
  }
  return found;
}

// The node had Ann as "ann" at the last look. If "ann" has another row there now, Ann was deleted and made
// anew, provided that she is "ann" here, too. If she has become "anna" here, the new "ann" is somebody else.
// So is an "ann" who is on none of the node's inbounds, while Ann is on one.
const NodeClient* Recognition::findByEmail(const ReportedClient& client) const {
  const NodeClient* known = find(byEmail_, client.EmailThere);
  const bool hasLeft = client.Inbounds.empty();
  if (known && hasLeft && known->Email && here_.HasClient(*known->Email)) return nullptr;
  if (!known || known->Email == client.EmailThere) return known;
  const bool isOther =
      (known->Row.RowId.value_or(0) && client.Row.Id) || (known->Row.CreatedAt && creationOf(client));
  return isOther ? nullptr : known;
}

void Recognition::noteName(const ReportedClient& client) {
  if (client.EmailThere == client.Row.Email) return;
  const json::object* entry = client.FindEntry(client.EmailThere);
  people_.Renamed[client.Row.Email] = {client.EmailThere, entry ? DatesOf(*entry).Of("email") : 0};
}

// Compares what tells clients apart beside their names, if the inbound has changed there since the last look.
void Recognition::guess(ReportedClient& client) {
  const bool hasLeft = client.Inbounds.empty();  // the node only tells what he has used
  if (hasLeft || named_.contains(client.EmailThere)) return client.Row.Email.clear();  // he is nobody here
  for (const InboundRow* inbound : client.Inbounds) {
    if (!inbound->Here || (inbound->Seen && inbound->Seen->Settings == inbound->There->Settings.Text))
      continue;
    if (settingsHere(*inbound).FindClient(client.EmailThere)) return;
    const json::value* entry = findUnderOtherEmail(client, *inbound);
    if (!entry) continue;
    client.Row.Email = EmailOf(*entry);
    people_.Seen.emplace(client.EmailThere, client.Row.Email);
    const auto known = std::ranges::find(here_.Clients, client.Row.Email, &NodeClient::Email);
    if (known != here_.Clients.end()) return take(client, &*known);
    named_.insert(client.Row.Email);
    noteName(client);
    return;
  }
}

const json::value* Recognition::findUnderOtherEmail(const ReportedClient& client, const InboundRow& inbound) {
  const json::object* there = client.FindEntry(client.EmailThere);
  const std::string identity = there ? identityOf(*there) : "";
  const auto [first, last] = missingThere(inbound).equal_range(identity);
  const auto isFree = [&](const auto& entry) {
    return !named_.contains(std::string(EmailOf(*entry.second)));
  };
  const auto found = identity.empty() ? last : std::find_if(first, last, isFree);
  return found == last ? nullptr : found->second;
}

// Returns the entries of the clients here whose emails the node doesn't report.
const Recognition::Entries& Recognition::missingThere(const InboundRow& inbound) {
  const auto [known, isNew] = missing_.try_emplace(inbound.Id);
  if (!isNew) return known->second;
  if (reported_.empty())
    for (const ReportedClient& client : report_.Clients) reported_.insert(client.EmailThere);
  for (const json::value& entry : settingsHere(inbound).Entries())
    if (const std::string email(EmailOf(entry)); here_.IsOn(inbound.Id, email) && !reported_.contains(email))
      known->second.emplace(identityOf(entry), &entry);
  return known->second;
}

void Recognition::giveNames() {
  Names names;
  for (const ReportedClient& client : report_.Clients)
    if (client.Row.Email != client.EmailThere) names[client.EmailThere] = client.Row.Email;
  for (InboundRow& inbound : report_.Inbounds)
    if (inbound.Settings) TakeNames(names, *inbound.Settings);
  people_.Seen.merge(NamesSince(here_.Clients));
}

// Returns 0 if nobody is looked for by this.
UnixMs Recognition::creationOf(const ReportedClient& client) const {
  const json::object* entry = byCreation_.empty() ? nullptr : client.FindEntry(client.EmailThere);
  return entry ? CreationIn(*entry) : 0;
}

const json::object* Recognition::entryHere(const ReportedClient& client, const std::string& email) {
  for (const InboundRow* inbound : client.Inbounds)
    if (const json::object* entry = inbound->Here ? settingsHere(*inbound).FindClient(email) : nullptr)
      return entry;
  return nullptr;
}

const SettingsDocument& Recognition::settingsHere(const InboundRow& inbound) {
  const auto known = settings_.find(inbound.Id);
  return known != settings_.end()
             ? known->second
             : settings_.emplace(inbound.Id, ParseOrNone(inbound.Here->Settings.Text)).first->second;
}

}  // namespace

void TakeNames(const Names& names, SettingsDocument& settings) {
  if (names.empty()) return;
  const auto nameOf = [&](const json::object& entry) { return names.find(std::string(EmailOf(entry))); };
  settings.RemoveClients([&](const json::object& entry) {
    const auto name = nameOf(entry);
    return name != names.end() && name->second.empty();
  });
  settings.ChangeClients([&](json::object& entry) {
    const auto name = nameOf(entry);
    if (name == names.end()) return false;
    entry["email"] = name->second;
    return true;
  });
}

Names NamesSince(const std::vector<store::NodeClient>& clients) {
  Names names;
  for (const auto& [row, email] : clients)
    if (email != row.Email) names.emplace(row.Email, email.value_or(""));
  return names;
}

People FindPeople(const StoredNode& here, NodeReport& report) { return Recognition(here, report).Find(); }

}  // namespace nodes
