#include "nodes/sync/people.h"

#include <set>

#include "nodes/sync/entries.h"

namespace nodes {
namespace {

using store::NodeClient;

// Returns what tells an entry from the others of its inbound, whatever its email; "" if it has no such
// values.
std::string identityOf(const json::value& entry) {
  std::string identity;
  for (const char* key : {"id", "password", "auth", "secret", "publicKey"})
    if (const std::string_view text = FindText(entry, key); !text.empty())
      identity += fmt::format("{}={}\n", key, text);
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
    }
  }

  // Each step matches whom those before it have left.
  People Find() {
    for (ReportedClient& client : report_.Clients) take(client, find(byRow_, client.Row.Id));
    for (ReportedClient& client : report_.Clients)
      if (!client.Known) take(client, findByEmail(client));
    for (ReportedClient& client : report_.Clients)
      if (!client.Known) guess(client);
    giveNames();
    return std::move(people_);
  }

 private:
  void take(ReportedClient& client, const NodeClient* known);
  const NodeClient* findByEmail(const ReportedClient& client);
  void guess(ReportedClient& client);
  const json::value* findUnderOtherEmail(const ReportedClient& client, const InboundRow& inbound);
  bool isRenamedThere(const ReportedClient& client);
  bool isChangedLaterThere(const ReportedClient& client);
  void giveNames();

  static const json::object* entryThere(const ReportedClient& client);
  const json::object* entryHere(const ReportedClient& client, const std::string& email);
  const SettingsDocument& settingsHere(const InboundRow& inbound);

  const StoredNode& here_;
  NodeReport& report_;
  std::unordered_map<std::int64_t, const NodeClient*> byRow_;  // by id there
  std::unordered_map<std::string, const NodeClient*> byEmail_;  // there
  std::unordered_set<std::int64_t> taken_;  // ids here of the clients who were found
  std::unordered_set<std::string> named_;  // their emails here
  std::unordered_set<std::string> reported_;  // all emails there, if needed
  std::map<std::int64_t, SettingsDocument> settings_;  // of inbounds here by their ids, as far as needed
  People people_;
};

void Recognition::take(ReportedClient& client, const NodeClient* known) {
  if (!known || (known->Row.ClientId && !taken_.insert(known->Row.ClientId).second)) return;
  client.Known = known;
  if (known->Email) {
    client.Row.Email = *known->Email;
    if (isRenamedThere(client)) people_.Renamed[client.Row.Email] = client.EmailThere;
  } else if (!areAlike(entryThere(client), entryHere(client, client.EmailThere))) {
    client.Row.Email.clear();  // nobody has taken his place on the node yet
  }
  named_.insert(client.Row.Email);
}

// A client whom the node has got from here is known by his email until it reports him. He may have got
// another one here meanwhile, and somebody else his. One who has another row there by now was made anew, if
// he still has this email here; otherwise this is somebody else.
const NodeClient* Recognition::findByEmail(const ReportedClient& client) {
  const std::string& email = client.EmailThere;
  const NodeClient* known = find(byEmail_, email);
  if (!known || known->Email == email) return known;
  if (known->Row.RowId.value_or(0) && client.Row.Id) return nullptr;
  if (!known->Email || !areAlike(entryThere(client), entryHere(client, email))) return known;
  const auto successor = std::ranges::find(here_.Clients, email, &NodeClient::Email);
  return successor == here_.Clients.end() ? nullptr : &*successor;
}

// The operator's latest word counts. The node may have the name from here, too.
bool Recognition::isRenamedThere(const ReportedClient& client) {
  const auto& [row, email] = *client.Known;
  if (client.EmailThere == *email || client.EmailThere == row.Email || !row.RowId) return false;
  const NodeClient* named = find(byEmail_, client.EmailThere);
  if (named && named->Row.ClientId == row.ClientId) return false;
  return *email == row.Email || isChangedLaterThere(client);
}

bool Recognition::isChangedLaterThere(const ReportedClient& client) {
  const json::object* there = entryThere(client);
  const json::object* here = entryHere(client, client.Row.Email);
  return there && here && IsNewer(*there, *here);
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
    if (isChangedLaterThere(client)) people_.Renamed[client.Row.Email] = client.EmailThere;
    return;
  }
}

const json::value* Recognition::findUnderOtherEmail(const ReportedClient& client, const InboundRow& inbound) {
  if (reported_.empty())
    for (const ReportedClient& other : report_.Clients) reported_.insert(other.EmailThere);
  const json::object* there = entryThere(client);
  const std::string identity = there ? identityOf(*there) : "";
  const auto attached = here_.Attached.find(inbound.Id);
  if (identity.empty() || attached == here_.Attached.end()) return nullptr;
  for (const json::value& entry : settingsHere(inbound).Entries()) {
    const std::string email(EmailOf(entry));
    if (attached->second.contains(email) && !named_.contains(email) && !reported_.contains(email) &&
        identityOf(entry) == identity)
      return &entry;
  }
  return nullptr;
}

void Recognition::giveNames() {
  Names names;
  for (const ReportedClient& client : report_.Clients)
    if (client.Row.Email != client.EmailThere) names[client.EmailThere] = client.Row.Email;
  for (InboundRow& inbound : report_.Inbounds)
    if (inbound.Settings) TakeNames(names, *inbound.Settings);
  people_.Seen.merge(NamesSince(here_.Clients));
}

const json::object* Recognition::entryThere(const ReportedClient& client) {
  for (const InboundRow* inbound : client.Inbounds)
    if (const json::object* entry =
            inbound->Settings ? inbound->Settings->FindClient(client.EmailThere) : nullptr)
      return entry;
  return nullptr;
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
