/*
 * Turns a cron text into a Schedule that tells when it is due next. ParseSchedule passes the
 * trimmed text to parse, which separates descriptors from plain fields, and addRange marks the
 * permitted values of each field in a Choice. Fields::Next then moves a candidate moment forward
 * until the fields accept it, while "@every" just adds its interval.
 */
#include "base/time/cron.h"

#include <bitset>

#include "base/text/text.h"
#include "base/time/duration.h"

using std::chrono::milliseconds;

namespace {

using Names = std::span<const std::string_view>;

constexpr std::string_view monthNames[] = {"jan", "feb", "mar", "apr", "may", "jun",
                                           "jul", "aug", "sep", "oct", "nov", "dec"};
constexpr std::string_view dayNames[] = {"sun", "mon", "tue", "wed", "thu", "fri", "sat"};

struct Limits {
  const char* name;
  int least;
  int most;
  Names names = {};
};

constexpr Limits limits[] = {{"second", 0, 59},
                             {"minute", 0, 59},
                             {"hour", 0, 23},
                             {"day of month", 1, 31},
                             {"month", 1, 12, monthNames},
                             {"day of week", 0, 6, dayNames}};

struct Choice {
  // Indexed by the value itself, so 60 bits reach the highest limit, 59.
  std::bitset<60> values;
  bool any = false;  // "*"

  bool Has(int value) const { return values[static_cast<std::size_t>(value)]; }
};

Result<int> parseValue(std::string_view text, const Limits& limit) {
  const auto name = std::ranges::find(limit.names, LowerAscii(text));
  // A name counts from the field's least value: "mar" is at index 2 and gives month 3, "tue" is at
  // index 2 and gives weekday 2.
  if (name != limit.names.end()) return limit.least + static_cast<int>(name - limit.names.begin());
  const auto value = ParseInteger(text);
  if (!value) return Fail("{} is no {}", Quoted(text), limit.name);
  if (*value < limit.least || *value > limit.most)
    return Fail("{} {} is not between {} and {}", limit.name, *value, limit.least, limit.most);
  return static_cast<int>(*value);
}

// "*", "5", "1-5", each with an optional step such as "/2". A single value with a step runs to the end.
Result<void> addRange(std::string_view text, const Limits& limit, Choice& choice) {
  const std::size_t slash = text.find('/');
  const std::string_view range = text.substr(0, slash);
  int step = 1;
  // A step of 0 would keep the loop below from ending. One that is wider than the range leaves
  // just the first value.
  if (slash != text.npos) step = TRY(parseValue(text.substr(slash + 1), {"step", 1, 999}));
  int first = limit.least;
  int last = limit.most;
  if (range == "*") {
    choice.any = choice.any || step == 1;
  } else {
    // For minutes, "5/15" keeps 59 as its end and gives 5, 20, 35 and 50, while "5" ends where it
    // begins.
    const std::size_t dash = range.find('-');
    first = TRY(parseValue(range.substr(0, dash), limit));
    if (dash != range.npos) last = TRY(parseValue(range.substr(dash + 1), limit));
    else if (slash == text.npos) last = first;
  }
  // Ranges don't wrap around: "fri-mon" is 5 to 1 and is refused, but "fri-sat,sun-mon" works.
  if (first > last) return Fail("{} ends before it begins", Quoted(text));
  for (int value = first; value <= last; value += step) choice.values.set(static_cast<std::size_t>(value));
  return {};
}

class Fields : public Schedule {
 public:
  // Needs six texts in the order of `limits`. The ranges of a comma list add up, so overlaps do no
  // harm.
  static Result<std::shared_ptr<const Schedule>> Parse(const std::vector<std::string>& texts) {
    auto schedule = std::make_shared<Fields>();
    for (std::size_t i = 0; i < std::size(limits); ++i)
      for (const std::string& range : Split(texts[i], ','))
        TRY(addRange(range, limits[i], schedule->choices_[i]));
    return schedule;
  }

  UnixMs Next(UnixMs after, const TimeZone& zone) const override {
    // If every hour is permitted, real time is searched, so both passes of a repeated hour count.
    if (hour().any) return find(after, zone);
    // The hours are searched without daylight saving, so that each occurs once a day.
    const TimeZone steady = TimeZone::Utc();
    for (UnixMs wall = steady.Moment(zone.At(after));;) {
      wall = find(wall, steady);
      // In a repeated hour, the wall time found can stand for a moment that is not later than
      // `after`. The search then continues from that wall time, so the result is later than
      // `after`, or 0 if nothing matches.
      const UnixMs moment = wall ? zone.Moment(steady.At(wall)) : 0;
      if (!wall || moment > after) return moment;
    }
  }

 private:
  const Choice& second() const { return choices_[0]; }
  const Choice& minute() const { return choices_[1]; }
  const Choice& hour() const { return choices_[2]; }

  // If both day fields are restricted, one match is enough: "0 0 13 * 5" means each 13th and each
  // Friday. With a "*" in either, both must match, so "0 0 * * 5" means Fridays only.
  bool isDay(const CivilTime& time) const {
    const Choice& day = choices_[3];
    const Choice& weekday = choices_[5];
    if (day.any || weekday.any) return day.Has(time.Day) && weekday.Has(time.Weekday);
    return day.Has(time.Day) || weekday.Has(time.Weekday);
  }

  UnixMs find(UnixMs after, const TimeZone& zone) const {
    constexpr int patience = 9;  // years until February 29th, at most
    // The next whole second, strictly later: 1500 and 1000 both give 2000. Adding 1000 before the
    // second remainder keeps this right for negative times.
    UnixMs moment = after - (after % 1000 + 1000) % 1000 + 1000;
    const int lastYear = zone.At(moment).Year + patience;
    for (;;) {
      const CivilTime time = zone.At(moment);
      // Ends the search for a date that never comes, such as February 30th, which the parser
      // accepts.
      if (time.Year > lastYear) return 0;
      // A midnight that occurs twice must not move the search backwards.
      const auto skipTo = [&](const CivilTime& later) {
        moment = std::max(moment + 1000, zone.Moment(later));
      };
      // The coarsest field goes first, so that a month or day that doesn't fit is skipped whole.
      // Month 13 or day 32 can come up here, and Moment has to carry them over. Within a day, real
      // time is added: from 10:20:30, an hour that doesn't fit costs 2370 s and leads to 11:00:00.
      if (!choices_[4].Has(time.Month)) skipTo({.Year = time.Year, .Month = time.Month + 1});
      else if (!isDay(time)) skipTo({.Year = time.Year, .Month = time.Month, .Day = time.Day + 1});
      else if (!hour().Has(time.Hour)) moment += 1000 * (3600 - 60 * time.Minute - time.Second);
      else if (!minute().Has(time.Minute)) moment += 1000 * (60 - time.Second);
      else if (!second().Has(time.Second)) moment += 1000;
      else return moment;
    }
  }

  std::array<Choice, 6> choices_;  // as in `limits`
};

class Every : public Schedule {
 public:
  // Must stay above zero: Scheduler::Add takes an interval of 0 to mean a schedule that follows
  // the clock.
  explicit Every(milliseconds interval) : interval_(std::max(interval, milliseconds(1))) {}
  UnixMs Next(UnixMs after, const TimeZone&) const override { return after + interval_.count(); }
  milliseconds Interval() const override { return interval_; }

 private:
  milliseconds interval_;
};

Result<std::shared_ptr<const Schedule>> parseDescriptor(const std::string& text) {
  constexpr std::string_view every = "@every ";
  if (text.starts_with(every)) {
    const milliseconds interval = TRY(ParseDuration(Trim(text.substr(every.size()))));
    if (interval < std::chrono::seconds(1)) return Fail("shorter than a second");
    return std::make_shared<Every>(interval);
  }
  constexpr std::pair<std::string_view, std::string_view> known[] = {
      {"@hourly", "0 0 * * * *"}, {"@daily", "0 0 0 * * *"},   {"@midnight", "0 0 0 * * *"},
      {"@weekly", "0 0 0 * * 0"}, {"@monthly", "0 0 0 1 * *"}, {"@yearly", "0 0 0 1 1 *"},
  };
  // Names must match exactly, so "@Daily" is unknown. The fields go straight to Fields::Parse and
  // therefore include the seconds.
  for (const auto& [name, fields] : known)
    if (text == name) return Fields::Parse(Split(fields, ' '));
  return Fail("unknown descriptor {}", text);
}

Result<std::shared_ptr<const Schedule>> parse(const std::string& text) {
  if (text.starts_with('@')) return parseDescriptor(text);
  std::vector<std::string> fields;
  for (std::string& field : Split(text, ' '))
    if (!field.empty()) fields.push_back(std::move(field));
  // The usual five fields start with the minute: "30 4 * * 1" becomes "0 30 4 * * 1", which runs
  // once in that minute.
  if (fields.size() == 5) fields.insert(fields.begin(), "0");
  if (fields.size() != 6) return Fail("expected 5 or 6 fields, found {}", fields.size());
  return Fields::Parse(fields);
}

}  // namespace

Result<std::shared_ptr<const Schedule>> ParseSchedule(std::string_view text) {
  auto schedule = parse(Trim(text));
  if (!schedule) return Fail("cron schedule <{}> is not valid: {}", Trim(text), schedule.error().Text);
  return schedule;
}
