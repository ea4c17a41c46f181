// What operators do to inbounds and the node, and what happens to the line, the clocks and the databases.
#include <filesystem>

#include "app/node_people.h"
#include "db/sqlite_files.h"
#include "runtime/node/inbound_form.h"
#include "store/clients/deletion.h"
#include "store/inbounds/rows.h"
#include "store/schema/init.h"
#include "support/ports.h"

namespace test {

// Inbounds --------------------------------------------------------------------------------------------------

void PeopleTest::change(Place& place, const Step& step) {
  // Whom picks the first or the second place after this one, wrapping at the end of places_: an
  // even Whom such as 4 gives the next one, an odd one such as 5 the one after that. Only
  // ReplaceInbound uses it.
  Place& next = places_[(indexOf(place) + 1 + step.Whom % 2) % places_.size()];
  switch (step.What) {
    case Deed::AddInbound: return addInbound(place, step);
    case Deed::AddInboundThere: return addInboundThere(place, step);
    case Deed::DeleteInbound: return deleteInbound(place);
    case Deed::DeleteInboundThere: return deleteInboundThere(place);
    case Deed::ReplaceInbound: return replaceInbound(place, next);
    case Deed::SwitchInbound: return setInbound(place, *master_, "enable", !place.Values["enable"]);
    case Deed::SwitchInboundThere: return setInbound(place, *node_, "enable", !place.Values["enable"]);
    case Deed::SetPort: return setInbound(place, *master_, "port", newPort());
    case Deed::SetPortThere: return setInbound(place, *node_, "port", newPort());
    // Deeds that aren't listed above end up here. An odd Whom asks for protocol 1 and an even one
    // for 0, which setInbound() turns into vmess and vless.
    default: return setInbound(place, *master_, "protocol", step.Whom % 2);
  }
}

// It may get the tag and the port of the one that was deleted, or others. Often, those who were on that come
// to this one.
void PeopleTest::addInbound(Place& place, const Step& step) {
  // A nonzero Id means that the place already has its inbound. A far one can't be added through
  // the master unless the node is registered.
  if (place.Id || (place.IsFar && !nodeId_)) return;
  prepare(place, step);
  place.Id = NodePanelsTest::addInbound(*master_, place.Tag, place.Values["port"],
                                        place.IsFar ? std::optional(nodeId_) : std::nullopt);
  tell("{} is added on port {}", place.Tag, place.Values["port"]);
  // With a Whom of 8 the inbound starts without the people of its predecessor, with 9 they are
  // asked back.
  if (step.Whom % 4 == 0) return;
  json::array emails;
  std::string names;
  for (Person& person : people_) {
    // Left holds the one-letter names that empty() noted when the former inbound was deleted, so
    // only those people are candidates.
    if (!place.Left.contains(person.Name) || person.HasNamesake || !isKnown(person)) continue;
    join(person, indexOf(place));
    emails.emplace_back(emailHere(person));
    names += person.Name;
  }
  if (names.empty()) return;
  tell("{} come to it", names);
  ask("/clients/bulkAttach", {{"emails", emails}, {"inboundIds", {place.Id}}});
}

// The inbound is made directly at the node, and the master only learns of it by synchronizing in
// adopt(). That needs a master that leads all inbounds, not just selected ones.
void PeopleTest::addInboundThere(Place& place, const Step& step) {
  if (place.Id || !place.IsFar || isPartlyLed_ || !isInStep()) return;
  prepare(place, step);
  tell("{} is added at the node on port {}", place.Tag, place.Values["port"]);
  NodePanelsTest::addInbound(*node_, place.Tag, place.Values["port"]);
  adopt(place);
}

void PeopleTest::prepare(Place& place, const Step& step) {
  // The port has to be read before the assignment below replaces Values, or the new inbound
  // couldn't get the old one's port.
  std::int64_t port = place.Values["port"];
  // Bits 8 and 9 of Where choose independently: 256 changes only the tag, 512 only the port, 768
  // both, and 0 repeats both. The tag grows with each change, from x to x2 to x22.
  if (step.Where >> 8 & 1) place.Tag += "2";
  if (step.Where >> 9 & 1) port = newPort();
  // Assigning through the base replaces just the Decisions part of the place. Its values start
  // anew and whatever else belongs to that part returns to its default, while the members that
  // Place itself adds keep their contents.
  static_cast<Decisions&>(place) = {.Values = {{"enable", 1}, {"port", port}, {"protocol", 0}}};
}

// Nobody listens there, so a free port may come twice.
std::int64_t PeopleTest::newPort() {
  std::int64_t port = FreePort();
  while (!ports_.insert(port).second) port = FreePort();
  return port;
}

// The master takes over what the node has there.
void PeopleTest::adopt(Place& place) {
  for (int i = 0; i < 2; ++i) synchronize();
  const auto ids =
      master().Storage.Database.Query<std::int64_t>("SELECT id FROM inbounds WHERE tag = ?", place.Tag);
  if (ids->empty()) return complain("{} isn't taken over from the node", place.Tag);
  place.Id = ids->front();
}

// Nobody can tell what becomes of whom the master doesn't know yet.
void PeopleTest::deleteInbound(Place& place) {
  const auto isNew = [&](const Person& person) {
    return person.On.contains(indexOf(place)) && !isOn(*master_, place, person);
  };
  if (!place.Id || std::ranges::any_of(people_, isNew)) return;
  tell("{} is deleted", place.Tag);
  empty(place);
  // The exchange frees the place for another inbound, while the request still names the old id.
  ask(fmt::format("/inbounds/del/{}", std::exchange(place.Id, 0)));
}

// Notes in Left who was on the place and takes them off it. It changes only what the test expects,
// so the callers send the request themselves.
void PeopleTest::empty(Place& place) {
  place.Left.clear();
  for (Person& person : people_) {
    if (!person.On.contains(indexOf(place))) continue;
    place.Left += person.Name;
    leave(person, indexOf(place));
    // This is asked after leave(), so the answer rests on the places that the person still has.
    if (!isFar(person)) doubt(person);
  }
}

// A node without any inbound has lost them, and gets them back. It needn't have one that is disabled.
void PeopleTest::deleteInboundThere(Place& place) {
  if (!place.Id || !place.IsFar || !isInStep() || !place.Values["enable"]) return;
  tell("{} is deleted at the node", place.Tag);
  ask(*node_, fmt::format("/inbounds/del/{}", idThere(place)));
  const auto isLeft = [&](const Place& other) { return &other != &place && other.IsFar && other.Id; };
  // If no other far place has an inbound, the expectations stay untouched, since the node gets
  // this one back.
  if (!std::ranges::any_of(places_, isLeft)) return;
  empty(place);
  place.Id = 0;
  // Needs empty() to have run, as that fills Left and shortens On. Somebody who is still on
  // another place isn't marked, and an earlier mark stays. forgetLeavers() later drops those who
  // are marked and still on no place.
  for (Person& person : people_) person.IsOrphan |= place.Left.contains(person.Name) && person.On.empty();
  for (int i = 0; i < 2; ++i) synchronize();
}

// People are attached to the next inbound before the old one goes, so that they are never without
// one in between. deleteInbound() may still decline if the master doesn't list somebody there yet,
// and then they stay on both.
void PeopleTest::replaceInbound(Place& place, Place& next) {
  if (!place.Id || !next.Id) return;
  for (Person& person : people_)
    if (person.On.contains(indexOf(place)) && isKnown(person) && !person.HasNamesake)
      attach(person, indexOf(next));
  deleteInbound(place);
}

// Serves both panels. The one that is passed decides which id is used, as the node numbers its
// inbounds itself, and a change at the node also needs the inbound to be seen there.
void PeopleTest::setInbound(Place& place, const RunningPanel& panel, const char* key, std::int64_t value) {
  const bool isThere = &panel == node_;
  if (!place.Id || (isThere && !isSeen(place))) return;
  tell("{} of {} becomes {}{}", key, place.Tag, value, isThere ? " at the node" : "");
  place.Give(panel, key, value);
  const std::int64_t id = isThere ? idThere(place) : place.Id;
  // The switch has a request of its own. Port and protocol are edited in what the panel returns
  // for the inbound: a port goes out as a number, a protocol of 1 as "vmess" and 0 as "vless".
  if (std::string_view(key) == "enable")
    return ask(panel, fmt::format("/inbounds/setEnable/{}", id), {{"enable", value != 0}});
  const bool isPort = std::string_view(key) == "port";
  edit(panel, fmt::format("/inbounds/get/{}?bare=1", id), fmt::format("/inbounds/update/{}?bare=1", id),
       {{key, isPort ? json::value(value) : json::value(value ? "vmess" : "vless")}});
}

// The set is sorted, so the tags come in the order of places_: indexes 0 and 2 with tags x and z
// give "x and z". An empty set gives an empty string.
std::string PeopleTest::namesOf(const std::set<std::size_t>& places) const {
  std::string names;
  for (const std::size_t i : places) names += (names.empty() ? "" : " and ") + places_[i].Tag;
  return names;
}

// A push that was on its way when somebody was renamed reaches the node after the new name.
void PeopleTest::pushLate(const Place& place) {
  tell("the node gets {} as it was before", place.Tag);
  const auto remote = master().Runtime.Router.RemoteFor(nodeId_).value();
  // The old contents go out together with the state they were based on, so the node can tell that
  // it has moved on since. Anything but a refusal with ChangedOnNode fails the test.
  const auto pushed = remote->Push({}, idThere(place), place.Former, place.Tag, place.FormerState);
  EXPECT_TRUE(!pushed && pushed.error().Is(runtime::ChangedOnNode));
}

// The node --------------------------------------------------------------------------------------------------

void PeopleTest::changeNode(const Step& step) {
  // Adding is the one deed that makes sense without a node, so it comes before the check of
  // nodeId_.
  if (step.What == Deed::AddNode) return addNode();
  if (!nodeId_) return;
  if (step.What == Deed::AddOwnThere) return addOwnThere();
  if (step.What == Deed::DeleteNode) return deleteNode();
  if (step.What == Deed::SwitchNode) {
    isNodeOn_ = !isNodeOn_;
    tell("the node is {}", isNodeOn_ ? "enabled" : "disabled");
    return ask(fmt::format("/nodes/setEnable/{}", nodeId_), {{"enable", isNodeOn_}});
  }
  isPartlyLed_ = step.Where % 2;
  // A master that leads all inbounds would take over the operator's own one as well. As own_.Id is
  // set, this call deletes it first.
  if (!isPartlyLed_ && own_.Id) addOwnThere();
  tell("{} of the node are led", isPartlyLed_ ? "selected inbounds" : "all inbounds");
  nodes::NodeMutationRequest wanted = request(*node_, wire_->Port());
  // Repeats the present switch, so that choosing what is led doesn't enable or disable the node as
  // well.
  wanted.Enable = isNodeOn_;
  wanted.InboundSyncMode = isPartlyLed_ ? "selected" : "all";
  // Far places are listed even while they have no inbound.
  if (isPartlyLed_)
    for (const Place& place : places_)
      if (place.IsFar) wanted.InboundTags.push_back(place.Tag);
  EXPECT_TRUE(master().Nodes.Registry.UpdateFromRequest(nodeId_, wanted));
}

// If there is one already, it is deleted.
void PeopleTest::addOwnThere() {
  // Adding needs a node that is led in part, but deleting is possible in either mode.
  if (!own_.Id && !isPartlyLed_) return;
  tell("the node's operator {} an inbound of his own", own_.Id ? "deletes" : "adds");
  if (own_.Id) return ask(*node_, fmt::format("/inbounds/del/{}", std::exchange(own_.Id, 0)));
  own_.Id = NodePanelsTest::addInbound(*node_, own_.Tag, newPort());
  ask(*node_, "/clients/add",
      {{"client", {{"email", fmt::format("stranger{}", own_.Id)}, {"enable", true}}},
       {"inboundIds", {own_.Id}}});
}

// It goes on with what it has been told by then, and nobody hears of it.
void PeopleTest::deleteNode() {
  for (Place& place : places_)
    if (place.IsFar) deleteInbound(place);
  // deleteInbound() declines while the master doesn't know somebody yet. The node then stays,
  // though other far inbounds may already be gone.
  if (std::ranges::any_of(places_, [](const Place& place) { return place.IsFar && place.Id; })) return;
  if (own_.Id) addOwnThere();
  tell("the node is deleted");
  for (Person& person : people_) {
    if (person.HasNamesake) continue;
    doubt(person);
    // addNode() and takeBack() recognize people by these keys later, so they must be noted while
    // the master still has them.
    noteKeys(person, *master_, emailHere(person));
  }
  loseUncharged();
  ask(fmt::format("/nodes/del/{}", std::exchange(nodeId_, 0)));
}

// Whoever has got another name or other keys here meanwhile would be taken for somebody else.
void PeopleTest::addNode() {
  // Checks one email and key that the node holds. If somebody here has had the key, the master
  // must list it under that same email: a key that the node has for x and the master for y rules
  // the node out. If nobody has, the email must be unused at the master.
  const auto isClear = [&](const auto& entry) {
    const auto& [email, key] = entry;
    const auto person =
        std::ranges::find_if(people_, [&](const Person& one) { return one.Keys.contains(key); });
    if (person != people_.end())
      return column(*master_, "SELECT email FROM clients WHERE uuid = '" + key + "'") == std::vector{email};
    return column(*master_, "SELECT email FROM clients WHERE email = '" + email + "'").empty();
  };
  if (nodeId_ || !std::ranges::all_of(peopleOn(*node_, "TRUE"), isClear)) return;
  // Calls that the line still holds are delivered before the node is connected, so none of them
  // can arrive in the midst of the new synchronization.
  setLine(Wire::State::Sound);
  wire_->DeliverHeld();
  tell("the node is added again");
  nodeId_ = connect(request(*node_, wire_->Port()));
  freeUntil_ = now_ + 20 * 60'000;
  isNodeOn_ = true;
  isPartlyLed_ = false;
  for (Place& place : places_)
    if (place.IsFar && idThere(place)) takeBack(place);
}

// The inbound and its clients come back with the node, as their deletion hadn't reached it. Whoever was
// deleted here since is somebody new.
void PeopleTest::takeBack(Place& place) {
  tell("it still has {}", place.Tag);
  adopt(place);
  // The node's values replace the expected ones, since it went on with what it had when it was
  // deleted.
  for (const auto& [name, column] : PlaceColumns)
    for (const std::int64_t value : valuesOf(*node_, place, column)) place.Values[name] = value;
  for (const auto& [email, key] : peopleOn(*node_, fmt::format("tag = '{}'", place.Tag))) {
    // The key decides who it is, as the email of somebody deleted here may have been given to
    // another since.
    auto person = std::ranges::find_if(people_, [&](const Person& one) { return one.Keys.contains(key); });
    if (person == people_.end()) {
      // Names are single letters counted by named_: a count of 3 gives d.
      person =
          people_.insert(people_.end(), Person{.Name = static_cast<char>('a' + named_++), .Email = email});
      for (const auto& [name, column] : ValueColumns)
        for (const std::int64_t value : valuesOf(*node_, email, column)) person->Values[name] = value;
      noteKeys(*person, *node_, email);
      tell("{} comes back with it as {}", email, person->Name);
    }
    join(*person, indexOf(place));
  }
}

// The line --------------------------------------------------------------------------------------------------

void PeopleTest::failSoon(const Step& step) {
  // Where picks the failure and Whom the delay of 0 to 7 requests: a Where of 5 and a Whom of 10
  // make the line hold calls after 2 requests.
  constexpr std::pair<Wire::State, const char*> ways[] = {{Wire::State::LosesAnswers, "lose answers"},
                                                          {Wire::State::CutOff, "be cut"},
                                                          {Wire::State::HoldsChanges, "hold calls"}};
  const auto& [next, what] = ways[step.Where % std::size(ways)];
  const int requests = static_cast<int>(step.Whom % 8);
  tell("the line is going to {} after {} requests", what, requests);
  wire_->FailAfter(requests, next);
}

// The callers have given up long ago, and others have called since.
void PeopleTest::deliverLate() {
  if (!wire_->HoldsAny()) return;
  setLine(Wire::State::Sound);
  // This must happen while the old calls are still held, or they wouldn't arrive behind newer
  // ones.
  synchronize();
  for (const std::string& call : wire_->DeliverHeld()) tell("the node gets the late call {}", call);
}

// Does one round at once: the node is probed and synchronized, both panels enforce their limits,
// and then the expectations settle on what the master has.
void PeopleTest::synchronize() {
  if (nodeId_ && isNodeOn_) {
    tell("the node is synchronized");
    probe(nodeId_);
    sync(nodeId_);
  }
  enforceLimits();
  // As long as a registered node hasn't been heard, competing values remain possible, so nothing
  // is settled. Without a node there is nobody to wait for.
  if (nodeId_ && !isHeard()) return;
  for (Place& place : places_) settle(place);
  for (Person& person : people_) {
    settle(person);
    // Runs after settle(), which may correct the Email used here. The mark lasts only while the
    // master has a pending reset for that email, and it is never set here.
    person.IsReset &=
        !column(*master_, "SELECT email FROM node_pending_resets WHERE email = '" + person.Email + "'")
             .empty();
  }
}

// Once the panels agree, the master's value decides between those that were given on different
// panels, and the rivals are dropped. Without a row there is no value to settle.
void PeopleTest::settle(Place& place) const {
  if (!place.Id || !isClean()) return;
  for (const auto& [key, name] : PlaceColumns)
    for (const std::int64_t value : valuesOf(*master_, place, name)) place.Settle(key, value);
  place.Rivals.clear();
  place.GivenOn.clear();
}

void PeopleTest::settle(Person& person) const {
  if (!isClean()) return;
  // The name comes first, because the queries below look for the person by Email.
  if (std::exchange(person.IsNameUnheard, false)) person.Email = emailHere(person);
  for (const auto& [key, name] : ValueColumns)
    for (const std::int64_t value : valuesOf(*master_, person.Email, name)) person.Settle(key, value);
  person.Rivals.clear();
  person.GivenOn.clear();
  const auto key = column(*master_, "SELECT uuid FROM clients WHERE email = '" + person.Email + "'");
  // Only a key that counts as one of the latest is accepted. From then on it is the only one.
  if (!key.empty() && isLatestKey(person, key.front())) person.LatestKeys = {{nullptr, key.front()}};
}

// Time ------------------------------------------------------------------------------------------------------

// Long enough that what is remembered for a while is forgotten.
void PeopleTest::wait() {
  tell("time passes");
  // The clock stays where it is. Each panel has its own tombstones, so both are cleared.
  for (const RunningPanel* panel : {master_, node_}) panel->Panel->Wings.Changes.Tombstones.Clear();
}

// Long enough that a panel forgets those who have left it.
void PeopleTest::waitForLeavers() {
  tell("a quarter of an hour passes");
  // In milliseconds, and a minute more than the quarter of an hour.
  now_ += 16 * 60'000;
  forgetLeavers();
}

void PeopleTest::forgetLeavers() {
  // Has to come before the rows are reaped, since it reads from them what has been charged.
  loseUncharged();
  for (const RunningPanel* panel : {master_, node_}) {
    wiring::Storage& storage = panel->Panel->Wings.Storage;
    EXPECT_TRUE(store::ReapSyncOrphans(storage.Database, storage.Writer, storage.GetPresent().Earliest));
  }
  // Orphans who have joined another inbound meanwhile are kept.
  std::erase_if(people_, [&](const Person& person) { return person.IsOrphan && person.On.empty(); });
}

// Nobody will hear of it any more what those have used who have left the node.
void PeopleTest::loseUncharged() {
  for (const Person& person : people_)
    if (!isFar(person)) loseUncharged(person);
}

void PeopleTest::loseUncharged(const Person& person) {
  const ClientTraffic row = rowOf(emailHere(person));
  // The index in uses_ identifies a use in the traffic row. One that should be charged once but
  // isn't yet may now be missing, though it still mustn't count twice. Those already charged keep
  // the strict expectation.
  for (std::size_t i = 0; i < uses_.size(); ++i)
    if (uses_[i].Who == person.Name && uses_[i].Wanted == Charged::Once && !TimesCharged(row, i))
      uses_[i].Wanted = Charged::AtMostOnce;
}

// Each panel renews whom it has, also while they don't hear of each other. Who is on no inbound then would
// end.
void PeopleTest::waitForMonth() {
  const auto isNowhere = [](const Person& person) { return person.IsRenewed && person.On.empty(); };
  if (std::ranges::any_of(people_, isNowhere)) return;
  tell("a month passes");
  now_ += Month;
  forgetLeavers();
  for (Person& person : people_) {
    // A reference, so the loop below moves the expected end itself. With months of 30 days, an end
    // on day 35 becomes 65, 95 and then 125 if it is day 100. An end that is exactly now moves on
    // too.
    UnixMs& end = person.Values["expiryTime"];
    if (!person.IsRenewed || end > now_) continue;
    while (end <= now_) end += Month;
    // Renewal also enables whoever was disabled, so a rival value from before it no longer counts.
    person.Values["enable"] = 1;
    person.Rivals.erase("enable");
    forgive(person);
    person.IsReset = false;
  }
  enforceLimits();
}

// Each panel judges by its own database and the shared clock, so this follows whenever the clock
// or the usage may have changed the outcome.
void PeopleTest::enforceLimits() {
  for (const RunningPanel* panel : {master_, node_}) panel->Panel->Wings.Traffic.Charge.EnforceLimits();
}

// Machines --------------------------------------------------------------------------------------------------

void PeopleTest::restart(RunningPanel& panel) {
  // The old panel has to be gone before the new one opens the same database. A plain assignment
  // would have both alive for a while.
  panel.Panel.reset();
  panel.Panel = openPanel(panel);
}

// The database is found through the panel's environment, so a reopened panel continues with the
// same data. Its clock reads now_ at each call, which lets the test move time for running panels,
// and the test object must outlive them.
std::unique_ptr<app::Panel> PeopleTest::openPanel(const RunningPanel& panel) {
  auto storage = std::make_unique<wiring::Storage>(
      panel.Environment, Codec::FromEnvironment(panel.Environment).value(),
      store::FindDatabase(panel.Environment).value(), [this] { return now_.load(); });
  auto opened = app::Panel::Open(std::move(storage), {}).value();
  EXPECT_TRUE(opened->Start());
  return opened;
}

void PeopleTest::keepCopies() {
  if (master().Storage.Database.IsPostgres() || !isInStep()) return;
  // Every half a minute, the node is told what its clients have used. Resets of which it has yet to hear
  // that would pass for ones that the copy lacks.
  master().Nodes.Sync.Run(Context(), nodeId_, {.GlobalTraffic = true});
  tell("somebody copies both databases");
  for (const RunningPanel* panel : {master_, node_}) {
    db::Database& database = panel->Panel->Wings.Storage.Database;
    // Uses marks how many entries uses_ has now, so whatever is appended later is known to be
    // missing from the copy.
    Copy copy{.File = database.Path() + ".kept", .Uses = uses_.size()};
    for (const Person& person : people_) copy.On[person.Name] = person.On;
    ASSERT_TRUE(db::RemoveSQLite(copy.File));
    ASSERT_TRUE(db::BackupSQLite(database, copy.File));
    // Stored last, as a failed assertion above leaves the function and mustn't register an
    // incomplete copy.
    copies_[panel] = std::move(copy);
  }
}

void PeopleTest::goBack(RunningPanel& panel) {
  const auto copy = copies_.find(&panel);
  if (copy == copies_.end() || !isInStep()) return;
  // These names bind by position and so depend on the order in which Copy declares its members.
  const auto& [file, on, uses] = copy->second;
  // The master only goes back if everybody whom the copy has on place 0 still exists, and if
  // everybody now is on the node and on place 0 exactly when they were then. Otherwise the step
  // does nothing.
  if (&panel == master_) {
    for (const auto& [name, places] : on)
      if (places.contains(0) && std::ranges::find(people_, name, &Person::Name) == people_.end()) return;
    for (const Person& person : people_) {
      const auto before = on.find(person.Name);
      const bool wasHere = before != on.end() && before->second.contains(0);
      if (!isFar(person) || person.On.contains(0) != wasHere) return;
    }
  }
  tell("the {} goes on with the copy", &panel == master_ ? "master" : "node");
  // With 5 uses at the time of the copy and 8 now, those at 5, 6 and 7 may be lost with the newer
  // database.
  for (std::size_t i = uses; i < uses_.size(); ++i)
    if (uses_[i].Wanted == Charged::Once) uses_[i].Wanted = Charged::AtMostOnce;
  // The path comes from the running panel, so it is read before that closes. The file is then
  // removed, because copy_file() fails if its target exists. The kept copy remains for another
  // return.
  const std::string path = panel.Panel->Wings.Storage.Database.Path();
  panel.Panel.reset();
  ASSERT_TRUE(db::RemoveSQLite(path));
  std::filesystem::copy_file(file, path);
  panel.Panel = openPanel(panel);
  // Clients in the master's database who match nobody in people_ are noted as having left.
  for (std::string& email : column(*master_, "SELECT email FROM clients"))
    if (std::ranges::find(people_, email, &Person::Email) == people_.end()) left_.insert(std::move(email));
  for (int i = 0; i < 4; ++i) synchronize();
}

}  // namespace test
