/*
 * Compares and merges what two panels hold of the same clients and settings. Rivals sets an entry
 * from there against the one here, and against the one last seen if there is one, and judges each
 * member by dates and by who has changed it. MergeSettings joins whole documents over a common
 * base, and goes by the presence of clients instead of dates.
 */
#include "nodes/sync/entries.h"

#include "base/json/json_members.h"

namespace nodes {
namespace {

constexpr UnixMs datesAhead = 60'000;  // by which a date may be ahead of this panel's clock

// Returns the dates, with those from `here` in place of any after `latest`.
ValueDates believed(const ValueDates& there, const ValueDates& here, UnixMs latest) {
  if (there.Latest() <= latest) return there;
  // With a limit of 1000, a date of 1000 there stands, while one of 1001 is replaced by the date
  // that the same key has here. A clock that runs ahead thus can't win by its date.
  const auto dateOf = [&](std::string_view key) {
    return there.Of(key) > latest ? here.Of(key) : there.Of(key);
  };
  ValueDates dates(dateOf(""));
  for (const Field& field : Client::Fields()) dates.Set(field.Json, dateOf(field.Json));
  return dates;
}

}  // namespace

// A missing member, null, 0 and "" are all the same, so a panel that writes out an empty value
// doesn't seem to have changed it.
bool HasSameMember(const json::object& a, const json::object& b, const char* key) {
  const auto isBlank = [](const json::value* value) {
    return !value || value->is_null() || *value == 0 || *value == "";
  };
  const json::value* inA = a.if_contains(key);
  const json::value* inB = b.if_contains(key);
  return isBlank(inA) ? isBlank(inB) : inB && EqualJson(*inA, *inB);
}

// Returns whether the entry was changed. Members that are both blank stay as they are written.
bool TakeMember(const json::object& from, const char* key, json::object& entry) {
  if (HasSameMember(from, entry, key)) return false;
  if (const json::value* wanted = from.if_contains(key)) entry[key] = *wanted;
  else entry.erase(key);
  return true;
}

UnixMs CreationIn(const json::object& entry) { return IntegerOf(At(entry, "created_at")); }

// The believed dates are made from the two before them, so those must be declared earlier in the
// class. The dates as told are kept too, since Later needs them.
Rivals::Rivals(const json::object& there, const json::object& here, const json::object* seen, UnixMs latest)
    : there_(there),
      here_(here),
      seen_(seen),
      datesToldThere_(DatesOf(there)),
      datesHere_(DatesOf(here)),
      datesThere_(believed(datesToldThere_, datesHere_, latest + datesAhead)) {}

// An earlier version dates the form as a whole, also by a change of another value.
bool Rivals::CountsThere(const char* key) const {
  const bool isLater = IsLaterThere(key);
  const bool isClear = datesThere_.Of(key) != datesHere_.Of(key);
  if ((isClear && datesToldThere_.AreSingle()) || !seen_) return isLater;
  const bool isPutBack = DateOf(there_) < DateOf(*seen_);  // by a master that hasn't heard of the change
  if (isPutBack || HasSameMember(*seen_, there_, key)) return false;
  // If 5 was seen, 5 is here and 7 is there, only the other side has changed the value, so it
  // counts even without a later date. If 6 is here, both have changed it and the date decides.
  return isLater || HasSameMember(*seen_, here_, key);
}

ValueDates Rivals::Later(const ValueKeys& putBack) const {
  ValueDates dates = datesHere_;
  dates.TakeLater(datesThere_);
  // A value that is put back must not be dated before the one it replaces, even if that date
  // wasn't believed. With 100 here and a disbelieved 900 there, it gets 900.
  for (const std::string& key : putBack) dates.Set(key, std::max(dates.Of(key), datesToldThere_.Of(key)));
  return dates;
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
  // A client of the base stays only if both sides still have him, so a deletion on either side
  // holds. One who isn't in the base was added, and is kept.
  merged.RemoveClients([&](const json::object& entry) {
    const std::string_view email = EmailOf(entry);
    return before.FindClient(email) && !(changed.FindClient(email) && there.FindClient(email));
  });
  // For a client who is on both sides, the whole entry from theirs wins.
  merged.ChangeClients([&](json::object& entry) {
    const json::object* theirs = there.FindClient(EmailOf(entry));
    if (theirs) entry = *theirs;
    return theirs != nullptr;
  });
  return merged;
}

// Settings that can't be parsed count as having no clients, whereas MergeSettings fails on them.
SettingsDocument ParseOrNone(const std::string& settings) {
  auto document = SettingsDocument::Parse(settings);
  return document ? *std::move(document) : SettingsDocument::Parse("{}").value();
}

bool HaveSameClients(const SettingsDocument& a, const SettingsDocument& b) {
  const auto withoutTimes = [](json::object entry) {
    for (const char* key : {"created_at", "updated_at", "dates"}) entry.erase(key);
    return entry;
  };
  // The order of the entries doesn't matter, since they are matched by email. Copies without the
  // dates are made only if the entries differ as they are.
  const auto isAlike = [&](const json::value& entry) {
    const json::object* other = b.FindClient(EmailOf(entry));
    return other && entry.is_object() &&
           (EqualJson(*other, entry) || EqualJson(withoutTimes(*other), withoutTimes(entry.get_object())));
  };
  return a.Entries().size() == b.Entries().size() && std::ranges::all_of(a.Entries(), isAlike);
}

}  // namespace nodes
