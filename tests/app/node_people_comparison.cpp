// Whether both panels are in the end what the model says.
#include "app/node_people.h"
#include "base/text/text.h"

namespace test {

// Complaints are gathered instead of stopping at the first, so one run tells all that differs.
// Whoever has a namesake is left out of the checks by person, but not of the comparison of both
// panels below.
void PeopleTest::compare() {
  compareInbounds();
  for (std::size_t i = 0; i < places_.size(); ++i) {
    if (!places_[i].Id) continue;
    const std::string where = fmt::format("tag = '{}'", places_[i].Tag);
    const auto here = peopleOn(*master_, where);
    comparePeople(i, here, "here");
    if (!places_[i].IsFar) continue;
    const auto there = peopleOn(*node_, where);
    comparePeople(i, there, "at the node");
    // comparePeople() accepts any key that somebody has ever had, so only this notices an old key
    // that is left on one panel.
    if (here != there) complain("the people on {} have other keys at the node", places_[i].Tag);
  }
  compareDirectory();
  for (const Person& person : people_) {
    if (person.HasNamesake) continue;
    compareValues(person);
    compareKeys(person);
    compareUses(person);
  }
}

void PeopleTest::compareInbounds() {
  for (const RunningPanel* panel : {master_, node_}) {
    const std::string_view where = panel == master_ ? "here" : "at the node";
    if (panel == node_ && !nodeId_) continue;
    std::set<std::string> wanted;
    if (panel == node_ && own_.Id) wanted.insert(own_.Tag);
    for (const Place& place : places_) {
      if (!place.Id || (panel == node_ && !place.IsFar)) continue;
      wanted.insert(place.Tag);
      // An inbound that a panel lacks yields no values and no complaint here; the comparison of
      // tags below tells of it. An inbound with an id needs a value in the model for each of these
      // keys, or at() throws.
      for (const auto& [key, name] : PlaceColumns)
        for (const std::int64_t value : valuesOf(*panel, place, name))
          if (value != place.Values.at(key)) complain("{} of {} is {} {}", key, place.Tag, value, where);
    }
    const auto tags = column(*panel, "SELECT tag FROM inbounds");
    const std::set<std::string> found(tags.begin(), tags.end());
    if (found != wanted)
      complain("there are {} {} and not {}", Join(tags, " "), where,
               Join({wanted.begin(), wanted.end()}, " "));
  }
}

void PeopleTest::comparePeople(std::size_t place, const std::map<std::string, std::string>& there,
                               std::string_view panel) {
  const std::string& tag = places_[place].Tag;
  for (const Person& person : people_) {
    if (person.HasNamesake) continue;
    const auto entry = there.find(person.Email);
    // The email alone proves nothing, as names pass from one client to another. One of his keys
    // has to stand beside it.
    const bool isThere = entry != there.end() && person.Keys.contains(entry->second);
    if (isThere != person.On.contains(place))
      complain("{} ({}) is {} {} {}", person.Name, person.Email, isThere ? "still on" : "missing on", tag,
               panel);
  }
  // The other direction: emails that nobody in the model has. The key tells whose entry it is,
  // even under a former name.
  for (const auto& [email, key] : there)
    if (std::ranges::find(people_, email, &Person::Email) == people_.end())
      complain("{} is on {} {} as {}", nameOf(key), tag, panel, email);
}

std::string PeopleTest::nameOf(const std::string& key) const {
  const auto person =
      std::ranges::find_if(people_, [&](const Person& one) { return one.Keys.contains(key); });
  return person == people_.end() ? "somebody who is gone" : std::string(1, person->Name);
}

void PeopleTest::compareDirectory() {
  std::set<std::string> wanted, known;
  for (const Person& person : people_) wanted.insert(person.Email);
  // A name in `left_` may linger in the directory, but not as an excuse: if somebody in the model
  // has it again, it counts and has to be there.
  for (std::string& email : column(*master_, "SELECT email FROM clients"))
    if (wanted.contains(email) || !left_.contains(email)) known.insert(std::move(email));
  if (wanted != known)
    complain("the directory has {} and not {}", Join({known.begin(), known.end()}, " "),
             Join({wanted.begin(), wanted.end()}, " "));
}

void PeopleTest::compareValues(const Person& person) {
  for (const RunningPanel* panel : {master_, isFar(person) ? node_ : master_})
    for (const auto& [key, name] : ValueColumns)
      for (const std::int64_t value : valuesOf(*panel, person.Email, name))
        if (!isRight(person, key, value))
          complain("{} of {} is {} {}", key, person.Name, value, panel == master_ ? "here" : "at the node");
  // isRight() allows a range for the end of a period that has begun, so both ends may pass there
  // and still differ from each other.
  const auto ends = [&](const RunningPanel& panel) { return valuesOf(panel, person.Email, "expiry_time"); };
  if (isFar(person) && ends(*master_) != ends(*node_))
    complain("{} has another end at the node", person.Name);
}

// A key without a decision counts as 0. A period that has begun is shown as its end: with
// -864000000 wanted and 1768910400000 found, it began at 1768046400000, which must lie between his
// first use and the latest first use on a panel that knew of the period.
bool PeopleTest::isRight(const Person& person, std::string_view key, std::int64_t value) const {
  const auto given = person.Values.find(std::string(key));
  const std::int64_t wanted = given == person.Values.end() ? 0 : given->second;
  if (key == "enable") return value == (hasEnded(person.Email) ? 0 : wanted);
  if (key != "expiryTime" || wanted >= 0 || !person.FirstUse) return value == wanted;
  const UnixMs beginning = value + wanted;
  const auto& known = person.FirstKnownUses;
  // If no panel that knew of the period has seen a use, it may have begun at any time until now,
  // or may still stand there as the negative number.
  UnixMs latest = known.empty() ? now_.load() : 0;
  for (const auto& [panel, use] : known) latest = std::max(latest, use);
  return (value == wanted && known.empty()) || (beginning >= person.FirstUse && beginning <= latest);
}

// Whether his quota is used up, or his time is over.
bool PeopleTest::hasEnded(const std::string& email) const {
  // A quota or an end of 0 sets no bound, nor does a negative end. Both bounds are inclusive: a
  // quota of 1 is used up by the first byte.
  return !master_->Panel->Wings.Storage.Database
              .Query<std::string>(
                  "SELECT email FROM client_traffics WHERE email = ? AND ((total > 0 AND "
                  "up + down >= total) OR (expiry_time > 0 AND expiry_time <= ?))",
                  email, now_.load())
              ->empty();
}

// Whoever knows a revoked one is let in nowhere.
void PeopleTest::compareKeys(const Person& person) {
  std::set<std::string> keys;
  for (const RunningPanel* panel : {master_, node_}) {
    if (panel == node_ && !nodeId_) continue;
    for (const auto& [email, key] : peopleOn(*panel, fmt::format("tag <> '{}'", own_.Tag)))
      if (email == person.Email) keys.insert(key);
  }
  // The directory gives a key even for somebody who is on no inbound.
  for (std::string& key : column(*master_, "SELECT uuid FROM clients WHERE email = '" + person.Email + "'"))
    keys.insert(std::move(key));
  // The size is checked first, as an empty set has no first key. Each panel may have given a
  // latest key, but all have to agree on one in the end.
  if (keys.size() != 1 || !isLatestKey(person, *keys.begin()))
    complain("{} has {} keys, {} of them the latest", person.Name, keys.size(),
             std::ranges::count_if(keys, [&](const std::string& key) { return isLatestKey(person, key); }));
}

// Uses of others are checked against his counters, too, so a use that is charged to the wrong
// client is noticed.
void PeopleTest::compareUses(const Person& person) {
  const ClientTraffic row = rowOf(person.Email);
  for (std::size_t i = 0; i < uses_.size(); ++i) {
    const bool isHis = uses_[i].Who == person.Name;
    const Charged wanted = isHis ? uses_[i].Wanted : Charged::Never;
    // Two bits for each use: with 8 bytes up, use 1 (4 bytes) is charged twice. A fourth time
    // would carry over into the bits of the next use.
    const int times = TimesCharged(row, i);
    // The first comparison wants 1 for Once and 0 for the others; the second also lets 1 pass for
    // AtMostOnce.
    if (times == (wanted == Charged::Once) || (wanted == Charged::AtMostOnce && times < 2)) continue;
    complain("use {} of {} is charged {} times to {}", i + 1, uses_[i].Who, times, person.Name);
  }
}

}  // namespace test
