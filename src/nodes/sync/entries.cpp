#include "nodes/sync/entries.h"

#include "base/json/json_members.h"
#include "model/clients/dates.h"

namespace nodes {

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

UnixMs CreationIn(const json::object& entry) { return IntegerOf(At(entry, "created_at")); }

bool IsNewer(const json::object& entry, const json::object& other) { return DateOf(entry) > DateOf(other); }

// The node stores what it gets from here by its own clock, and maybe long after it was changed here again. So
// the times are compared only if each side has made the client by itself.
bool CountsMore(const json::object& there, const json::object& here) {
  const UnixMs created = CreationIn(here);
  const bool isFromHere = created && created == CreationIn(there);
  return isFromHere ? DateOf(here) == created : IsNewer(there, here);
}

Result<SettingsDocument> MergeSettings(const std::string& base, const std::string& ours,
                                       const std::string& theirs) {
  if (ours == base) return SettingsDocument::Parse(theirs);
  SettingsDocument changed = TRY(SettingsDocument::Parse(ours));
  if (theirs == base) return changed;
  const SettingsDocument before = TRY(SettingsDocument::Parse(base));
  const SettingsDocument there = TRY(SettingsDocument::Parse(theirs));
  SettingsDocument merged = TRY(SettingsDocument::Parse(base));
  merged.Edit() = changed.Root().get_object();
  TRY(merged.Rebase(theirs));
  merged.RemoveClients([&](const json::object& entry) {
    const std::string_view email = EmailOf(entry);
    return before.FindClient(email) && !(changed.FindClient(email) && there.FindClient(email));
  });
  merged.ChangeClients([&](json::object& entry) {
    const json::object* theirs = there.FindClient(EmailOf(entry));
    if (!theirs || before.FindClient(EmailOf(entry)) || !CountsMore(*theirs, entry)) return false;
    entry = *theirs;
    return true;
  });
  return merged;
}

SettingsDocument ParseOrNone(const std::string& settings) {
  auto document = SettingsDocument::Parse(settings);
  return document ? *std::move(document) : SettingsDocument::Parse("{}").value();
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
