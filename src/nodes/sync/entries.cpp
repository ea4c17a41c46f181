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
    if (next == emails.end() || next->second == EmailOf(entry)) return false;
    entry["email"] = next->second;
    return true;
  });
}

// The emails that clients are to have after a rename on either side, by those that they have in each form of
// the settings.
struct Renames {
  std::map<std::string, std::string> Before, Here, There;
};

// Of two new emails, the later one counts.
Renames findRenames(const SettingsDocument& base, const SettingsDocument& ours,
                    const SettingsDocument& theirs) {
  Renames renames;
  const auto newHere = newClients(base, ours), newThere = newClients(base, theirs);
  if (newHere.empty() && newThere.empty()) return renames;
  const auto find = [](const SettingsDocument& settings, const auto& others, const json::value& entry) {
    const json::object* same = settings.FindClient(EmailOf(entry));
    if (same && identityOf(*same) == identityOf(entry)) return same;
    const auto other = others.find(identityOf(entry));
    return other == others.end() ? nullptr : other->second;
  };
  auto& [before, here, there] = renames;
  for (const json::value& entry : base.Entries()) {
    const json::object* inOurs = find(ours, newHere, entry);
    const json::object* inTheirs = find(theirs, newThere, entry);
    if (!inOurs || !inTheirs) continue;
    const std::string old(EmailOf(entry)), ourEmail(EmailOf(*inOurs)), theirEmail(EmailOf(*inTheirs));
    if (ourEmail == old && theirEmail == old) continue;
    if (here.contains(ourEmail) || there.contains(theirEmail)) continue;
    const bool isTheirs = ourEmail == old || (theirEmail != old && IsNewer(*inTheirs, *inOurs));
    const std::string& next = isTheirs ? theirEmail : ourEmail;
    const std::string identity = identityOf(entry);
    if (isTaken(base, next, identity) || isTaken(ours, next, identity) || isTaken(theirs, next, identity))
      continue;
    before[old] = here[ourEmail] = there[theirEmail] = next;
  }
  return renames;
}

// Gives a client that one side has renamed its new email on both, so that it keeps what the other side has
// changed.
void followRenames(SettingsDocument& base, SettingsDocument& ours, SettingsDocument& theirs) {
  const Renames renames = findRenames(base, ours, theirs);
  rename(base, renames.Before);
  rename(ours, renames.Here);
  rename(theirs, renames.There);
}

UnixMs timeIn(const json::object& entry, const char* key) {
  const json::value* time = entry.if_contains(key);
  return time && time->is_int64() ? time->get_int64() : 0;
}

// Whose form counts of a client that is new on both sides. The node stores what it gets from here by its own
// clock, and maybe long after it was changed here again. So their times are compared only if each side has
// made the client by itself.
bool countsMore(const json::object& there, const json::object& here) {
  const UnixMs created = timeIn(here, "created_at");
  const bool isFromHere = created && created == timeIn(there, "created_at");
  return isFromHere ? timeIn(here, "updated_at") == created : IsNewer(there, here);
}

// A client that one side has deleted is gone, even if the other has changed it meanwhile. One that is new on
// both sides under two names keeps the name that counts.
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
    return isOurs ? countsMore(*other->second, entry) : !countsMore(entry, *other->second);
  });
}

void takeNewer(const SettingsDocument& base, const SettingsDocument& theirs, SettingsDocument& merged) {
  merged.ChangeClients([&](json::object& entry) {
    const json::object* there = theirs.FindClient(EmailOf(entry));
    if (!there || base.FindClient(EmailOf(entry)) || !countsMore(*there, entry)) return false;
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
  return timeIn(entry, "updated_at") > timeIn(other, "updated_at");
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

std::map<std::string, std::string> FindRenamedThere(const std::string& base, const std::string& ours,
                                                    const std::string& theirs) {
  const auto before = SettingsDocument::Parse(base), here = SettingsDocument::Parse(ours),
             there = SettingsDocument::Parse(theirs);
  if (!before || !here || !there) return {};
  auto emails = findRenames(*before, *here, *there).Here;
  std::erase_if(emails, [](const auto& client) { return client.first == client.second; });
  return emails;
}

void TakeEmails(const SettingsDocument& now, SettingsDocument& base) {
  std::map<std::string, std::string> emails;
  const auto renamed = newClients(base, now);
  for (const json::value& entry : base.Entries())
    if (const auto next = renamed.find(identityOf(entry));
        next != renamed.end() && !now.FindClient(EmailOf(entry)))
      emails.emplace(EmailOf(entry), EmailOf(*next->second));
  rename(base, emails);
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
