// What operators do to clients on both panels, and what these use.
#include "app/node_people.h"
#include "base/text/text.h"
#include "runtime/node/inbound_form.h"
#include "store/inbounds/rows.h"
#include "support/json.h"

namespace test {
namespace {

// The bytes of each use are a power of 4 of its own, up or down. So a client's counters tell which uses were
// charged to him, and how often.
constexpr std::size_t mostUses = 2 * UsesInCounter;

ClientTraffic bytesOf(std::size_t use) {
  const std::int64_t bytes = std::int64_t(1) << (2 * (use % UsesInCounter));
  return use < UsesInCounter ? ClientTraffic{.Up = bytes} : ClientTraffic{.Down = bytes};
}

std::int64_t quotaOf(const Step& step) {
  return step.Where % 4 ? (std::int64_t{1} << 61) + step.Where % 4 : 1;
}

constexpr UnixMs farAway = 4'000'000'000'000;

std::int64_t periodOf(const Step& step) { return -Month / 3 - step.Where % 3 * 1000; }

}  // namespace

int TimesCharged(const ClientTraffic& row, std::size_t use) {
  return static_cast<int>((use < UsesInCounter ? row.Up : row.Down) >> (2 * (use % UsesInCounter))) & 3;
}

void PeopleTest::change(Person& person, const Step& step) {
  const std::size_t at = step.Where % places_.size();
  switch (step.What) {
    case Deed::Rename: return rename(person, step);
    case Deed::SwapNames: return swapNames(person, people_[step.Where % people_.size()]);
    case Deed::NewKeys: return renewKeys(person, *master_);
    case Deed::SetLimit: return set(person, *master_, "limitIp", 1 + step.Where % 3);
    case Deed::SetQuota: return set(person, *master_, "totalGB", quotaOf(step));
    case Deed::SetEnd: {
      const UnixMs ends[] = {0, now_ + 5000, farAway + 10};
      return setEnd(person, *master_, ends[step.Where % std::size(ends)]);
    }
    case Deed::SetPeriod: return setEnd(person, *master_, periodOf(step));
    case Deed::Attach: return attach(person, at);
    case Deed::Detach: return detach(person, at);
    case Deed::Delete:
      tell("{} is deleted", person.Name);
      askAbout(person, *master_, "del/:email");
      return forget(person);
    case Deed::DeleteKeepingTraffic: return deleteKeepingTraffic(person);
    case Deed::Reset:
      tell("the traffic of {} is reset", person.Name);
      forgive(person);
      return askAbout(person, *master_, "resetTraffic/:email");
    case Deed::ClearCounters:
      tell("the counters of {} are set to 0", person.Name);
      forgive(person);
      return askAbout(person, *master_, "updateTraffic/:email", {{"upload", 0}, {"download", 0}});
    case Deed::RenameThere:
    case Deed::DeleteThere: return changeThere(person, step);
    case Deed::ProlongThere: return setEnd(person, *node_, farAway + step.Where % 3);
    case Deed::SetPeriodThere: return setEnd(person, *node_, periodOf(step) - 10'000);
    case Deed::SetTelegramThere: return setThere(person, "tgId", 1 + step.Where % 3);
    case Deed::SetLimitThere: return setThere(person, "limitIp", 4 + step.Where % 3);
    case Deed::SetQuotaThere: return setThere(person, "totalGB", quotaOf(step) + 8);
    case Deed::SwitchThere: return setThere(person, "enable", step.Where % 2);
    case Deed::AttachThere: return attachThere(person, at);
    case Deed::AddNamesakeThere: return addNamesakeThere(person, places_[at]);
    case Deed::JoinOwnThere: return joinOwnThere(person);
    case Deed::NewKeysThere:
      if (isSeen(person)) renewKeys(person, *node_);
      return;
    case Deed::UseHere: return use(person, *master_, "here");
    default: return use(person, *node_, "at the node");
  }
}

// The operator marks some in the list, and changes them together.
void PeopleTest::changeSome(const Step& step) {
  std::vector<Person*> some;
  json::array emails, ids;
  std::string names;
  for (std::size_t i = 0; i < people_.size(); ++i) {
    const bool isMarked = step.Whom >> i % 8 & 1 || step.What == Deed::ResetAll;
    // Once his period may have begun at the node, nobody can tell what a longer one makes of it.
    const bool mayHaveBegun = step.What == Deed::ProlongSome && people_[i].FirstUse;
    if (!isMarked || !isKnown(people_[i]) || people_[i].HasNamesake || mayHaveBegun) continue;
    some.push_back(&people_[i]);
    emails.emplace_back(emailHere(people_[i]));
    ids.emplace_back(idOn(*master_, emailHere(people_[i])));
    names += people_[i].Name;
  }
  if (some.empty()) return;
  const std::size_t at = step.Where % places_.size();
  const Place& place = places_[at];
  const bool isMore = step.Where % 2;
  const auto change = [&](const char* path, json::object form) {
    form["emails"] = emails;
    form["ids"] = ids;
    ask(std::string("/clients/") + path, form);
  };
  switch (step.What) {
    case Deed::AttachSome:
      if (!place.Id) return;
      tell("{} join {}", names, place.Tag);
      for (Person* person : some) join(*person, at);
      return change("bulkAttach", {{"inboundIds", {place.Id}}});
    case Deed::DetachSome:
      if (!place.Id) return;
      tell("{} leave {}", names, place.Tag);
      for (Person* person : some)
        if (isOn(*master_, place, *person)) leave(*person, at);
      return change("bulkDetach", {{"inboundIds", {place.Id}}});
    case Deed::DeleteSome:
      tell("{} are deleted", names);
      std::erase_if(people_, [&](const Person& person) { return names.contains(person.Name); });
      return change("bulkDel", {});
    case Deed::ResetSome:
      tell("the traffic of {} is reset", names);
      for (Person* person : some) forgive(*person);
      return change("bulkResetTraffic", {});
    case Deed::ResetAll:
      tell("all traffic of clients is reset");
      for (Person& person : people_) forgive(person);
      for (Use& use : uses_)
        if (std::ranges::any_of(kept_, [&](const auto& kept) { return kept.second == use.Who; }))
          use.Wanted = Charged::AtMostOnce;
      return ask("/clients/resetAllTraffics");
    case Deed::SwitchSome:
      tell("{} are switched {}", names, isMore ? "on" : "off");
      for (Person* person : some) person->Give(*master_, "enable", isMore);
      return change(isMore ? "bulkEnable" : "bulkDisable", {});
    case Deed::ProlongSome:
      tell("{} get a month more", names);
      for (Person* person : some)
        if (const UnixMs end = valuesOf(*master_, emailHere(*person), "expiry_time").at(0))
          person->Give(*master_, "expiryTime", end < 0 ? end - Month : std::max<UnixMs>(end, now_) + Month);
      return change("bulkAdjust", {{"addDays", 30}, {"fromNow", true}});
    default:
      tell("{} get a byte more", names);
      for (Person* person : some)
        if (const std::int64_t quota = valuesOf(*master_, emailHere(*person), "total_gb").at(0))
          person->Give(*master_, "totalGB", quota + 1);
      return change("bulkAdjust", {{"addBytes", 1}});
  }
}

// Coming and going ------------------------------------------------------------------------------------------

void PeopleTest::add(const Step& step, const RunningPanel& panel) {
  const bool isThere = &panel == node_;
  std::set<std::size_t> on;
  json::array ids;
  for (std::size_t i = 0; i < places_.size(); ++i) {
    const bool isWanted = step.Where >> i & 1 && places_[i].Id && (places_[i].IsFar || !isThere);
    const std::int64_t id = !isWanted ? 0 : isThere ? idThere(places_[i]) : places_[i].Id;
    if (!id) continue;
    on.insert(i);
    ids.push_back(id);
  }
  if (on.empty() || named_ == 26) return;
  Person& person = people_.emplace_back(
      Person{.Name = static_cast<char>('a' + named_++), .Email = freeEmail(step), .On = on});
  person.Values = {{"enable", 1}};
  tell("{} is added as {} on {}{}", person.Name, person.Email, namesOf(on), isThere ? " at the node" : "");
  json::object client{{"email", person.Email}, {"enable", true}};
  if (person.IsRenewed = step.Where >> 4 & 1; person.IsRenewed) {
    client["reset"] = 30;
    client["expiryTime"] = person.Values["expiryTime"] = now_ + Month / 2;
    story_.back() += " for each month";
  }
  ask(panel, "/clients/add", {{"client", client}, {"inboundIds", ids}});
  noteKeys(person, panel, person.Email);
  inherit(person);
}

// Often one that somebody else has had. Names of clients who have left a panel aren't free at once for its
// operator. Only who is added here takes over the traffic that was kept for a name.
std::string PeopleTest::freeEmail(const Step& step) {
  std::vector<std::string> known = column(*master_, "SELECT email FROM clients");
  if (step.What == Deed::RenameThere || step.What == Deed::AddThere)
    std::ranges::copy(column(*node_, "SELECT email FROM clients"), std::back_inserter(known));
  if (step.What != Deed::Add)
    for (const auto& [email, name] : kept_) known.push_back(email);
  std::vector<std::string> former;
  for (const std::string& email : emails_)
    if (!std::ranges::count(known, email) && !std::ranges::count(people_, email, &Person::Email))
      former.push_back(email);
  if (!former.empty() && step.Where >> 8 & 1) return former[(step.Where >> 9) % former.size()];
  return emails_.emplace_back(fmt::format("email{}", emails_.size() + 1));
}

void PeopleTest::deleteKeepingTraffic(Person& person) {
  tell("{} is deleted, but his traffic is kept", person.Name);
  const std::string email = emailHere(person);
  loseUncharged(person);
  kept_[email] = person.Name;
  askAbout(person, *master_, "del/:email?keepTraffic=1");
  forget(person);
}

// The traffic that was kept for a name counts for the next one who gets it.
void PeopleTest::inherit(const Person& person) {
  const auto kept = kept_.find(person.Email);
  if (kept == kept_.end()) return;
  for (Use& use : uses_)
    if (use.Who == kept->second) use.Who = person.Name;
  kept_.erase(kept);
}

// The operator has the panel find whom to delete.
void PeopleTest::deleteFound(const Step& step) {
  const Place& place = places_[step.Where % places_.size()];
  if (step.What == Deed::DeleteAllOn && !place.Id) return;
  const auto [path, why] =
      step.What == Deed::DeleteUsedUp ? std::pair<std::string, const char*>("/clients/delDepleted", "used up")
      : step.What == Deed::DeleteUnattached
          ? std::pair<std::string, const char*>("/clients/delOrphans", "on no inbound")
          : std::pair(fmt::format("/inbounds/{}/delAllClients", place.Id), place.Tag.c_str());
  const auto isFound = [&](const Person& person) {
    if (!isKnown(person)) return false;
    if (step.What == Deed::DeleteUsedUp) return !person.IsRenewed && hasEnded(emailHere(person));
    return step.What == Deed::DeleteAllOn ? isOn(*master_, place, person) : person.On.empty();
  };
  std::string names;
  for (const Person& person : people_)
    if (isFound(person)) names += person.Name;
  if (names.empty()) return;
  tell("{} are deleted: all {}", names, why);
  ask(path);
  std::erase_if(people_, [&](const Person& person) { return names.contains(person.Name); });
}

// Who comes back to the node may still have other values there. If he has got another name since, it takes
// him for somebody else until it has told what he had used.
void PeopleTest::join(Person& person, std::size_t at) {
  if (places_[at].IsFar && !isFar(person)) {
    const std::string email = emailOn(*node_, person);
    if (!email.empty() && email != person.Email) loseUncharged(person);
    for (const auto& [key, value] : std::exchange(person.Unheard, {})) person.Doubt(key, value);
  }
  person.On.insert(at);
  person.IsOrphan = false;
}

void PeopleTest::attach(Person& person, std::size_t at) {
  if (!places_[at].Id || person.On.contains(at)) return;
  join(person, at);
  tell("{} joins {}", person.Name, places_[at].Tag);
  askAbout(person, *master_, ":email/attach", {{"inboundIds", {places_[at].Id}}});
}

void PeopleTest::detach(Person& person, std::size_t at) {
  if (!places_[at].Id || !isOn(*master_, places_[at], person)) return;
  tell("{} leaves {}", person.Name, places_[at].Tag);
  leave(person, at);
  askAbout(person, *master_, ":email/detach", {{"inboundIds", {places_[at].Id}}});
}

// Whoever has got new keys at the node, of which the master hasn't heard, can't prove there any more that he
// is the same once he has left it. So nobody knows whether anything counts that was decided there.
void PeopleTest::leave(Person& person, std::size_t place) {
  person.On.erase(place);
  const auto keyOn = [&](const RunningPanel& panel) {
    return column(panel, "SELECT uuid FROM clients WHERE email = '" + emailOn(panel, person) + "'");
  };
  const auto here = keyOn(*master_), there = keyOn(*node_);
  if (there.empty() || here == there) return;
  noteKeys(person, *master_, emailHere(person));
  loseUncharged(person);
  if (!isFar(person)) doubt(person);
}

// The master may never hear what was decided of him at the node, or not before he comes back.
void PeopleTest::doubt(Person& person) const {
  person.IsNameUnheard = emailHere(person) != person.Email;
  person.FirstKnownUses.clear();
  for (const auto& [key, name] : ValueColumns)
    for (const std::int64_t value : valuesOf(*master_, emailHere(person), name)) {
      if (value != person.Values[key]) person.Unheard[key] = person.Values[key];
      person.Doubt(key, value);
    }
}

void PeopleTest::attachThere(Person& person, std::size_t at) {
  const Place& place = places_[at];
  const std::int64_t id = place.Id && place.IsFar ? idThere(place) : 0;
  if (!id || isOn(*node_, place, person) || !isSeen(person) || !person.On.insert(at).second) return;
  tell("{} joins {} at the node", person.Name, place.Tag);
  askAbout(person, *node_, ":email/attach", {{"inboundIds", {id}}});
}

// What he uses there is none of the master's business, unless it leads him on another inbound of the node.
void PeopleTest::joinOwnThere(Person& person) {
  if (!own_.Id || !isSeen(person) || isOn(*node_, own_, person)) return;
  tell("{} joins {} at the node", person.Name, own_.Tag);
  askAbout(person, *node_, ":email/attach", {{"inboundIds", {own_.Id}}});
}

// The node's operator changes whom his node has, as soon as the panels are in step.
void PeopleTest::changeThere(Person& person, const Step& step) {
  if (isHeard()) synchronize();
  const std::string before = emailOn(*node_, person);
  if (!isHeard() || !isClean() || !isFar(person) || before != person.Email) return;
  if (step.What == Deed::DeleteThere) {
    if (person.On.contains(0)) return;
    tell("the node's operator deletes {}", person.Name);
    askAbout(person, *node_, "del/:email");
    left_.insert(person.Email);
    return forget(person);
  }
  person.Email = freeEmail(step);
  tell("the node's operator renames {} from {} to {}", person.Name, before, person.Email);
  update(person, *node_, {{"email", person.Email}});
}

// Both panels get a client of this name before they hear of each other.
void PeopleTest::addNamesakeThere(Person& person, const Place& place) {
  const std::string email = emailHere(person);
  const bool isFree = column(*node_, "SELECT email FROM clients WHERE email = '" + email + "'").empty();
  const std::int64_t id = place.Id && place.IsFar && isNodeOn_ ? idThere(place) : 0;
  if (!id || !isFree || !isFar(person) || !emailOn(*node_, person).empty()) return;
  tell("somebody is added as {} on {} at the node", email, place.Tag);
  ask(*node_, "/clients/add", {{"client", {{"email", email}, {"enable", true}}}, {"inboundIds", {id}}});
  noteKeys(person, *node_, email);
  person.HasNamesake = true;
  setLine(Wire::State::Sound);
  for (int i = 0; i < 4; ++i) synchronize();
}

// Names and keys --------------------------------------------------------------------------------------------

void PeopleTest::rename(Person& person, const Step& step) {
  for (Place& place : places_) {
    if (!place.Id) continue;
    place.Former = store::GetInbound(master().Storage.Database, place.Id).value();
    const std::int64_t id = place.IsFar ? idThere(place) : 0;
    if (id) place.FormerState = runtime::StateOf(store::GetInbound(node().Storage.Database, id).value());
  }
  const std::string before = emailHere(person);
  person.Email = freeEmail(step);
  tell("{} is renamed from {} to {}", person.Name, before, person.Email);
  update(person, *master_, {{"email", person.Email}});
}

void PeopleTest::swapNames(Person& one, Person& other) {
  if (&one == &other || other.HasNamesake || !isKnown(other) || emailHere(one) != one.Email ||
      emailHere(other) != other.Email)
    return;
  tell("{} and {} swap their names", one.Name, other.Name);
  const std::string first = one.Email, second = other.Email;
  const auto rename = [&](Person& person, const std::string& next) {
    person.Email = next;
    update(person, *master_, {{"email", next}});
  };
  rename(one, "between");
  rename(other, first);
  rename(one, second);
}

void PeopleTest::renewKeys(Person& person, const RunningPanel& panel) {
  const std::string email = emailOn(panel, person);
  tell("{} gets new keys{}", person.Name, &panel == master_ ? "" : " at the node");
  askAbout(person, panel, ":email/renewAccess");
  noteKeys(person, panel, email);
  if (&panel == node_ || isFar(person)) return;
  for (Use& use : uses_)  // the node can't prove any more that it was he
    if (use.Who == person.Name && use.Wanted == Charged::Once) use.Wanted = Charged::AtMostOnce;
}

void PeopleTest::noteKeys(Person& person, const RunningPanel& panel, const std::string& email) {
  for (const std::string& key : column(panel, "SELECT uuid FROM clients WHERE email = '" + email + "'")) {
    person.Keys.insert(key);
    person.LatestKeys.erase(nullptr);
    person.LatestKeys[&panel] = key;
  }
}

bool PeopleTest::isLatestKey(const Person& person, const std::string& key) {
  return std::ranges::any_of(person.LatestKeys, [&](const auto& latest) { return latest.second == key; });
}

// Terms -----------------------------------------------------------------------------------------------------

void PeopleTest::set(Person& person, const RunningPanel& panel, const char* key, std::int64_t value) {
  tell("{} of {} becomes {} {}", key, person.Name, value, &panel == master_ ? "here" : "at the node");
  person.Give(panel, key, value);
  const bool isFlag = std::string_view(key) == "enable";
  update(person, panel, {{key, isFlag ? json::value(value != 0) : json::value(value)}});
}

void PeopleTest::setThere(Person& person, const char* key, std::int64_t value) {
  if (isSeen(person)) set(person, *node_, key, value);
}

// A negative one is a period that begins with his first use. To give what the panel shows already is no
// decision.
void PeopleTest::setEnd(Person& person, const RunningPanel& panel, std::int64_t value) {
  if (person.IsRenewed || (&panel == node_ && !isSeen(person))) return;
  if (valuesOf(panel, emailOn(panel, person), "expiry_time") == std::vector{value}) return;
  set(person, panel, "expiryTime", value);
  person.FirstUse = 0;
  person.FirstKnownUses.clear();
}

void PeopleTest::update(const Person& person, const RunningPanel& panel, const json::object& changes) {
  edit(panel, pathAbout(person, panel, "get/:email"), pathAbout(person, panel, "update/:email"), changes);
}

void PeopleTest::askAbout(const Person& person, const RunningPanel& panel, const std::string& path,
                          const json::object& body) {
  ask(panel, pathAbout(person, panel, path), body);
}

// Like the pages, it also tells his id: he may get another email before the call arrives.
std::string PeopleTest::pathAbout(const Person& person, const RunningPanel& panel, std::string path) {
  const std::string email = emailOn(panel, person), mark = ":email";
  path.replace(path.find(mark), mark.size(), email);
  return fmt::format("/clients/{}{}id={}", path, path.contains('?') ? '&' : '?', idOn(panel, email));
}

// Uses ------------------------------------------------------------------------------------------------------

// What was charged for him before counts no more.
void PeopleTest::forgive(Person& person) {
  const ClientTraffic row = rowOf(emailHere(person));
  for (std::size_t i = 0; i < uses_.size(); ++i)
    if (uses_[i].Who == person.Name && uses_[i].Wanted != Charged::Never)
      uses_[i].Wanted = TimesCharged(row, i) ? Charged::Never : Charged::AtMostOnce;
  person.IsReset = true;
}

// He is let in wherever one of his keys is. Nobody pays for what he uses on a node that was deleted.
void PeopleTest::use(Person& person, const RunningPanel& panel, std::string_view where) {
  if (uses_.size() == mostUses) return;
  for (const auto& [email, key] : peopleOn(panel, "TRUE")) {
    if (!person.Keys.contains(key)) continue;
    ClientTraffic traffic = bytesOf(uses_.size());
    traffic.Email = email;
    const bool isProved = &panel == master_ || isFar(person) ||
                          (!isOn(panel, own_, person) &&
                           !column(*master_, "SELECT uuid FROM clients WHERE uuid = '" + key + "'").empty());
    const bool isLost = &panel == node_ && !nodeId_;
    // On a node that was added lately, clients pay only from its first report of them on.
    const bool isUnreported = &panel == node_ && now_ < freeUntil_ && !(isKnown(person) && isSeen(person));
    uses_.push_back({person.Name, isLost                                        ? Charged::Never
                                  : person.IsReset || !isProved || isUnreported ? Charged::AtMostOnce
                                                                                : Charged::Once});
    tell("{} makes use {} {} as {}", person.Name, uses_.size(), where, email);
    if (!isLost) noteBeginning(person, panel, email);
    EXPECT_TRUE(panel.Panel->Wings.Traffic.Charge.AddTraffic({}, {traffic}));
    return;
  }
}

// His period has begun at the latest with the first use on a panel that knows of it. Both may begin it before
// they hear of each other.
void PeopleTest::noteBeginning(Person& person, const RunningPanel& panel, const std::string& email) {
  const std::int64_t period = person.Values["expiryTime"];
  if (period >= 0) return;
  if (!person.FirstUse) person.FirstUse = now_;
  for (const std::int64_t known : valuesOf(panel, email, "expiry_time"))
    if (known == period) person.FirstKnownUses.emplace(&panel, now_);
}

}  // namespace test
