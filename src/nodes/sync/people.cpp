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
    findSplit();
    for (ReportedClient& client : report_.Clients)
      if (!client.Known && !split_.contains(&client)) guess(client);
    giveNames();
    dropFormerForms();
    return std::move(people_);
  }

 private:
  void take(ReportedClient& client, const NodeClient* known);
  void noteName(const ReportedClient& client);
  const NodeClient* findByCreation(const ReportedClient& client) const;
  const NodeClient* findByEmail(const ReportedClient& client) const;
  void findSplit();
  void guess(ReportedClient& client);
  const json::value* findUnderOtherEmail(const ReportedClient& client, const InboundRow& inbound);
  void giveNames();
  void dropFormerForms();

  UnixMs creationOf(const ReportedClient& client) const;
  const json::object* entryHere(const ReportedClient& client, const std::string& email);
  const SettingsDocument& settingsHere(const InboundRow& inbound);

  const StoredNode& here_;
  NodeReport& report_;
  std::unordered_map<std::int64_t, const NodeClient*> byRow_;  // by id there
  std::unordered_map<std::string, const NodeClient*> byEmail_;  // there
  std::unordered_multimap<UnixMs, const NodeClient*> byCreation_;
  std::unordered_set<std::int64_t> taken_;  // ids here of the clients who were found
  std::unordered_set<std::string> named_;  // their emails here
  std::unordered_set<std::string> reported_;  // all emails there, if needed
  std::unordered_set<const ReportedClient*> split_;  // those whom findSplit has found
  std::map<std::int64_t, SettingsDocument> settings_;  // of inbounds here by their ids, as far as needed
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

// Until the node has reported a client whom it has got from here, he is known by the date of his creation:
// he and others may have got new names and keys since. So is one whom a push has made anew there under the
// name that he has here: his former row is left on no inbound.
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

// One who has another row there by now was made anew, if he still has this email here; otherwise this is
// somebody else. So is whoever has left the node, if the client who has this email here is on it.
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

// A push that was on its way while a client was renamed may reach the node after his new name. Then he has
// his former one again on that inbound, and passes for two there. They are known by their common creation and
// keys, if he is one here, on the inbounds of both.
void Recognition::findSplit() {
  std::vector<ReportedClient*> others;
  for (ReportedClient& client : report_.Clients)
    if (!client.Known && !client.Inbounds.empty()) others.push_back(&client);
  if (others.empty()) return;
  const auto originOf = [](const ReportedClient& client) -> std::string {
    const json::object* entry = client.FindEntry(client.EmailThere);
    const std::string identity = entry && CreationIn(*entry) ? identityOf(*entry) : "";
    return identity.empty() ? "" : fmt::format("{} {}", CreationIn(*entry), identity);
  };
  std::unordered_map<std::string, ReportedClient*> known;
  for (ReportedClient& client : report_.Clients)
    if (client.Known) known.emplace(originOf(client), &client);
  known.erase("");
  for (ReportedClient* client : others) {
    const auto found = known.find(originOf(*client));
    if (found == known.end()) continue;
    ReportedClient& first = *found->second;
    const std::string& email = first.Row.Email;
    const auto isHis = [&](const InboundRow* inbound) {
      return (email.empty() || here_.IsOn(inbound->Id, email)) &&
             !std::ranges::count(first.Inbounds, inbound);
    };
    if (!std::ranges::all_of(client->Inbounds, isHis)) continue;
    client->Row.Email = email;
    const NodeClient* row = find(byRow_, client->Row.Id);
    if (row && row->Row.ClientId == first.Known->Row.ClientId) client->Known = row;
    (client->EmailThere == email ? first : *client).IsFormer = true;
    split_.insert(client);
  }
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
  if (reported_.empty())
    for (const ReportedClient& other : report_.Clients) reported_.insert(other.EmailThere);
  const json::object* there = client.FindEntry(client.EmailThere);
  const std::string identity = there ? identityOf(*there) : "";
  if (identity.empty()) return nullptr;
  for (const json::value& entry : settingsHere(inbound).Entries()) {
    const std::string email(EmailOf(entry));
    if (here_.IsOn(inbound.Id, email) && !named_.contains(email) && !reported_.contains(email) &&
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

// Nobody has decided what a late push has brought back. So it is read as what is stored here, which the node
// gets again.
void Recognition::dropFormerForms() {
  for (const ReportedClient& client : report_.Clients) {
    if (!client.IsFormer) continue;
    const std::string& email = client.Row.Email;
    for (InboundRow& inbound : report_.Inbounds) {
      if (!inbound.Here || !std::ranges::count(client.Inbounds, &inbound)) continue;
      const json::object* ours = settingsHere(inbound).FindClient(email);
      if (!ours) continue;
      inbound.Settings->ChangeClients([&](json::object& entry) {
        if (EmailOf(entry) != email) return false;
        entry = *ours;
        return true;
      });
    }
  }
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
