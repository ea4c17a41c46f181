// `root_` is what counts. `base_` is the text that it was parsed from, and `written_` its text after an edit,
// made when somebody asks for it. Whatever changes `root_` calls Edit, which forgets `written_` and the index
// by email.
#include "model/inbounds/document.h"

#include "base/maps.h"
#include "base/text/text.h"

namespace {

template <class Json>
using Entries = std::unordered_map<std::string_view, Json*>;

// The keys are views into the clients' own texts and the values point at the clients, so the list
// must not grow or shrink while the index is used. Clients without an email are left out, and of
// duplicates the last one counts.
template <class Json>
Entries<Json> byEmail(std::span<Json> clients) {
  Entries<Json> entries;
  entries.reserve(clients.size());
  for (Json& client : clients)
    if (const std::string_view email = EmailOf(client); !email.empty()) entries[email] = &client;
  return entries;
}

// Applies the differences between `base` and `ours` to `theirs`.
void mergeFields(const json::object& base, const json::object& ours, json::object& theirs) {
  // With base {a:1, b:1}, ours {a:2, b:1} and theirs {a:1, b:3} this gives {a:2, b:3}. If both
  // sides changed a key, ours wins. A nested object is replaced as a whole.
  for (const auto& [key, value] : ours) {
    const json::value* before = base.if_contains(key);
    if (!before || !EqualJson(*before, value)) theirs[key] = value;
  }
  for (const auto& member : base)
    if (!ours.contains(member.key())) theirs.erase(member.key());
}

// Merges by email and keeps our order, with clients that only they have added at the end. Entries
// without an email can't be matched: ours are kept and theirs dropped, so one that both have isn't
// doubled.
json::array mergeClientLists(std::span<const json::value> base, std::span<const json::value> ours,
                             json::array& theirs) {
  const auto inBase = byEmail(base);
  const auto inOurs = byEmail(ours);
  const auto inTheirs = byEmail(std::span(theirs.data(), theirs.size()));
  // Boost.JSON moves values without copying them only within the same storage.
  json::array merged(theirs.storage());
  merged.reserve(std::max(ours.size(), theirs.size()));
  for (const json::value& client : ours) {
    const std::string_view email = EmailOf(client);
    const json::value* before = ValueIn(inBase, email).value_or(nullptr);
    json::value* stored = ValueIn(inTheirs, email).value_or(nullptr);
    if (before && stored) {
      mergeFields(before->get_object(), client.get_object(), stored->get_object());
      merged.push_back(*stored);
    } else if (!before || !EqualJson(client, *before)) {
      // Either we have added the client, or they have removed him: then he comes back only if we
      // have changed him.
      merged.push_back(client);
    }
  }
  for (json::value& client : theirs) {
    const std::string_view email = EmailOf(client);
    // A client of theirs who is in the base but not in ours was removed by us, and stays away even
    // if they have changed him.
    if (!email.empty() && !inOurs.contains(email) && !inBase.contains(email))
      merged.push_back(std::move(client));
  }
  return merged;
}

}  // namespace

std::string_view EmailOf(const json::object& client) { return FindText(client, "email"); }
std::string_view EmailOf(const json::value& entry) { return FindText(entry, "email"); }

Result<SettingsDocument> SettingsDocument::Parse(std::string text) {
  // The size is checked first so that Trim needn't copy large settings.
  if (text.size() < 100)
    if (const std::string trimmed = Trim(text); trimmed.empty() || trimmed == "null")
      return Fail("inbound settings is empty\n");
  SettingsDocument document(TRY(ParseJsonObject(text, OneBlock())));
  // The text is kept as it came, so that Text can return it byte for byte while nothing is edited.
  document.base_ = std::move(text);
  return document;
}

std::span<const json::value> SettingsDocument::Entries() const { return Elements(*root_, "clients"); }

bool SettingsDocument::HasClients() const { return FindArray(*root_, "clients"); }

// The first lookup after an edit builds the index, so threads that share a document must take
// turns, though this is const. Of duplicates the first entry is found.
const json::object* SettingsDocument::FindClient(std::string_view email) const {
  const auto entries = Entries();
  if (!std::exchange(isIndexed_, true)) {
    byEmail_.reserve(entries.size());
    for (std::size_t i = 0; i < entries.size(); ++i) byEmail_.try_emplace(EmailOf(entries[i]), i);
  }
  const auto found = byEmail_.find(email);
  return found == byEmail_.end() || email.empty() ? nullptr : entries[found->second].if_object();
}

// A missing or null list means no clients, and one entry that can't be read fails the whole list.
// A null entry becomes an empty client, so positions match those in the list.
Result<std::vector<Client>> SettingsDocument::Clients() const {
  const json::value* list = FindMember(*root_, "clients");
  if (!list || list->is_null()) return {};
  if (!list->is_array()) return Fail("the clients of the inbound settings are no list");
  std::vector<Client> clients;
  clients.reserve(list->get_array().size());
  for (const json::value& entry : list->get_array()) {
    if (!entry.is_object() && !entry.is_null()) return Fail("a client of the inbound settings is no object");
    clients.push_back(entry.is_object() ? TRY(FromJson<Client>(entry.get_object())) : Client());
  }
  return clients;
}

// Finish writing through the reference before calling Text or FindClient, as they cache what they
// see then.
json::object& SettingsDocument::Edit() {
  isChanged_ = true;
  written_.reset();
  isIndexed_ = false;
  byEmail_.clear();
  return root_->get_object();
}

// `change` edits the entry in place and must return true if it did, otherwise Text goes on
// returning the text from before.
bool SettingsDocument::ChangeClients(const std::function<bool(json::object&)>& change) {
  bool changed = false;
  for (json::value& entry : Elements(*root_, "clients"))
    if (json::object* client = entry.if_object()) changed |= change(*client);
  if (changed) Edit();
  return changed;
}

// Entries that aren't objects stay, and so does the order. If nobody leaves, the document doesn't
// count as edited.
std::size_t SettingsDocument::RemoveClients(const std::function<bool(const json::object&)>& leaves) {
  json::array* list = FindArray(*root_, "clients");
  if (!list) return 0;
  const auto rest = std::remove_if(list->begin(), list->end(), [&](const json::value& entry) {
    return entry.is_object() && leaves(entry.get_object());
  });
  const auto removed = static_cast<std::size_t>(list->end() - rest);
  list->erase(rest, list->end());
  if (removed) Edit();
  return removed;
}

void SettingsDocument::AppendClient(json::object client) {
  json::value& list = Edit()["clients"];
  // Edit()["clients"] creates a null if the key is missing; that and anything else that is no list
  // is replaced by an empty one.
  if (!list.is_array()) list = json::array();
  list.get_array().push_back(std::move(client));
}

void SettingsDocument::KeepStoredClients(const SettingsDocument& stored) {
  const json::value* theirs = FindMember(*stored.root_, "clients");
  const json::value* ours = FindMember(*root_, "clients");
  // Nothing is done if both have equal lists or both have none, so the text isn't written anew
  // without need.
  if (theirs ? ours && EqualJson(*ours, *theirs) : !ours) return;
  if (theirs) Edit()["clients"] = *theirs;
  else Edit().erase("clients");
}

// Carries our edits over to a newer stored text by a three-way merge, after which that text is the
// base for the next one. Both texts are parsed before anything is changed, so a failure leaves the
// document as it was.
Result<void> SettingsDocument::Rebase(std::string stored) {
  if (stored == base_) return {};
  SettingsDocument theirs = TRY(Parse(std::move(stored)));
  if (isChanged_) {
    // The base is parsed again from its text, as edits were made in `root_` itself.
    json::object base = TRY(ParseJsonObject(base_, OneBlock()));
    json::object& merged = theirs.Edit();
    json::array* stored = FindArray(merged, "clients");
    json::array none;
    std::optional<json::array> clients;
    // If we have no clients member, mergeFields below settles it: it removes theirs if the base
    // had one.
    if (FindMember(*root_, "clients")) {
      clients =
          mergeClientLists(Elements(std::as_const(base), "clients"), Entries(), stored ? *stored : none);
      // The clients are merged already; keep mergeFields from comparing the large lists again.
      for (json::object* document : {&base, &root_->get_object(), &merged}) document->erase("clients");
    }
    mergeFields(base, root_->get_object(), merged);
    if (clients) merged["clients"] = *std::move(clients);
  }
  *this = std::move(theirs);
  return {};
}

const std::string& SettingsDocument::Text() const {
  if (!isChanged_) return base_;
  // Written once and kept until the next edit. The returned reference holds until the document is
  // edited or rebased.
  if (!written_) written_ = WrittenJson(*root_);
  return *written_;
}

Result<std::vector<Client>> ParseInboundSettingsClients(std::string_view settings) {
  return TRY(SettingsDocument::Parse(std::string(settings))).Clients();
}
