/*
 * Plays random sequences of deeds on two running panels, a master and its node, and gathers
 * complaints about what goes wrong. DrawLife makes the steps from a seed; complaintsAfter starts
 * fresh panels, takes the steps one by one, lets the panels come to rest, compares and cleans up.
 * Beside the panels, a model of people, places and decisions is kept. The master reaches the node
 * through a wire that can be cut, lose answers or hold calls. The queries at the end read the
 * panels' databases directly, to tell what each panel knows at the moment.
 */
#include "app/node_people.h"

#include <filesystem>
#include <random>

#include "base/text/text.h"
#include "model/inbounds/document.h"
#include "support/json.h"
#include "support/ports.h"

namespace test {
namespace {

// What undoes a deed if it is done to the same client or inbound.
constexpr std::pair<Deed, Deed> opposites[] = {
    {Deed::Detach, Deed::Attach},
    {Deed::DetachSome, Deed::AttachSome},
    {Deed::Delete, Deed::Add},
    {Deed::DeleteKeepingTraffic, Deed::Add},
    {Deed::SwitchInbound, Deed::SwitchInbound},
    {Deed::DeleteInbound, Deed::AddInbound},
    {Deed::DeleteInboundThere, Deed::AddInbound},
    {Deed::DeleteNode, Deed::AddNode},
    {Deed::SwitchNode, Deed::SwitchNode},
    {Deed::CutOff, Deed::Mend},
    {Deed::LoseAnswers, Deed::Mend},
    {Deed::DelayCalls, Deed::Mend},
    {Deed::KeepCopy, Deed::GoBack},
};

}  // namespace

// Each life has some deeds that are frequent in it, and lacks most others. So it also tries what takes
// several of a kind. Often, a deed is soon undone.
std::vector<Step> DrawLife(unsigned seed, std::size_t length) {
  // Three of the five weights are 0, so a deed is missing from about three lives in five;
  // otherwise it is put in once or four times.
  constexpr std::size_t weights[] = {0, 0, 0, 1, 4};
  // These ten entries are in the pool of each life, whatever the weights turn out to be.
  std::vector<Deed> deeds{Deed::Add, Deed::Add, Deed::Synchronize, Deed::Synchronize, Deed::Synchronize};
  deeds.insert(deeds.end(), 5, Deed::UseThere);
  // The standard fixes the sequence of mt19937 for a seed, so the same seed and length give the
  // same life again.
  std::mt19937 random(seed);
  // This relies on the order of the enum: a new deed must stand before PushLate to be put into the
  // pool here.
  for (int deed = 0; deed < static_cast<int>(Deed::PushLate); ++deed)
    deeds.insert(deeds.end(), weights[random() % std::size(weights)], static_cast<Deed>(deed));
  // The first step adds somebody, since many deeds do nothing while there are no people.
  std::vector<Step> steps{{Deed::Add, 0, static_cast<unsigned>(random())}};
  std::map<std::size_t, Step> undone;  // by their places
  while (steps.size() < length) {
    // The three numbers are drawn even if an undoing step then replaces them. Braces fix the order
    // of the draws.
    Step step{.What = deeds[random() % deeds.size()],
              .Whom = static_cast<unsigned>(random()),
              .Where = static_cast<unsigned>(random())};
    // A step that is due takes the place of the drawn one and plans no undoing of its own, so a
    // switch doesn't flip back and forth for ever. Otherwise, a deed with an opposite is undone
    // three times in four, one to four steps later: a Detach at place 7 gets its Attach at a place
    // from 8 to 11, for the same client and inbound. A later plan for the same place replaces the
    // earlier one, and a place beyond the length is not reached.
    if (const auto due = undone.find(steps.size()); due != undone.end()) step = due->second;
    else if (const auto pair = std::ranges::find(opposites, step.What, &std::pair<Deed, Deed>::first);
             pair != std::end(opposites) && random() % 4)
      undone[steps.size() + 1 + random() % 4] = {pair->second, step.Whom, step.Where};
    steps.push_back(step);
  }
  return steps;
}

// A life ----------------------------------------------------------------------------------------------------

std::vector<std::string> PeopleTest::complaintsAfter(const std::vector<Step>& steps) {
  // The complaints are moved out at the end, so the same object can live another life.
  begin();
  for (const Step& step : steps) take(step);
  rest();
  compare();
  end();
  return std::exchange(complaints_, {});
}

// The story is that of the latest life: it outlasts end, but the next begin clears it.
std::string PeopleTest::storyWith(const std::vector<std::string>& complaints) const {
  return fmt::format("\n  {}\n\n  {}", Join(story_, "\n  "), Join(complaints, "\n  "));
}

// Both panels read the one clock now_, so a step can move time on for both at once.
void PeopleTest::begin() {
  for (RunningPanel** panel : {&master_, &node_})
    *panel = &StartPanel(FreshVariables(), [this] { return now_.load(); });
  wire_ = std::make_unique<Wire>(node_->Port);
  wire_->HidesClock = true;
  // The master is given the wire's port instead of the node's own, so that its calls pass through
  // the wire.
  nodeId_ = connect(request(*node_, wire_->Port()));
  freeUntil_ = 0;
  isNodeOn_ = true;
  isPartlyLed_ = false;
  places_.clear();
  ports_.clear();
  own_ = {};
  own_.Tag = "own";
  for (const char* tag : {"here", "far", "farther"}) {
    Place& place = places_.emplace_back();
    place.Tag = tag;
    // The new place is already counted, so the size is 1 for "here", which stays on the master,
    // and more for the two on the node.
    place.IsFar = places_.size() > 1;
    const std::int64_t port = newPort();
    place.Id =
        NodePanelsTest::addInbound(*master_, tag, port, place.IsFar ? std::optional(nodeId_) : std::nullopt);
    place.Values = {{"enable", 1}, {"port", port}, {"protocol", 0}};
  }
  // The far inbounds are synchronized before the first step, so that their setting up is not part
  // of the life.
  for (int i = 0; i < 2; ++i) sync(nodeId_);
  people_.clear();
  uses_.clear();
  story_.clear();
  emails_.clear();
  kept_.clear();
  left_.clear();
  copies_.clear();
  named_ = 0;
}

// Each panel keeps some megabytes of the disk in reserve.
void PeopleTest::end() {
  // A panel is closed before its folder is removed, as it has its database open there. The wire
  // goes last, after both panels that talk through it.
  for (RunningPanel* panel : {master_, node_}) {
    panel->Panel.reset();
    std::filesystem::remove_all(panel->Environment.Get("TOLVI_DB_FOLDER"));
  }
  wire_.reset();
}

// A refusal becomes a complaint and the life goes on, so one life can show several.
void PeopleTest::ask(const RunningPanel& panel, const std::string& path, const json::object& body) {
  const json::object answer = panel.Post(path, body);
  if (answer.at("success") != true) complain("{} was refused: {}", path, CompactJson(answer));
}

// Sends the form that a page would send. If the record has changed since it was read, it is read again.
void PeopleTest::edit(const RunningPanel& panel, const std::string& record, const std::string& path,
                      const json::object& changes) {
  // The state read with the record goes back with the form. A fault with the rule "changed" leads
  // to another round with fresh values; any other refusal is a complaint. The path must already
  // have a query, because the state is appended with an ampersand.
  while (true) {
    const json::object shown = panel.Get(record);
    json::object form = shown.at("obj").as_object();
    if (json::value* client = form.if_contains("client")) form = json::object(client->as_object());
    for (const auto& change : changes) form[change.key()] = change.value();
    const json::object answer = panel.Post(path + fmt::format("&state={}", FindText(shown, "state")), form);
    if (answer.at("success") == true) return;
    const json::value* fault = answer.if_contains("fault");
    if (!fault || FindText(*fault, "rule") != "changed")
      return complain("{} was refused: {}", path, CompactJson(answer));
  }
}

void PeopleTest::take(const Step& step) {
  // Time moves on even if the step turns out to do nothing.
  now_ += 1000;
  Place& place = places_[step.Where % places_.size()];
  // These comparisons rely on the order of the enum: deeds from AddInbound up to DeleteNode
  // concern an inbound, and those from DeleteNode to AddOwnThere the node.
  if (step.What >= Deed::AddInbound && step.What <= Deed::AddOwnThere) {
    copies_.clear();  // it would take another model to tell which inbounds come back with them
    return step.What < Deed::DeleteNode ? change(place, step) : changeNode(step);
  }
  switch (step.What) {
    case Deed::Add: return add(step, *master_);
    case Deed::AddThere: return add(step, *node_);
    case Deed::DeleteUsedUp:
    case Deed::DeleteUnattached:
    case Deed::DeleteAllOn: return deleteFound(step);
    case Deed::CutOff: tell("the line is cut"); return setLine(Wire::State::CutOff);
    case Deed::LoseAnswers:
      tell("the line begins to lose answers");
      return setLine(Wire::State::LosesAnswers);
    case Deed::DelayCalls: tell("the line begins to hold calls"); return setLine(Wire::State::HoldsChanges);
    case Deed::FailSoon: return failSoon(step);
    case Deed::PushLate: return pushLate(place);
    case Deed::Mend: tell("the line is sound"); return setLine(Wire::State::Sound);
    case Deed::DeliverLate: return deliverLate();
    case Deed::Synchronize: return synchronize();
    case Deed::Restart:
      tell("the {} is restarted", step.Where % 2 ? "node" : "master");
      return restart(step.Where % 2 ? *node_ : *master_);
    case Deed::Wait: return wait();
    case Deed::WaitForLeavers: return waitForLeavers();
    case Deed::WaitForMonth: return waitForMonth();
    case Deed::KeepCopy: return keepCopies();
    case Deed::GoBack: return goBack(step.Where % 2 ? *node_ : *master_);
    default: break;
  }
  if (people_.empty()) return;
  if (step.What >= Deed::AttachSome && step.What <= Deed::ResetAll) return changeSome(step);
  // Any number picks somebody: with three people, 7 picks the second, as 7 % 3 is 1.
  Person& person = *std::next(people_.begin(), step.Whom % people_.size());
  // UseThere is the one deed here that may be done to a person who isn't known.
  if (person.HasNamesake || (step.What != Deed::UseThere && !isKnown(person))) return;
  change(person, step);
}

void PeopleTest::rest() {
  // The order matters: the line is mended and the node switched on before held calls are
  // delivered, and only then can rounds of synchronizing bring the panels together.
  now_ += 1000;
  setLine(Wire::State::Sound);
  // This deed is a toggle, so it must not be done to a node that is already on.
  if (nodeId_ && !isNodeOn_) changeNode({Deed::SwitchNode});
  deliverLate();
  wait();
  constexpr int most = 12;
  int calm = 0;
  // Two clean rounds in a row are needed. Clean, dirty, clean, clean counts 1, 0, 1, 2 and stops
  // after the fourth; after twelve rounds it gives up.
  for (int i = 0; i < most && calm < 2; ++i) {
    synchronize();
    calm = isClean() ? calm + 1 : 0;
  }
  if (calm < 2) complain("the panels don't come to rest");
  if (std::ranges::none_of(places_, [](const Place& place) { return place.IsFar && place.Id; }))
    loseUncharged();
}

// The model -------------------------------------------------------------------------------------------------

void PeopleTest::Decisions::Give(const RunningPanel& panel, const std::string& key, std::int64_t value) {
  // A reference, so that the assignment below is stored in the map. If the master gives 5 and then
  // the node gives 7, the value is 7 and its rival 5. If the node then gives 9, the rival stays 5,
  // because the last giver was the same panel.
  const RunningPanel*& last = GivenOn[key];
  if (last && last != &panel) Rivals[key] = Values[key];
  last = &panel;
  Values[key] = value;
}

// It may win.
void PeopleTest::Decisions::Doubt(const std::string& key, std::int64_t value) {
  // A value equal to the current one is no rival. A key without a value counts as 0.
  if (value != Values[key]) Rivals[key] = value;
}

// One of two rivals has won by now.
void PeopleTest::Decisions::Settle(const std::string& key, std::int64_t value) {
  // Only the rival's value is taken over. Any other leaves the model as it was, so a wrong result
  // isn't adopted.
  const auto rival = Rivals.find(key);
  if (rival != Rivals.end() && rival->second == value) Values[key] = value;
}

// What the panels know --------------------------------------------------------------------------------------

// Returns emails and keys.
std::map<std::string, std::string> PeopleTest::peopleOn(const RunningPanel& panel,
                                                        const std::string& inbounds) {
  // The condition may cover several inbounds; emplace keeps the first key found for an email.
  std::map<std::string, std::string> people;
  for (const std::string& text : column(panel, "SELECT settings FROM inbounds WHERE " + inbounds)) {
    const SettingsDocument settings = SettingsDocument::Parse(text).value();
    for (const json::value& entry : settings.Entries()) people.emplace(EmailOf(entry), FindText(entry, "id"));
  }
  return people;
}

bool PeopleTest::isOn(const RunningPanel& panel, const Place& place, const Person& person) {
  // He is found by his keys, since his email may differ between the panels.
  return std::ranges::any_of(peopleOn(panel, fmt::format("tag = '{}'", place.Tag)),
                             [&](const auto& entry) { return person.Keys.contains(entry.second); });
}

// What the panel calls him: it may have yet to hear of his new name. A node may also remember him as he was
// when he left it.
std::string PeopleTest::emailOn(const RunningPanel& panel, const Person& person) {
  // Clients attached to an inbound come first, then the highest id, so a leftover record is used
  // only if there is no attached one.
  const auto emails =
      column(panel, "SELECT email FROM clients WHERE uuid IN ('" +
                        Join({person.Keys.begin(), person.Keys.end()}, "','") +
                        "') ORDER BY id IN (SELECT client_id FROM client_inbounds) DESC, id DESC");
  return emails.empty() ? "" : emails.front();
}

std::int64_t PeopleTest::idOn(const RunningPanel& panel, const std::string& email) {
  // Throws if the panel has no client of that email.
  return valuesOf(panel, email, "id").at(0);
}

std::vector<std::int64_t> PeopleTest::valuesOf(const RunningPanel& panel, const std::string& email,
                                               const char* name) {
  // A column's name can't be bound as a parameter, so it is put into the text; the email is bound.
  return panel.Panel->Wings.Storage.Database
      .Query<std::int64_t>(fmt::format("SELECT {} FROM clients WHERE email = ?", name), email)
      .value();
}

std::vector<std::int64_t> PeopleTest::valuesOf(const RunningPanel& panel, const Place& place,
                                               const char* name) {
  // The tag is looked up because an inbound's id may differ between the panels.
  return panel.Panel->Wings.Storage.Database
      .Query<std::int64_t>(fmt::format("SELECT {} FROM inbounds WHERE tag = ?", name), place.Tag)
      .value();
}

ClientTraffic PeopleTest::rowOf(const std::string& email) const {
  const auto rows = master_->Panel->Wings.Storage.Database.Query<std::int64_t, std::int64_t>(
      "SELECT up, down FROM client_traffics WHERE email = ?", email);
  // No row counts as no traffic.
  return rows->empty() ? ClientTraffic()
                       : ClientTraffic{.Up = std::get<0>(rows->at(0)), .Down = std::get<1>(rows->at(0))};
}

// Returns 0 if the node hasn't got it yet.
std::int64_t PeopleTest::idThere(const Place& place) const {
  const auto ids = node_->Panel->Wings.Storage.Database.Query<std::int64_t>(
      "SELECT id FROM inbounds WHERE tag = ?", place.Tag);
  return ids->empty() ? 0 : ids->front();
}

bool PeopleTest::isFar(const Person& person) const {
  return std::ranges::any_of(person.On, [&](std::size_t i) { return places_[i].IsFar; });
}

// Until the master has seen an entry that it has pushed, only one form of it counts.
bool PeopleTest::isSeen(const Person& person) const {
  // The person must have a key: without one the pattern would match any settings.
  const auto seen = master_->Panel->Wings.Storage.Database
                        .Query<std::int64_t>(
                            "SELECT inbound_id FROM node_seen_inbounds WHERE settings LIKE '%" +
                            Join({person.Keys.begin(), person.Keys.end()}, "%' OR settings LIKE '%") + "%'")
                        .value();
  // A place doesn't hold him back if it is on the master itself, or if the master no longer has
  // him there.
  const auto isSeenOn = [&](std::size_t i) {
    return std::ranges::count(seen, places_[i].Id) || !places_[i].IsFar ||
           !isOn(*master_, places_[i], person);
  };
  // isFar is asked too, because all_of is true for somebody who is on no inbound.
  return !emailOn(*node_, person).empty() && isFar(person) && std::ranges::all_of(person.On, isSeenOn);
}

bool PeopleTest::isSeen(const Place& place) const {
  return place.Id && place.IsFar && idThere(place) &&
         !column(*master_,
                 fmt::format("SELECT tag_here FROM node_seen_inbounds WHERE inbound_id = {}", place.Id))
              .empty();
}

bool PeopleTest::isHeard() const { return nodeId_ && isNodeOn_ && wire_->Now == Wire::State::Sound; }

bool PeopleTest::isClean() const {
  return column(*master_, "SELECT name FROM nodes WHERE config_dirty").empty();
}

// This is more than a question: it delivers held calls and synchronizes three times. The line and
// the node are checked again afterwards, and no reset may still be pending for the node.
bool PeopleTest::isInStep() {
  if (!isHeard()) return false;
  wire_->DeliverHeld();
  for (int i = 0; i < 3; ++i) synchronize();
  return isHeard() && isClean() && column(*master_, "SELECT email FROM node_pending_resets").empty();
}

}  // namespace test
