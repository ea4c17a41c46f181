// Whatever happens to people while the line to their node fails at any moment, they are the same on both
// panels in the end, and each pays for exactly what he has used.
#include <filesystem>
#include <random>

#include "app/nodes_fixture.h"
#include "base/text/text.h"
#include "db/sqlite_files.h"
#include "model/inbounds/document.h"
#include "runtime/node/inbound_form.h"
#include "store/inbounds/rows.h"
#include "store/schema/init.h"
#include "support/json.h"
#include "support/ports.h"

namespace {

using test::RunningPanel;
using test::Wire;

// Uses ------------------------------------------------------------------------------------------------------

// The bytes of each use are a power of 4 of its own, up or down. So a client's counters tell which uses were
// charged to him, and how often.
constexpr std::size_t usesInCounter = 30;
constexpr std::size_t mostUses = 2 * usesInCounter;

ClientTraffic bytesOf(std::size_t use) {
  const std::int64_t bytes = std::int64_t(1) << (2 * (use % usesInCounter));
  return use < usesInCounter ? ClientTraffic{.Up = bytes} : ClientTraffic{.Down = bytes};
}

int timesCharged(const ClientTraffic& row, std::size_t use) {
  return static_cast<int>((use < usesInCounter ? row.Up : row.Down) >> (2 * (use % usesInCounter))) & 3;
}

constexpr UnixMs month = 30 * 86'400'000LL;

enum class Charged {
  Once,
  AtMostOnce,  // nobody can tell whether it was before a reset
  Never,
};

struct Use {
  char Who = 0;
  Charged Wanted = Charged::Once;
};

// What is drawn ---------------------------------------------------------------------------------------------

enum class Deed {
  Add,
  Rename,
  SwapNames,
  NewKeys,
  SetLimit,
  SetQuota,
  Attach,
  Detach,
  Delete,
  Reset,
  AttachSome,
  DetachSome,
  DeleteSome,
  ResetSome,
  SwitchSome,
  EnlargeSome,
  UseHere,
  UseThere,
  AddThere,
  RenameThere,
  SetLimitThere,
  DeleteThere,
  ProlongThere,
  SetTelegramThere,
  SetQuotaThere,
  SwitchThere,
  AttachThere,
  NewKeysThere,
  CutOff,
  LoseAnswers,
  FailSoon,
  PushLate,
  Mend,
  Synchronize,
  Restart,
  Wait,
  WaitForMonth,
  AddNamesakeThere,
  KeepCopy,
  GoBack,
};

// It is carried out as far as the state of the panels allows it, so any part of a sequence is one, too.
struct Step {
  Deed What = Deed::Wait;
  unsigned Whom = 0;
  unsigned Where = 0;
};

std::vector<Step> draw(unsigned seed, std::size_t length) {
  constexpr Deed deeds[] = {
      Deed::Add,           Deed::Add,
      Deed::Add,           Deed::Rename,
      Deed::Rename,        Deed::NewKeys,
      Deed::NewKeys,       Deed::Attach,
      Deed::Attach,        Deed::Detach,
      Deed::Detach,        Deed::Delete,
      Deed::Delete,        Deed::Reset,
      Deed::UseHere,       Deed::UseThere,
      Deed::UseThere,      Deed::UseThere,
      Deed::UseThere,      Deed::CutOff,
      Deed::CutOff,        Deed::FailSoon,
      Deed::LoseAnswers,   Deed::Mend,
      Deed::Synchronize,   Deed::Synchronize,
      Deed::FailSoon,      Deed::Wait,
      Deed::SwapNames,     Deed::SetLimit,
      Deed::SetLimit,      Deed::RenameThere,
      Deed::SetLimitThere, Deed::DeleteThere,
      Deed::Restart,       Deed::SetQuota,
      Deed::SetQuota,      Deed::ProlongThere,
      Deed::ProlongThere,  Deed::SetTelegramThere,
      Deed::AttachSome,    Deed::DetachSome,
      Deed::DeleteSome,    Deed::ResetSome,
      Deed::SwitchSome,    Deed::SwitchSome,
      Deed::EnlargeSome,   Deed::AddThere,
      Deed::WaitForMonth,  Deed::WaitForMonth,
      Deed::SetLimitThere, Deed::SetQuotaThere,
      Deed::SwitchThere,   Deed::AttachThere,
      Deed::AttachThere,   Deed::NewKeysThere,
      Deed::KeepCopy,      Deed::KeepCopy,
      Deed::GoBack,        Deed::GoBack,
      Deed::GoBack,        Deed::AddNamesakeThere,
  };
  std::mt19937 random(seed);
  std::vector<Step> steps(length);
  for (Step& step : steps)
    step = {.What = deeds[random() % std::size(deeds)],
            .Whom = static_cast<unsigned>(random()),
            .Where = static_cast<unsigned>(random())};
  return steps;
}

// The panels ------------------------------------------------------------------------------------------------

// Values of a client by their keys in forms, and how to read them from the directory.
constexpr std::pair<const char*, const char*> valueColumns[] = {
    {"limitIp", "limit_ip"},
    {"totalGB", "total_gb"},
    {"expiryTime", "expiry_time"},
    {"tgId", "tg_id"},
    {"enable", "CASE WHEN enable THEN 1 ELSE 0 END"}};

struct Person {
  char Name = 0;  // only for this test
  std::string Email;
  std::set<std::string> Keys;  // all that he has had
  std::map<const RunningPanel*, std::string> LatestKeys;  // since the panels were in step
  std::map<std::string, std::int64_t> Values;  // by key
  std::map<std::string, std::int64_t> Rivals;  // given on the other panel meanwhile; either may win
  std::map<std::string, const RunningPanel*> GivenOn;  // since the panels were in step; by key
  std::set<std::size_t> On;  // the inbounds by their places in `inbounds_`
  bool IsReset = false;  // and the node may not have heard of it
  bool IsRenewed = false;  // after each month
  bool HasNamesake = false;  // somebody else got his name on the node at the same time; nobody knows who wins
};

// To try many seeds, or some of them:
//   NODE_PEOPLE_SEEDS=300 build/debug/app_tests --gtest_filter='*PaysForWhatHeUses*'
//   NODE_PEOPLE_SEEDS=17-19 ...
// With NODE_PEOPLE_QUICK=1 it doesn't look for the shortest way to a fault.
class NodePeopleTest : public test::NodePanelsTest {
 protected:
  void SetUp() override { PanelTest::SetUp(); }

  struct Place {
    std::string Tag;
    std::int64_t Id = 0;
    bool IsFar = false;
    std::int64_t IdThere = 0;
    Inbound Former;  // as it was before somebody was renamed
    std::string FormerState;  // see runtime::StateOf; at the node
  };

  // Returns what is wrong in the end.
  std::vector<std::string> complaintsAfter(const std::vector<Step>& steps) {
    begin();
    for (const Step& step : steps) take(step);
    rest();
    compare();
    end();
    return std::exchange(complaints_, {});
  }

  // Leaves out what doesn't matter for the complaints, as long as there is time.
  std::vector<Step> shorten(std::vector<Step> steps, std::chrono::steady_clock::time_point until) {
    for (std::size_t part = steps.size() / 2; part > 0; part /= 2)
      for (std::size_t from = 0; from < steps.size();) {
        if (std::chrono::steady_clock::now() > until) return steps;
        std::vector<Step> rest = steps;
        const auto begin = rest.begin() + static_cast<std::ptrdiff_t>(from);
        rest.erase(begin, begin + static_cast<std::ptrdiff_t>(std::min(part, steps.size() - from)));
        if (complaintsAfter(rest).empty()) from += part;
        else steps = std::move(rest);
      }
    return steps;
  }

  // Returns what has happened in the latest sequence, with what is wrong after it.
  std::string storyWith(const std::vector<std::string>& complaints) const {
    return fmt::format("\n  {}\n\n  {}", Join(story_, "\n  "), Join(complaints, "\n  "));
  }

 private:
  void begin() {
    for (RunningPanel** panel : {&master_, &node_})
      *panel = &StartPanel(FreshVariables(), [this] { return now_.load(); });
    wire_ = std::make_unique<Wire>(node_->Port);
    wire_->HidesClock = true;
    nodeId_ = connect(request(*node_, wire_->Port()));
    places_ = {{"here", addInbound(*master_, "here", test::FreePort())},
               {"far", addInbound(*master_, "far", test::FreePort(), nodeId_), true},
               {"farther", addInbound(*master_, "farther", test::FreePort(), nodeId_), true}};
    for (int i = 0; i < 2; ++i) sync(nodeId_);
    for (Place& place : places_)
      if (place.IsFar)
        place.IdThere =
            node()
                .Storage.Database.Query<std::int64_t>("SELECT id FROM inbounds WHERE tag = ?", place.Tag)
                ->at(0);
    people_.clear();
    uses_.clear();
    story_.clear();
    emails_.clear();
    left_.clear();
    copies_.clear();
    named_ = 0;
  }

  void end() {
    master_->Panel.reset();
    node_->Panel.reset();
    wire_.reset();
  }

  template <class... Args>
  void tell(fmt::format_string<Args...> format, Args&&... args) {
    story_.push_back(fmt::format(format, std::forward<Args>(args)...));
    logger::Info("{}", story_.back());
  }
  template <class... Args>
  void complain(fmt::format_string<Args...> format, Args&&... args) {
    complaints_.push_back(fmt::format(format, std::forward<Args>(args)...));
  }

  void ask(const std::string& path, const json::object& body = {}) { ask(*master_, path, body); }
  void ask(const RunningPanel& panel, const std::string& path, const json::object& body = {}) {
    const json::object answer = panel.Post(path, body);
    if (answer.at("success") != true) complain("{} was refused: {}", path, CompactJson(answer));
  }

  // What happens ------------------------------------------------------------------------------------------

  void take(const Step& step) {
    now_ += 1000;
    const Place& place = places_[step.Where % places_.size()];
    switch (step.What) {
      case Deed::Add: return add(step, *master_);
      case Deed::AddThere: return add(step, *node_);
      case Deed::CutOff: tell("the line is cut"); return setLine(Wire::State::CutOff);
      case Deed::LoseAnswers:
        tell("the line begins to lose answers");
        return setLine(Wire::State::LosesAnswers);
      case Deed::FailSoon:
        tell("the line is going to {} after {} requests", step.Where % 2 ? "be cut" : "lose answers",
             step.Whom % 8);
        return wire_->FailAfter(static_cast<int>(step.Whom % 8),
                                step.Where % 2 ? Wire::State::CutOff : Wire::State::LosesAnswers);
      case Deed::PushLate: return pushLate(place);
      case Deed::Mend: tell("the line is sound"); return setLine(Wire::State::Sound);
      case Deed::Synchronize: return synchronize();
      case Deed::Restart:
        tell("the {} is restarted", step.Where % 2 ? "node" : "master");
        return restart(step.Where % 2 ? *node_ : *master_);
      case Deed::Wait: return wait();
      case Deed::WaitForMonth: return waitForMonth();
      case Deed::KeepCopy: return keepCopies();
      case Deed::GoBack: return goBack(step.Where % 2 ? *node_ : *master_);
      default: break;
    }
    if (people_.empty()) return;
    if (step.What >= Deed::AttachSome && step.What <= Deed::EnlargeSome) return changeSome(step);
    Person& person = *std::next(people_.begin(), step.Whom % people_.size());
    if (person.HasNamesake) return;
    if (step.What != Deed::UseThere && !isKnown(person)) return;
    switch (step.What) {
      case Deed::Rename: return rename(person, step);
      case Deed::SwapNames: return swapNames(person, people_[step.Where % people_.size()]);
      case Deed::NewKeys: return renewKeys(person, *master_);
      case Deed::SetLimit: return set(person, *master_, "limitIp", 1 + step.Where % 3);
      case Deed::SetQuota: return set(person, *master_, "totalGB", quotaOf(step));
      case Deed::Attach:
        if (!person.On.insert(step.Where % places_.size()).second) return;
        tell("{} joins {}", person.Name, place.Tag);
        return ask(fmt::format("/clients/{}/attach", emailHere(person)), {{"inboundIds", {place.Id}}});
      case Deed::Detach:
        if (!isOn(*master_, place, person)) return;
        tell("{} leaves {}", person.Name, place.Tag);
        leave(person, step.Where % places_.size());
        return ask(fmt::format("/clients/{}/detach", emailHere(person)), {{"inboundIds", {place.Id}}});
      case Deed::Delete:
        tell("{} is deleted", person.Name);
        ask("/clients/del/" + emailHere(person));
        return forget(person);
      case Deed::Reset:
        tell("the traffic of {} is reset", person.Name);
        forgive(person);
        return ask("/clients/resetTraffic/" + emailHere(person));
      case Deed::RenameThere:
      case Deed::DeleteThere: return changeThere(person, step);
      case Deed::ProlongThere: return setThere(person, "expiryTime", 4'000'000'000'000 + step.Where % 3);
      case Deed::SetTelegramThere: return setThere(person, "tgId", 1 + step.Where % 3);
      case Deed::SetLimitThere: return setThere(person, "limitIp", 4 + step.Where % 3);
      case Deed::SetQuotaThere: return setThere(person, "totalGB", quotaOf(step) + 8);
      case Deed::SwitchThere: return setThere(person, "enable", step.Where % 2);
      case Deed::AttachThere: return attachThere(person, step.Where % places_.size());
      case Deed::AddNamesakeThere: return addNamesakeThere(person, place);
      case Deed::NewKeysThere:
        if (isSeen(person)) renewKeys(person, *node_);
        return;
      case Deed::UseHere: return use(person, *master_, "here");
      default: return use(person, *node_, "at the node");
    }
  }

  // The operator marks some in the list, and changes them together.
  void changeSome(const Step& step) {
    std::vector<Person*> some;
    json::array emails;
    std::string names;
    for (std::size_t i = 0; i < people_.size(); ++i) {
      if (!(step.Whom >> i % 8 & 1) || !isKnown(people_[i]) || people_[i].HasNamesake) continue;
      some.push_back(&people_[i]);
      emails.emplace_back(emailHere(people_[i]));
      names += people_[i].Name;
    }
    if (some.empty()) return;
    const std::size_t at = step.Where % places_.size();
    const Place& place = places_[at];
    const bool isMore = step.Where % 2;
    const auto change = [&](const char* path, json::object form) {
      form["emails"] = emails;
      ask(std::string("/clients/") + path, form);
    };
    switch (step.What) {
      case Deed::AttachSome:
        tell("{} join {}", names, place.Tag);
        for (Person* person : some) person->On.insert(at);
        return change("bulkAttach", {{"inboundIds", {place.Id}}});
      case Deed::DetachSome:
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
      case Deed::SwitchSome:
        tell("{} are switched {}", names, isMore ? "on" : "off");
        for (Person* person : some) give(*person, *master_, "enable", isMore);
        return change(isMore ? "bulkEnable" : "bulkDisable", {});
      default:
        tell("{} get a byte more", names);
        for (Person* person : some)
          if (const std::string quota = quotaHere(*person); quota != "0")
            give(*person, *master_, "totalGB", std::stoll(quota) + 1);
        return change("bulkAdjust", {{"addBytes", 1}});
    }
  }

  void restart(RunningPanel& panel) {
    panel.Panel.reset();
    panel.Panel = openPanel(panel);
  }

  std::unique_ptr<app::Panel> openPanel(const RunningPanel& panel) {
    auto storage = std::make_unique<wiring::Storage>(
        panel.Environment, Codec::FromEnvironment(panel.Environment).value(),
        store::FindDatabase(panel.Environment).value(), [this] { return now_.load(); });
    auto opened = app::Panel::Open(std::move(storage), {}).value();
    EXPECT_TRUE(opened->Start());
    return opened;
  }

  // What an older copy of the master lacks, it can only learn from the node. So it needn't have known
  // anything of this server's own inbounds.
  struct Copy {
    std::string File;
    std::map<char, std::set<std::size_t>> On;
    std::size_t Uses = 0;
  };

  bool isInStep() {
    if (wire_->Now != Wire::State::Sound) return false;
    for (int i = 0; i < 3; ++i) synchronize();
    return wire_->Now == Wire::State::Sound &&
           column(*master_, "SELECT name FROM nodes WHERE config_dirty").empty() &&
           column(*master_, "SELECT email FROM node_pending_resets").empty();
  }

  void keepCopies() {
    if (master().Storage.Database.IsPostgres() || !isInStep()) return;
    // Every half a minute, the node is told what its clients have used. Resets of which it has yet to hear
    // that would pass for ones that the copy lacks.
    master().Nodes.Sync.Run(Context(), nodeId_, {.GlobalTraffic = true});
    tell("somebody copies both databases");
    for (const RunningPanel* panel : {master_, node_}) {
      db::Database& database = panel->Panel->Wings.Storage.Database;
      Copy copy{.File = database.Path() + ".kept", .Uses = uses_.size()};
      for (const Person& person : people_) copy.On[person.Name] = person.On;
      ASSERT_TRUE(db::RemoveSQLite(copy.File));
      ASSERT_TRUE(db::BackupSQLite(database, copy.File));
      copies_[panel] = std::move(copy);
    }
  }

  void goBack(RunningPanel& panel) {
    const auto copy = copies_.find(&panel);
    if (copy == copies_.end() || !isInStep()) return;
    const auto& [file, on, uses] = copy->second;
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
    for (std::size_t i = uses; i < uses_.size(); ++i)
      if (uses_[i].Wanted == Charged::Once) uses_[i].Wanted = Charged::AtMostOnce;
    const std::string path = panel.Panel->Wings.Storage.Database.Path();
    panel.Panel.reset();
    ASSERT_TRUE(db::RemoveSQLite(path));
    std::filesystem::copy_file(file, path);
    panel.Panel = openPanel(panel);
    for (std::string& email : column(*master_, "SELECT email FROM clients"))
      if (std::ranges::find(people_, email, &Person::Email) == people_.end()) left_.insert(std::move(email));
    for (int i = 0; i < 4; ++i) synchronize();
  }

  // Both panels get a client of this name before they hear of each other.
  void addNamesakeThere(Person& person, const Place& place) {
    const std::string email = emailHere(person);
    const bool isFree = column(*node_, "SELECT email FROM clients WHERE email = '" + email + "'").empty();
    if (!place.IsFar || !isFree || !isFar(person) || !emailOn(*node_, person).empty()) return;
    tell("somebody is added as {} on {} at the node", email, place.Tag);
    ask(*node_, "/clients/add",
        {{"client", {{"email", email}, {"enable", true}}}, {"inboundIds", {place.IdThere}}});
    noteKeys(person, *node_, email);
    person.HasNamesake = true;
    setLine(Wire::State::Sound);
    for (int i = 0; i < 4; ++i) synchronize();
  }

  void setLine(Wire::State state) { wire_->FailAfter(0, state); }

  void add(const Step& step, const RunningPanel& panel) {
    const bool isThere = &panel == node_;
    std::set<std::size_t> on;
    for (std::size_t i = 0; i < places_.size(); ++i)
      if (step.Where >> i & 1 && (places_[i].IsFar || !isThere)) on.insert(i);
    if (on.empty() || named_ == 26) return;
    Person& person = people_.emplace_back(Person{.Name = static_cast<char>('a' + named_++),
                                                 .Email = freeEmail(step),
                                                 .Values = {{"enable", 1}},
                                                 .On = on});
    json::array ids;
    for (const std::size_t i : on) ids.push_back(isThere ? places_[i].IdThere : places_[i].Id);
    tell("{} is added as {} on {}{}", person.Name, person.Email, namesOf(on), isThere ? " at the node" : "");
    json::object client{{"email", person.Email}, {"enable", true}};
    if (person.IsRenewed = step.Where >> 4 & 1; person.IsRenewed) {
      client["reset"] = 30;
      client["expiryTime"] = person.Values["expiryTime"] = now_ + month / 2;
      story_.back() += " for each month";
    }
    ask(panel, "/clients/add", {{"client", client}, {"inboundIds", ids}});
    noteKeys(person, panel, person.Email);
  }

  // Often one that somebody else has had. Names of clients who have left a panel aren't free at once for its
  // operator.
  std::string freeEmail(const Step& step) {
    std::vector<std::string> known = column(*master_, "SELECT email FROM clients");
    if (step.What == Deed::RenameThere || step.What == Deed::AddThere)
      std::ranges::copy(column(*node_, "SELECT email FROM clients"), std::back_inserter(known));
    std::vector<std::string> former;
    for (const std::string& email : emails_)
      if (!std::ranges::count(known, email) && !std::ranges::count(people_, email, &Person::Email))
        former.push_back(email);
    if (!former.empty() && step.Where >> 8 & 1) return former[(step.Where >> 9) % former.size()];
    return emails_.emplace_back(fmt::format("email{}", emails_.size() + 1));
  }

  void rename(Person& person, const Step& step) {
    for (Place& place : places_) {
      place.Former = store::GetInbound(master().Storage.Database, place.Id).value();
      if (place.IsFar)
        place.FormerState =
            runtime::StateOf(store::GetInbound(node().Storage.Database, place.IdThere).value());
    }
    const std::string before = emailHere(person);
    person.Email = freeEmail(step);
    tell("{} is renamed from {} to {}", person.Name, before, person.Email);
    update(*master_, before, {{"email", person.Email}});
  }

  // A push that was on its way when somebody was renamed reaches the node after the new name.
  void pushLate(const Place& place) {
    tell("the node gets {} as it was before", place.Tag);
    const auto remote = master().Runtime.Router.RemoteFor(nodeId_).value();
    const auto pushed = remote->Push({}, place.IdThere, place.Former, place.Tag, place.FormerState);
    EXPECT_TRUE(!pushed && pushed.error().Is(runtime::ChangedOnNode));
  }

  void swapNames(Person& one, Person& other) {
    if (&one == &other || other.HasNamesake || !isKnown(other) || emailHere(one) != one.Email ||
        emailHere(other) != other.Email)
      return;
    tell("{} and {} swap their names", one.Name, other.Name);
    const std::string first = one.Email, second = other.Email;
    const auto rename = [&](Person& person, const std::string& next) {
      update(*master_, std::exchange(person.Email, next), {{"email", next}});
    };
    rename(one, "between");
    rename(other, first);
    rename(one, second);
  }

  // The node's operator changes whom his node has, as soon as the panels are in step.
  void changeThere(Person& person, const Step& step) {
    if (wire_->Now == Wire::State::Sound) synchronize();
    const bool isInStep = wire_->Now == Wire::State::Sound &&
                          column(*master_, "SELECT name FROM nodes WHERE config_dirty").empty();
    const std::string before = emailOn(*node_, person);
    if (!isInStep || !isFar(person) || before != person.Email) return;
    if (step.What == Deed::DeleteThere) {
      if (person.On.contains(0)) return;
      tell("the node's operator deletes {}", person.Name);
      ask(*node_, "/clients/del/" + before);
      left_.insert(person.Email);
      return forget(person);
    }
    if (step.What == Deed::RenameThere) {
      person.Email = freeEmail(step);
      tell("the node's operator renames {} from {} to {}", person.Name, before, person.Email);
      update(*node_, before, {{"email", person.Email}});
    }
  }

  // Until the master has seen an entry that it has pushed, only one form of it counts.
  bool isSeen(const Person& person) const {
    const auto seen =
        column(*master_, "SELECT tag_here FROM node_seen_inbounds WHERE settings LIKE '%" +
                             Join({person.Keys.begin(), person.Keys.end()}, "%' OR settings LIKE '%") + "%'");
    const auto isSeenOn = [&](std::size_t i) {
      return std::ranges::count(seen, places_[i].Tag) || !places_[i].IsFar ||
             !isOn(*master_, places_[i], person);
    };
    return !emailOn(*node_, person).empty() && isFar(person) && std::ranges::all_of(person.On, isSeenOn);
  }

  void setThere(Person& person, const char* key, std::int64_t value) {
    if (person.IsRenewed && std::string_view(key) == "expiryTime") return;
    if (isSeen(person)) set(person, *node_, key, value);
  }

  void attachThere(Person& person, std::size_t at) {
    const Place& place = places_[at];
    if (!place.IsFar || isOn(*node_, place, person) || !isSeen(person) || !person.On.insert(at).second)
      return;
    tell("{} joins {} at the node", person.Name, place.Tag);
    ask(*node_, fmt::format("/clients/{}/attach", emailOn(*node_, person)),
        {{"inboundIds", {place.IdThere}}});
  }

  void set(Person& person, const RunningPanel& panel, const char* key, std::int64_t value) {
    tell("{} of {} becomes {} {}", key, person.Name, value, &panel == master_ ? "here" : "at the node");
    give(person, panel, key, value);
    const bool isFlag = std::string_view(key) == "enable";
    update(panel, emailOn(panel, person), {{key, isFlag ? json::value(value != 0) : json::value(value)}});
  }

  static std::int64_t quotaOf(const Step& step) {
    return step.Where % 4 ? (std::int64_t{1} << 61) + step.Where % 4 : 1;
  }

  static void give(Person& person, const RunningPanel& panel, const std::string& key, std::int64_t value) {
    const RunningPanel*& last = person.GivenOn[key];
    if (last && last != &panel) person.Rivals[key] = person.Values[key];
    last = &panel;
    person.Values[key] = value;
  }

  // One of two rivals has won by now.
  void settle(Person& person) const {
    if (!column(*master_, "SELECT name FROM nodes WHERE config_dirty").empty()) return;
    for (const auto& [key, name] : valueColumns)
      if (const auto rival = person.Rivals.find(key); rival != person.Rivals.end())
        for (const std::int64_t value : valuesOf(*master_, person, name))
          if (value == rival->second) person.Values[key] = value;
    person.Rivals.clear();
    person.GivenOn.clear();
    const auto key = column(*master_, "SELECT uuid FROM clients WHERE email = '" + person.Email + "'");
    if (!key.empty() && isLatestKey(person, key.front())) person.LatestKeys = {{nullptr, key.front()}};
  }

  // Whether the master has heard of him.
  bool isKnown(const Person& person) const { return !emailHere(person).empty(); }

  bool isFar(const Person& person) const {
    return std::ranges::any_of(person.On, [&](std::size_t i) { return places_[i].IsFar; });
  }

  std::string quotaHere(const Person& person) const {
    return column(*master_, "SELECT '' || total_gb FROM clients WHERE email = '" + emailHere(person) + "'")
        .at(0);
  }

  static std::vector<std::int64_t> valuesOf(const RunningPanel& panel, const Person& person,
                                            const char* name) {
    return panel.Panel->Wings.Storage.Database
        .Query<std::int64_t>(fmt::format("SELECT {} FROM clients WHERE email = ?", name), person.Email)
        .value();
  }

  // Sends the form that the panel's page would send.
  void update(const RunningPanel& panel, const std::string& email, const json::object& changes) {
    const json::object stored = panel.Get("/clients/get/" + email);
    json::object form = stored.at("obj").at("client").as_object();
    for (const auto& change : changes) form[change.key()] = change.value();
    ask(panel, "/clients/update/" + email, form);
  }

  void forget(const Person& person) { people_.erase(people_.begin() + (&person - people_.data())); }

  // What the panel calls him: it may have yet to hear of his new name.
  static std::string emailOn(const RunningPanel& panel, const Person& person) {
    const auto emails = column(panel, "SELECT email FROM clients WHERE uuid IN ('" +
                                          Join({person.Keys.begin(), person.Keys.end()}, "','") + "')");
    return emails.empty() ? "" : emails.front();
  }
  std::string emailHere(const Person& person) const { return emailOn(*master_, person); }

  // Whoever has got new keys at the node, of which the master hasn't heard, can't prove there any more that
  // he is the same once he has left it. So nobody knows whether anything counts that was decided there.
  void leave(Person& person, std::size_t place) {
    person.On.erase(place);
    const auto keyOn = [&](const RunningPanel& panel) {
      return column(panel, "SELECT uuid FROM clients WHERE email = '" + emailOn(panel, person) + "'");
    };
    const auto here = keyOn(*master_), there = keyOn(*node_);
    if (isFar(person) || there.empty() || here == there) return;
    noteKeys(person, *master_, emailHere(person));
    for (const auto& [key, name] : valueColumns)
      for (const std::int64_t value : valuesOf(*master_, person, name))
        if (const auto known = person.Values.find(key);
            known != person.Values.end() && value != known->second)
          person.Rivals[key] = value;
  }

  void renewKeys(Person& person, const RunningPanel& panel) {
    const std::string email = emailOn(panel, person);
    tell("{} gets new keys{}", person.Name, &panel == master_ ? "" : " at the node");
    ask(panel, fmt::format("/clients/{}/renewAccess", email));
    noteKeys(person, panel, email);
    if (&panel == node_ || isFar(person)) return;
    for (Use& use : uses_)  // the node can't prove any more that it was he
      if (use.Who == person.Name && use.Wanted == Charged::Once) use.Wanted = Charged::AtMostOnce;
  }

  static void noteKeys(Person& person, const RunningPanel& panel, const std::string& email) {
    for (const std::string& key : column(panel, "SELECT uuid FROM clients WHERE email = '" + email + "'")) {
      person.Keys.insert(key);
      person.LatestKeys.erase(nullptr);
      person.LatestKeys[&panel] = key;
    }
  }

  static bool isLatestKey(const Person& person, const std::string& key) {
    return std::ranges::any_of(person.LatestKeys, [&](const auto& latest) { return latest.second == key; });
  }

  static bool isOn(const RunningPanel& panel, const Place& place, const Person& person) {
    return std::ranges::any_of(peopleOn(panel, fmt::format("tag = '{}'", place.Tag)),
                               [&](const auto& entry) { return person.Keys.contains(entry.second); });
  }

  // What was charged for him before counts no more.
  void forgive(Person& person) {
    const ClientTraffic row = rowOf(emailHere(person));
    for (std::size_t i = 0; i < uses_.size(); ++i)
      if (uses_[i].Who == person.Name && uses_[i].Wanted != Charged::Never)
        uses_[i].Wanted = timesCharged(row, i) ? Charged::Never : Charged::AtMostOnce;
    person.IsReset = true;
  }

  // He is let in wherever one of his keys is.
  void use(const Person& person, const RunningPanel& panel, std::string_view where) {
    if (uses_.size() == mostUses) return;
    for (const auto& [email, key] : peopleOn(panel, "TRUE")) {
      if (!person.Keys.contains(key)) continue;
      ClientTraffic traffic = bytesOf(uses_.size());
      traffic.Email = email;
      const bool isProved = &panel == master_ || isFar(person) ||
                            !column(*master_, "SELECT uuid FROM clients WHERE uuid = '" + key + "'").empty();
      uses_.push_back({person.Name, person.IsReset || !isProved ? Charged::AtMostOnce : Charged::Once});
      tell("{} makes use {} {} as {}", person.Name, uses_.size(), where, email);
      EXPECT_TRUE(panel.Panel->Wings.Traffic.Charge.AddTraffic({}, {traffic}));
      return;
    }
  }

  void synchronize() {
    tell("the node is synchronized");
    probe(nodeId_);
    sync(nodeId_);
    enforceLimits();
    if (wire_->Now != Wire::State::Sound) return;
    for (Person& person : people_) {
      settle(person);
      person.IsReset &=
          !column(*master_, "SELECT email FROM node_pending_resets WHERE email = '" + person.Email + "'")
               .empty();
    }
  }

  // Long enough that what is remembered for a while is forgotten.
  void wait() {
    tell("time passes");
    for (const RunningPanel* panel : {master_, node_}) panel->Panel->Wings.Changes.Tombstones.Clear();
  }

  // Each panel renews whom it has, also while they don't hear of each other. Who is on no inbound then would
  // end.
  void waitForMonth() {
    const auto isNowhere = [](const Person& person) { return person.IsRenewed && person.On.empty(); };
    if (std::ranges::any_of(people_, isNowhere)) return;
    tell("a month passes");
    now_ += month;
    for (Person& person : people_) {
      UnixMs& end = person.Values["expiryTime"];
      if (!person.IsRenewed || end > now_) continue;
      while (end <= now_) end += month;
      person.Values["enable"] = 1;
      person.Rivals.erase("enable");
      forgive(person);
      person.IsReset = false;
    }
    enforceLimits();
  }

  void enforceLimits() {
    for (const RunningPanel* panel : {master_, node_}) panel->Panel->Wings.Traffic.Charge.EnforceLimits();
  }

  void rest() {
    now_ += 1000;
    setLine(Wire::State::Sound);
    wait();
    constexpr int most = 12;
    int calm = 0;
    for (int i = 0; i < most && calm < 2; ++i) {
      synchronize();
      calm = column(*master_, "SELECT name FROM nodes WHERE config_dirty").empty() ? calm + 1 : 0;
    }
    if (calm < 2) complain("the panels don't come to rest");
  }

  // What ought to be ----------------------------------------------------------------------------------------

  std::string namesOf(const std::set<std::size_t>& places) const {
    std::string names;
    for (const std::size_t i : places) names += (names.empty() ? "" : " and ") + places_[i].Tag;
    return names;
  }

  // Returns emails and keys.
  static std::map<std::string, std::string> peopleOn(const RunningPanel& panel, const std::string& inbounds) {
    std::map<std::string, std::string> people;
    for (const std::string& text : column(panel, "SELECT settings FROM inbounds WHERE " + inbounds)) {
      const SettingsDocument settings = SettingsDocument::Parse(text).value();
      for (const json::value& entry : settings.Entries())
        people.emplace(EmailOf(entry), FindText(entry, "id"));
    }
    return people;
  }

  ClientTraffic rowOf(const std::string& email) const {
    const auto rows = master_->Panel->Wings.Storage.Database.Query<std::int64_t, std::int64_t>(
        "SELECT up, down FROM client_traffics WHERE email = ?", email);
    return rows->empty() ? ClientTraffic()
                         : ClientTraffic{.Up = std::get<0>(rows->at(0)), .Down = std::get<1>(rows->at(0))};
  }

  std::string nameOf(const std::string& key) const {
    const auto person =
        std::ranges::find_if(people_, [&](const Person& one) { return one.Keys.contains(key); });
    return person == people_.end() ? "somebody who is gone" : std::string(1, person->Name);
  }

  void compare() {
    for (std::size_t i = 0; i < places_.size(); ++i) {
      const std::string where = fmt::format("tag = '{}'", places_[i].Tag);
      const auto here = peopleOn(*master_, where);
      comparePeople(i, here, "here");
      if (!places_[i].IsFar) continue;
      const auto there = peopleOn(*node_, where);
      comparePeople(i, there, "at the node");
      if (here != there) complain("the people on {} have other keys at the node", places_[i].Tag);
    }
    std::set<std::string> wanted = left_, known = left_;
    for (const Person& person : people_) wanted.insert(person.Email);
    for (std::string& email : column(*master_, "SELECT email FROM clients")) known.insert(std::move(email));
    if (wanted != known)
      complain("the directory has {} and not {}", Join({known.begin(), known.end()}, " "),
               Join({wanted.begin(), wanted.end()}, " "));
    for (const Person& person : people_) {
      if (person.HasNamesake) continue;
      compareValues(person);
      compareKeys(person);
      compareUses(person);
    }
  }

  void comparePeople(std::size_t place, const std::map<std::string, std::string>& there,
                     std::string_view panel) {
    const std::string& tag = places_[place].Tag;
    for (const Person& person : people_) {
      if (person.HasNamesake) continue;
      const auto entry = there.find(person.Email);
      const bool isThere = entry != there.end() && person.Keys.contains(entry->second);
      if (isThere != person.On.contains(place))
        complain("{} ({}) is {} {} {}", person.Name, person.Email, isThere ? "still on" : "missing on", tag,
                 panel);
    }
    for (const auto& [email, key] : there)
      if (std::ranges::find(people_, email, &Person::Email) == people_.end())
        complain("{} is on {} {} as {}", nameOf(key), tag, panel, email);
  }

  void compareValues(const Person& person) {
    for (const RunningPanel* panel : {master_, isFar(person) ? node_ : master_})
      for (const auto& [key, name] : valueColumns)
        for (const std::int64_t value : valuesOf(*panel, person, name)) {
          const auto given = person.Values.find(key);
          const bool isOff = std::string_view(key) == "enable" && hasSpent(person);
          if (value != (given == person.Values.end() || isOff ? 0 : given->second))
            complain("{} of {} is {} {}", key, person.Name, value, panel == master_ ? "here" : "at the node");
        }
  }

  // Whoever knows a revoked one is let in nowhere.
  void compareKeys(const Person& person) {
    std::set<std::string> keys;
    for (const RunningPanel* panel : {master_, node_}) {
      for (const auto& [email, key] : peopleOn(*panel, "TRUE"))
        if (email == person.Email) keys.insert(key);
    }
    for (std::string& key : column(*master_, "SELECT uuid FROM clients WHERE email = '" + person.Email + "'"))
      keys.insert(std::move(key));
    if (keys.size() != 1 || !isLatestKey(person, *keys.begin()))
      complain("{} has {} keys, {} of them the latest", person.Name, keys.size(),
               std::ranges::count_if(keys, [&](const std::string& key) { return isLatestKey(person, key); }));
  }

  bool hasSpent(const Person& person) const {
    const auto quota = person.Values.find("totalGB");
    const ClientTraffic row = rowOf(person.Email);
    return quota != person.Values.end() && quota->second && row.Up + row.Down >= quota->second;
  }

  void compareUses(const Person& person) {
    const ClientTraffic row = rowOf(person.Email);
    for (std::size_t i = 0; i < uses_.size(); ++i) {
      const bool isHis = uses_[i].Who == person.Name;
      const Charged wanted = isHis ? uses_[i].Wanted : Charged::Never;
      const int times = timesCharged(row, i);
      if (times == (wanted == Charged::Once) || (wanted == Charged::AtMostOnce && times < 2)) continue;
      complain("use {} of {} is charged {} times to {}", i + 1, uses_[i].Who, times, person.Name);
    }
  }

  std::atomic<UnixMs> now_ = 1'768'046'400'000;
  std::unique_ptr<Wire> wire_;
  std::int64_t nodeId_ = 0;
  std::vector<Place> places_;
  std::vector<Person> people_;
  std::vector<Use> uses_;
  std::vector<std::string> emails_;  // all that anybody has had
  std::map<const RunningPanel*, Copy> copies_;
  std::set<std::string> left_;  // by clients who were deleted there; the master keeps these for a while
  int named_ = 0;
  std::vector<std::string> story_;
  std::vector<std::string> complaints_;
};

TEST_P(NodePeopleTest, EverybodyStaysHimselfAndPaysForWhatHeUses) {
  const char* wanted = std::getenv("NODE_PEOPLE_SEEDS");
  int first = 1, last = 8;
  if (wanted && std::sscanf(wanted, "%d-%d", &first, &last) == 1) last = std::exchange(first, 1);
  for (int seed = first; seed <= last; ++seed) {
    const auto steps = draw(static_cast<unsigned>(seed), 30);
    const auto complaints = complaintsAfter(steps);
    if (complaints.empty()) continue;
    ADD_FAILURE() << "seed " << seed << ":" << storyWith(complaints);  // it may never fail again
    if (std::getenv("NODE_PEOPLE_QUICK")) continue;
    const auto shortest = shorten(steps, std::chrono::steady_clock::now() + std::chrono::seconds(60));
    const auto again = complaintsAfter(shortest);
    if (!again.empty())
      ADD_FAILURE() << "seed " << seed << ", without what doesn't matter:" << storyWith(again);
  }
}

TEST_P(NodePeopleTest, NobodyIsTakenForWhoeverHadHisNameOnTheNode) {
  constexpr unsigned here = 1, far = 2, farther = 4, formerName = 1 << 8, secondFormerName = 3 << 8;
  const std::vector<Step> sequences[] = {
      // the other was renamed and deleted before the node had heard of him
      {{Deed::CutOff},
       {Deed::Add, 0, farther},
       {Deed::Rename},
       {Deed::Delete},
       {Deed::AddThere, 0, farther | secondFormerName}},
      // he has left the node a moment ago, and has yet to pay
      {{Deed::Add, 0, farther},
       {Deed::UseThere},
       {Deed::Detach, 0, 2},
       {Deed::Rename},
       {Deed::Add, 0, far | farther | formerName}},
      // he has left the node, which still has his name
      {{Deed::Add, 0, here | far},
       {Deed::Add, 0, far},
       {Deed::Detach, 0, 1},
       {Deed::Synchronize},
       {Deed::SwapNames, 0, 1},
       {Deed::NewKeys, 1},
       {Deed::Synchronize}},
  };
  for (const std::vector<Step>& steps : sequences) {
    const auto complaints = complaintsAfter(steps);
    EXPECT_TRUE(complaints.empty()) << storyWith(complaints);
  }
}

TEST_P(NodePeopleTest, NobodyIsSplitByAPushThatReachesTheNodeAfterHisNewName) {
  constexpr unsigned here = 1, far = 2, farther = 4;
  const Step add{Deed::Add, 0, far | farther}, next{Deed::Synchronize}, rename{Deed::Rename},
      use{Deed::UseThere};
  const std::vector<Step> sequences[] = {
      {add, rename, {Deed::PushLate, 0, 1}, use},
      {add, next, use, rename, {Deed::PushLate, 0, 2}, use, next, use, rename},
      {add, next, rename, {Deed::PushLate, 0, 1}, {Deed::SetLimit, 0, 1}, rename},
      {{Deed::Add, 0, here | far | farther}, next, rename, {Deed::PushLate, 0, 1}, {Deed::Delete}},
  };
  for (const std::vector<Step>& steps : sequences) {
    const auto complaints = complaintsAfter(steps);
    EXPECT_TRUE(complaints.empty()) << storyWith(complaints);
  }
}

TEST_P(NodePeopleTest, WhatANodeHasGotFromHereIsNoDecisionOfItsOwn) {
  constexpr unsigned here = 1, far = 2, farther = 4;
  const std::vector<Step> sequences[] = {
      // the line fails before the node has reported the first quota
      {{Deed::Add, 0, far},
       {Deed::Synchronize},
       {Deed::SetQuota, 0, 1},
       {Deed::CutOff},
       {Deed::SetQuota, 0, 2},
       {Deed::SetLimitThere}},
      // the node has got the first quota with one inbound, and has refused the other for that
      {{Deed::Add, 0, here | far | farther},
       {Deed::Restart, 0, 1},
       {Deed::SetQuota, 0, 1},
       {Deed::AddThere, 0, far},
       {Deed::Synchronize},
       {Deed::CutOff},
       {Deed::Detach, 1, 1},
       {Deed::EnlargeSome, 1},
       {Deed::SetLimitThere, 0, 1},
       {Deed::AddThere, 0, farther}},
  };
  for (const std::vector<Step>& steps : sequences) {
    const auto complaints = complaintsAfter(steps);
    EXPECT_TRUE(complaints.empty()) << storyWith(complaints);
  }
}

TEST_P(NodePeopleTest, WhoLeavesANodeThatMayLackAnEarlierChangeStaysAway) {
  constexpr unsigned far = 2, farther = 4, everybody = 255;
  const Step add{Deed::Add, 0, far | farther}, cut{Deed::CutOff}, next{Deed::Synchronize},
      leave{Deed::Detach, 0, 1};
  const std::vector<Step> sequences[] = {
      {cut, add, {Deed::LoseAnswers}, next, {Deed::SetLimit}, leave},
      {cut, add, {Deed::LoseAnswers}, next, {Deed::SetLimit}, cut, next, leave},
      {cut, add, {Deed::LoseAnswers}, next, cut, next, leave},
      {cut, add, {Deed::LoseAnswers}, next, {Deed::SetLimit}, cut, next, {Deed::DetachSome, everybody, 1}},
  };
  for (const std::vector<Step>& steps : sequences) {
    const auto complaints = complaintsAfter(steps);
    EXPECT_TRUE(complaints.empty()) << storyWith(complaints);
  }
}

TEST_P(NodePeopleTest, WhatWasDecidedOnANodeStaysWithWhoeverLeavesItAtOnce) {
  constexpr unsigned here = 1, far = 2, everybody = 255;
  const Step add{Deed::Add, 0, here | far}, addFar{Deed::Add, 0, far}, next{Deed::Synchronize},
      leave{Deed::Detach, 0, 1};
  const std::vector<Step> sequences[] = {
      {add, next, {Deed::SwitchThere}, leave},
      {add, next, {Deed::RenameThere}, leave},
      {add, next, {Deed::SetQuotaThere, 0, 1}, {Deed::DetachSome, everybody, 1}},
      {addFar, next, {Deed::ProlongThere, 0, 1}, leave},
      {addFar, next, {Deed::RenameThere}, leave},
      {add, next, {Deed::CutOff}, {Deed::SwitchThere}, {Deed::SetLimitThere}, leave, {Deed::SetQuota, 0, 1}},
      {add, next, {Deed::SetLimitThere}, {Deed::LoseAnswers}, leave},
      // the node has refused the quota, as it has a later form
      {addFar, next, {Deed::SetTelegramThere}, {Deed::SetQuota, 0, 1}, leave},
  };
  for (const std::vector<Step>& steps : sequences) {
    const auto complaints = complaintsAfter(steps);
    EXPECT_TRUE(complaints.empty()) << storyWith(complaints);
  }
}

// The line is down, and the operators of both panels work on.
TEST_P(NodePeopleTest, NewKeysFromANodeReachAllInboundsOfWhoeverJoinsOthersMeanwhile) {
  constexpr unsigned far = 2, farther = 4;
  const Step next{Deed::Synchronize}, cut{Deed::CutOff}, joinHere{Deed::Attach};
  const std::vector<Step> sequences[] = {
      {{Deed::Add, 0, far}, next, cut, {Deed::AttachThere, 0, 2}, {Deed::NewKeysThere}, joinHere},
      {{Deed::Add, 0, farther}, next, cut, {Deed::AttachThere, 0, 1}, {Deed::NewKeysThere}, joinHere},
  };
  for (const std::vector<Step>& steps : sequences) {
    const auto complaints = complaintsAfter(steps);
    EXPECT_TRUE(complaints.empty()) << storyWith(complaints);
  }
}

// The line is down, and the operators of both panels work on.
TEST_P(NodePeopleTest, WhoJoinsAnotherInboundOfANodeKeepsWhatWasDecidedOfHimSince) {
  constexpr unsigned here = 1, far = 2, farther = 4;
  const Step next{Deed::Synchronize}, cut{Deed::CutOff}, joinHere{Deed::Attach},
      joinFar{Deed::AttachThere, 0, 1}, joinFarther{Deed::AttachThere, 0, 2};
  const std::vector<Step> sequences[] = {
      {{Deed::Add, 0, far},
       next,
       cut,
       joinFarther,
       {Deed::NewKeys},
       {Deed::SetLimit},
       {Deed::SetQuota, 0, 1}},
      {{Deed::Add, 0, farther},
       next,
       cut,
       joinFar,
       {Deed::NewKeys},
       {Deed::SetLimit},
       {Deed::SetQuota, 0, 1}},
      {{Deed::Add, 0, farther}, next, cut, joinFar, {Deed::SetLimit}, {Deed::SetQuota, 0, 1}},
      {{Deed::Add, 0, here | far}, next, cut, joinFarther, {Deed::NewKeys}},
      {{Deed::Add, 0, here | farther}, next, cut, {Deed::NewKeys}, joinFar},
      {{Deed::Add, 0, here | farther}, next, cut, {Deed::NewKeys}, joinFar, {Deed::SetLimitThere}},
      {{Deed::Add, 0, far}, next, cut, joinFarther, {Deed::NewKeysThere}, joinHere},
      {{Deed::Add, 0, farther}, next, cut, joinFar, {Deed::NewKeysThere}, joinHere},
      {{Deed::Add, 0, here | far}, next, cut, joinFarther, {Deed::NewKeysThere}, {Deed::SetLimit}},
      {{Deed::Add, 0, here | farther}, next, cut, joinFar, {Deed::NewKeysThere}, {Deed::SetLimit}},
  };
  for (const std::vector<Step>& steps : sequences) {
    const auto complaints = complaintsAfter(steps);
    EXPECT_TRUE(complaints.empty()) << storyWith(complaints);
  }
}

TEST_ON_BOTH_ENGINES(NodePeopleTest);

}  // namespace
