/*
 * Keeps the dates of a client's values as one shared date plus the exceptions in own_, and moves
 * them between that form, the text in "dates" and a client's JSON entry. Set does the work for
 * parsing, merging and dating alike, and keeps the exceptions later than the shared date. The
 * functions for entries read the dates, change a copy and write it back with SetDates, so
 * "updated_at" and "dates" stay in step.
 */
#include "model/clients/dates.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/clients/client.h"

namespace {

constexpr std::size_t mostUnknown = 32;
constexpr std::size_t longestUnknown = 32;

bool isKnown(std::string_view key) {
  return key == JoinedKey || std::ranges::count(Client::Fields(), key, &Field::Json) > 0;
}

// Another panel may send anything.
bool isKey(std::string_view text) {
  // Blanks and '=' must stay out of keys, because Text() separates with them.
  const auto isPart = [](unsigned char c) { return std::isalnum(c) || c == '_'; };
  return !text.empty() && text.size() <= longestUnknown && std::ranges::all_of(text, isPart);
}

}  // namespace

// The text is the date of all other values, and then each one of its own: "1790000000000
// email=1790000009000". If a date is there twice, as SQL has added it, the later one counts.
ValueDates::ValueDates(UnixMs latest, std::string_view text) {
  UnixMs told = 0;
  for (const std::string& part : text.empty() ? std::vector<std::string>() : Split(text, ' ')) {
    const std::size_t mark = part.find('=');
    // Without '=' mark is npos, and mark + 1 wraps to 0, so the whole part is read as the shared
    // date.
    const UnixMs date = ParseInteger(part.substr(mark + 1)).value_or(0);
    const std::string key = part.substr(0, mark);
    if (key != JoinedKey) told = std::max(told, date);
    if (mark == part.npos) others_ = date;
    else Set(key, std::max(date, Of(key)));
  }
  // If the latest date in the text isn't "updated_at", something changed the entry without knowing
  // "dates". The text is then stale, and all values get the date from "updated_at".
  if (told != latest) *this = ValueDates(latest);
}

UnixMs ValueDates::Of(std::string_view key) const {
  const auto own = own_.find(key);
  return own == own_.end() ? others_ : own->second;
}

UnixMs ValueDates::Latest() const {
  UnixMs latest = others_;
  for (const auto& [key, date] : own_)
    if (key != JoinedKey) latest = std::max(latest, date);  // no value of his has changed by that
  return latest;
}

std::string ValueDates::Text() const {
  std::string text = own_.empty() ? "" : std::to_string(others_);
  for (const auto& [key, date] : own_) text += fmt::format(" {}={}", key, date);
  return text;
}

// The text can only tell which values have later dates than the others.
void ValueDates::Set(std::string_view key, UnixMs date) {
  // A date below the shared one lowers that one, so the known values must first get the old date
  // as their own. With a shared 100, setting "email" to 50 gives the other fields 100 each, makes
  // 50 the shared date and drops the exception for "email".
  if (date < others_) {
    for (const Field& field : Client::Fields()) own_.try_emplace(field.Json, others_);
    others_ = date;
  }
  const auto own = own_.find(key);
  if (own == own_.end() && !hasRoomFor(key)) return;
  if (date != others_) own_.insert_or_assign(std::string(key), date);
  else if (own != own_.end()) own_.erase(own);
}

bool ValueDates::hasRoomFor(std::string_view key) const {
  const auto isUnknown = [](const auto& own) { return !isKnown(own.first); };
  return isKnown(key) || (isKey(key) && std::ranges::count_if(own_, isUnknown) < std::ptrdiff_t{mostUnknown});
}

void ValueDates::TakeLater(const ValueDates& other) {
  // The copy is needed because the next line replaces own_. With 10 and email=30 here and 20
  // there, the result is 20 and email=30.
  const ValueDates before = *this;
  *this = ValueDates(std::max(others_, other.others_));
  for (const auto* dates : {&before.own_, &other.own_})
    for (const auto& [key, date] : *dates) Set(key, std::max(before.Of(key), other.Of(key)));
}

bool ValueDates::HasLater(const ValueDates& other) const {
  const auto isLater = [&](const auto& own) {
    return own.first != JoinedKey && Of(own.first) > other.Of(own.first);
  };
  return others_ > other.others_ || std::ranges::any_of(own_, isLater) ||
         std::ranges::any_of(other.own_, isLater);
}

UnixMs DateOf(const json::object& entry) { return IntegerOf(At(entry, "updated_at")); }

ValueDates DatesOf(const json::object& entry) { return {DateOf(entry), FindText(entry, "dates")}; }

void SetDates(json::object& entry, const ValueDates& dates) {
  // Comparing first keeps an entry without a date from getting an "updated_at" of 0.
  if (const UnixMs latest = dates.Latest(); latest != DateOf(entry)) entry["updated_at"] = latest;
  const std::string text = dates.Text();
  if (text.empty()) entry.erase("dates");
  else entry["dates"] = text;
}

UnixMs DateDecision(UnixMs before, UnixMs now) {
  constexpr UnixMs last = std::numeric_limits<UnixMs>::max();  // as a node may tell
  // If before is 500 and the clock says 300, the result is 501. The largest value stays as it is
  // instead of overflowing.
  return std::max(now, before < last ? before + 1 : last);
}

void DateDecision(json::object& entry, const ValueKeys& keys, UnixMs now) {
  TakeDates(entry, keys, ValueDates(DateDecision(DateOf(entry), now)));
}

void TakeDates(json::object& entry, const ValueKeys& keys, const ValueDates& dates) {
  ValueDates next = DatesOf(entry);
  for (const std::string& key : keys) next.Set(key, std::max(next.Of(key), dates.Of(key)));
  SetDates(entry, next);
}
