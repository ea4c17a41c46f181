#include "nodes/sync/entries.h"

namespace nodes {
namespace {

// Returns what tells an entry from the others of its inbound, whatever its email; "" if it has no such
// values.
std::string identityOf(const json::value& entry) {
  std::string identity;
  for (const char* key : {"id", "password", "auth", "secret", "publicKey"})
    if (const std::string_view text = FindText(entry, key); !text.empty())
      identity += fmt::format("{}={}\n", key, text);
  return identity;
}

// Whether another client has got the email, and not the same one new credentials.
bool isReplaced(const json::value& before, const json::value& now) {
  return FindText(before, "subId") != FindText(now, "subId") && identityOf(before) != identityOf(now);
}

// Returns the clients whose email `base` lacks, by identity.
std::unordered_map<std::string, const json::object*> newClients(const SettingsDocument& base,
                                                                const SettingsDocument& settings) {
  std::unordered_map<std::string, const json::object*> clients;
  for (const json::value& entry : settings.Entries())
    if (entry.is_object() && !base.FindClient(EmailOf(entry)))
      clients[identityOf(entry)] = &entry.get_object();
  clients.erase("");
  return clients;
}

bool isTaken(const SettingsDocument& settings, const std::string& email, const std::string& identity) {
  const json::object* holder = settings.FindClient(email);
  return holder && identityOf(*holder) != identity;
}

void rename(SettingsDocument& settings, const std::map<std::string, std::string>& emails) {
  settings.ChangeClients([&](json::object& entry) {
    const auto next = emails.find(std::string(EmailOf(entry)));
    if (next == emails.end()) return false;
    entry["email"] = next->second;
    return true;
  });
}

// Gives a client that one side has renamed its new email on both, so that it keeps what the other side has
// changed. Of two new emails, the later one counts.
void followRenames(SettingsDocument& base, SettingsDocument& ours, SettingsDocument& theirs) {
  const auto newHere = newClients(base, ours), newThere = newClients(base, theirs);
  if (newHere.empty() && newThere.empty()) return;
  const auto find = [](const SettingsDocument& settings, const auto& others, const json::value& entry) {
    const json::object* same = settings.FindClient(EmailOf(entry));
    if (same && identityOf(*same) == identityOf(entry)) return same;
    const auto other = others.find(identityOf(entry));
    return other == others.end() ? nullptr : other->second;
  };
  std::map<std::string, std::string> before, here, there;
  for (const json::value& entry : base.Entries()) {
    const json::object* inOurs = find(ours, newHere, entry);
    const json::object* inTheirs = find(theirs, newThere, entry);
    if (!inOurs || !inTheirs) continue;
    const std::string old(EmailOf(entry)), ourEmail(EmailOf(*inOurs)), theirEmail(EmailOf(*inTheirs));
    if (ourEmail == theirEmail || here.contains(ourEmail) || there.contains(theirEmail)) continue;
    const bool isTheirs = ourEmail == old || (theirEmail != old && IsNewer(*inTheirs, *inOurs));
    const std::string& next = isTheirs ? theirEmail : ourEmail;
    const std::string identity = identityOf(entry);
    if (isTaken(base, next, identity) || isTaken(ours, next, identity) || isTaken(theirs, next, identity))
      continue;
    before[old] = here[ourEmail] = there[theirEmail] = next;
  }
  rename(base, before);
  rename(ours, here);
  rename(theirs, there);
}

// A client that one side has deleted is gone, even if the other has changed it meanwhile. One that is new on
// both sides under two names keeps the later one.
void removeGone(const SettingsDocument& base, const SettingsDocument& ours, const SettingsDocument& theirs,
                SettingsDocument& merged) {
  const auto newHere = newClients(base, ours), newThere = newClients(base, theirs);
  merged.RemoveClients([&](const json::object& entry) {
    const std::string_view email = EmailOf(entry);
    const bool isOurs = ours.FindClient(email);
    if (isOurs && theirs.FindClient(email)) return false;
    const json::object* old = base.FindClient(email);
    const std::string identity = identityOf(entry);
    if (old && identityOf(*old) == identity) return true;
    const auto& others = isOurs ? newThere : newHere;
    const auto other = others.find(identity);
    if (other == others.end()) return false;
    return isOurs ? IsNewer(*other->second, entry) : !IsNewer(entry, *other->second);
  });
}

// Of a client that is new on both sides, the later form counts.
void takeNewer(const SettingsDocument& base, const SettingsDocument& theirs, SettingsDocument& merged) {
  merged.ChangeClients([&](json::object& entry) {
    const json::object* there = theirs.FindClient(EmailOf(entry));
    if (!there || base.FindClient(EmailOf(entry)) || !IsNewer(*there, entry)) return false;
    entry = *there;
    return true;
  });
}

// What became of a deleted client on the other side doesn't concern the one that has its email now.
void keepSuccessors(const SettingsDocument& base, const SettingsDocument& ours, SettingsDocument& merged) {
  merged.ChangeClients([&](json::object& entry) {
    const json::object* old = base.FindClient(EmailOf(entry));
    const json::object* here = ours.FindClient(EmailOf(entry));
    if (!old || !here || !isReplaced(*old, *here)) return false;
    entry = *here;
    return true;
  });
}

}  // namespace

bool HasSameMember(const json::object& a, const json::object& b, const char* key) {
  const auto isBlank = [](const json::value* value) {
    return !value || value->is_null() || *value == 0 || *value == "";
  };
  const json::value* inA = a.if_contains(key);
  const json::value* inB = b.if_contains(key);
  return isBlank(inA) ? isBlank(inB) : inB && EqualJson(*inA, *inB);
}

bool TakeMember(const json::object& from, const char* key, json::object& entry) {
  if (HasSameMember(from, entry, key)) return false;
  if (const json::value* wanted = from.if_contains(key)) entry[key] = *wanted;
  else entry.erase(key);
  return true;
}

bool IsNewer(const json::object& entry, const json::object& other) {
  const auto changedAt = [](const json::object& client) {
    const json::value* time = client.if_contains("updated_at");
    return time && time->is_int64() ? time->get_int64() : 0;
  };
  return changedAt(entry) > changedAt(other);
}

Result<SettingsDocument> MergeSettings(const std::string& base, const std::string& ours,
                                       const std::string& theirs) {
  if (ours == base) return SettingsDocument::Parse(theirs);
  SettingsDocument changed = TRY(SettingsDocument::Parse(ours));
  if (theirs == base) return changed;
  SettingsDocument before = TRY(SettingsDocument::Parse(base));
  SettingsDocument there = TRY(SettingsDocument::Parse(theirs));
  followRenames(before, changed, there);
  SettingsDocument merged = TRY(SettingsDocument::Parse(before.Text()));
  merged.Edit() = changed.Root().get_object();
  TRY(merged.Rebase(there.Text()));
  removeGone(before, changed, there, merged);
  takeNewer(before, there, merged);
  keepSuccessors(before, changed, merged);
  return merged;
}

std::vector<FormerHolder> FindFormerHolders(const std::string& base, const std::string& ours) {
  const auto before = SettingsDocument::Parse(base), after = SettingsDocument::Parse(ours);
  std::vector<FormerHolder> holders;
  if (!before || !after) return holders;
  const auto others = newClients(*before, *after);
  for (const json::value& entry : before->Entries()) {
    if (!entry.is_object()) continue;
    const json::object* now = after->FindClient(EmailOf(entry));
    const auto other = others.find(identityOf(entry));
    if (other != others.end() && (!now || isReplaced(entry, *now))) {
      if (auto client = FromJson<Client>(*other->second))
        holders.push_back({entry.get_object(), *std::move(client)});
    } else if (now && isReplaced(entry, *now)) {
      holders.push_back({entry.get_object(), std::nullopt});
    }
  }
  return holders;
}

bool HasClient(const SettingsDocument& settings, const json::object& entry) {
  const json::object* client = settings.FindClient(EmailOf(entry));
  return client && identityOf(*client) == identityOf(entry);
}

bool HaveSameClients(const SettingsDocument& a, const SettingsDocument& b) {
  const auto withoutTimes = [](json::object entry) {
    for (const char* key : {"created_at", "updated_at"}) entry.erase(key);
    return entry;
  };
  const auto isAlike = [&](const json::value& entry) {
    const json::object* other = b.FindClient(EmailOf(entry));
    return other && entry.is_object() &&
           (EqualJson(*other, entry) || EqualJson(withoutTimes(*other), withoutTimes(entry.get_object())));
  };
  return a.Entries().size() == b.Entries().size() && std::ranges::all_of(a.Entries(), isAlike);
}

}  // namespace nodes
