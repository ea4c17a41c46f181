// When it was decided what a client has. Each value of his entries and of his directory row has a date of its
// own: "updated_at" is the latest of them, and "dates" tells those that differ, where there are any.
//
// Panels that have different values of a client compare these dates, and the later value counts. So only a
// decision has a date: what an operator changes, be it by a bot, the API or LDAP. It keeps its date on the
// way to other panels. What a panel does by itself leaves the dates alone: it imports, repairs and migrates,
// spreads values to other inbounds, and begins, ends and resumes clients by their limits. Otherwise a
// restored backup would be newer than all that was decided since.
//
// A later version may date values that this one doesn't know. Their dates are handed on, and decide nothing
// here.
//
// A renewal is dated by when it was due. So no decision from before it can undo it, and each one since then
// counts, however late a panel makes up for the renewal.
#pragma once

#include <map>

#include "base/json/json.h"
#include "base/time/time.h"

class ValueDates {
 public:
  ValueDates() = default;
  explicit ValueDates(UnixMs ofAll) : others_(ofAll) {}

  // Takes "updated_at" and "dates". Earlier versions change only the former, and all values then have it.
  ValueDates(UnixMs latest, std::string_view text);

  UnixMs Of(std::string_view key) const;
  UnixMs Latest() const;
  std::string Text() const;  // "" if all values have the same date
  bool AreSingle() const { return !own_.empty(); }

  void Set(std::string_view key, UnixMs date);
  void Drop(std::string_view key) { Set(key, others_); }

  // Takes those dates of the other one that are later.
  void TakeLater(const ValueDates& other);

  // Whether any value has a later date than in the other one.
  bool HasLater(const ValueDates& other) const;

 private:
  bool hasRoomFor(std::string_view key) const;

  UnixMs others_ = 0;
  std::map<std::string, UnixMs, std::less<>> own_;  // that differ from `others_`, by the keys of the values
};

// The keys of values, as in Client::Fields().
using ValueKeys = std::vector<std::string>;

// Stands among them for when an operator has put a client on the inbound whom the panel had already.
inline constexpr const char* JoinedKey = "joined";

// Returns the date of the latest decision about the client with this entry; 0 if it has none.
UnixMs DateOf(const json::object& entry);

ValueDates DatesOf(const json::object& entry);
void SetDates(json::object& entry, const ValueDates& dates);

// The same for a Client or a ClientRecord.
template <class T>
ValueDates DatesOf(const T& client) {
  return {client.UpdatedAt, client.Dates};
}
template <class T>
void SetDates(T& client, const ValueDates& dates) {
  client.UpdatedAt = dates.Latest();
  client.Dates = dates.Text();
}

// Returns the date of a decision that is made now about a client who has the date `before`. It is the later
// one, whatever the clock says.
UnixMs DateDecision(UnixMs before, UnixMs now);

// Dates these values of an entry as decided now.
void DateDecision(json::object& entry, const ValueKeys& keys, UnixMs now);

// Gives these values of an entry the dates that they bring from elsewhere, unless they have later ones.
void TakeDates(json::object& entry, const ValueKeys& keys, const ValueDates& dates);
