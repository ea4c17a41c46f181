// Random lives of a master and its node: what operators decide on both panels, what clients use, and how the
// line between them fails meanwhile. A model keeps what ought to be, and in the end both panels are compared
// with it.
//
//   for (const Step& step : DrawLife(17, 30)) ...
//   const auto complaints = complaintsAfter({{Deed::Add, 0, 2}, {Deed::UseThere}, {Deed::Detach, 0, 1}});
//
// The model stands in node_people.cpp, the deeds in node_people_deeds.cpp and node_people_places.cpp, and the
// comparison in node_people_comparison.cpp.
#pragma once

#include "app/nodes_fixture.h"

namespace test {

constexpr UnixMs Month = 30 * 86'400'000LL;

// How often a client's row has this use of his.
constexpr std::size_t UsesInCounter = 30;
int TimesCharged(const ClientTraffic& row, std::size_t use);

// Values of a client by their keys in forms, and how to read them from the directory.
constexpr std::pair<const char*, const char*> ValueColumns[] = {
    {"limitIp", "limit_ip"},
    {"totalGB", "total_gb"},
    {"expiryTime", "expiry_time"},
    {"tgId", "tg_id"},
    {"enable",
     "CASE WHEN enable AND email NOT IN (SELECT email FROM client_traffics WHERE NOT enable) THEN 1 ELSE 0 "
     "END"}};

// The same for inbounds. The protocol is 1 for "vmess" and 0 for "vless".
constexpr std::pair<const char*, const char*> PlaceColumns[] = {
    {"enable", "CASE WHEN enable THEN 1 ELSE 0 END"},
    {"port", "port"},
    {"protocol", "CASE WHEN protocol = 'vmess' THEN 1 ELSE 0 END"}};

enum class Deed {
  // Of one client, at the master.
  Add,
  Rename,
  SwapNames,
  NewKeys,
  SetLimit,
  SetQuota,
  SetEnd,
  SetPeriod,  // from his first use on
  Attach,
  Detach,
  Delete,
  DeleteKeepingTraffic,
  Reset,
  ClearCounters,

  // Of several.
  AttachSome,
  DetachSome,
  DeleteSome,
  ResetSome,
  SwitchSome,
  EnlargeSome,
  ProlongSome,
  ResetAll,
  DeleteUsedUp,
  DeleteUnattached,
  DeleteAllOn,  // an inbound

  // Of one client, at the node.
  AddThere,
  RenameThere,
  SetLimitThere,
  DeleteThere,
  ProlongThere,
  SetPeriodThere,
  SetTelegramThere,
  SetQuotaThere,
  SwitchThere,
  AttachThere,
  NewKeysThere,
  AddNamesakeThere,
  JoinOwnThere,

  // Of clients.
  UseHere,
  UseThere,

  // Of inbounds and the node. An inbound that was deleted can be added again.
  AddInbound,
  AddInboundThere,
  DeleteInbound,
  DeleteInboundThere,
  ReplaceInbound,
  SwitchInbound,
  SwitchInboundThere,
  SetPort,
  SetPortThere,
  SetProtocol,
  DeleteNode,
  AddNode,
  SwitchNode,
  SelectInbounds,
  AddOwnThere,  // or delete it: an inbound that isn't led

  // Of the line, of time and of the machines.
  CutOff,
  LoseAnswers,
  DelayCalls,
  FailSoon,
  Mend,
  DeliverLate,
  Synchronize,
  Restart,
  Wait,
  WaitForLeavers,
  WaitForMonth,
  KeepCopy,
  GoBack,

  PushLate,  // never drawn, as it tells by itself what ought to come of it
};

// It is carried out as far as the state of the panels allows it, so any part of a sequence is one, too.
struct Step {
  Deed What = Deed::Wait;
  unsigned Whom = 0;
  unsigned Where = 0;
};

std::vector<Step> DrawLife(unsigned seed, std::size_t length);

class PeopleTest : public NodePanelsTest {
 protected:
  void SetUp() override { PanelTest::SetUp(); }

  // Returns what is wrong in the end.
  std::vector<std::string> complaintsAfter(const std::vector<Step>& steps);

  // Returns what has happened in the latest sequence, with what is wrong after it.
  std::string storyWith(const std::vector<std::string>& complaints) const;

 private:
  // The model -----------------------------------------------------------------------------------------------

  // What operators have decided of a client or an inbound, by the keys of their forms.
  struct Decisions {
    std::map<std::string, std::int64_t> Values;
    std::map<std::string, std::int64_t> Rivals;  // given on the other panel meanwhile; either may win
    std::map<std::string, const RunningPanel*> GivenOn;  // since the panels were in step
    std::map<std::string, std::int64_t> Unheard;  // given at the node, which may have lost him before it told

    void Give(const RunningPanel& panel, const std::string& key, std::int64_t value);
    void Doubt(const std::string& key, std::int64_t value);
    void Settle(const std::string& key, std::int64_t value);
  };

  struct Person : Decisions {
    char Name = 0;  // only for this test
    std::string Email;
    bool IsNameUnheard = false;  // the node may have lost him before it told his latest one
    std::set<std::string> Keys;  // all that he has had
    std::map<const RunningPanel*, std::string> LatestKeys;  // since the panels were in step
    std::set<std::size_t> On;  // the inbounds by their places in `places_`
    bool IsReset = false;  // and the node may not have heard of it
    bool IsRenewed = false;  // after each month
    bool IsOrphan = false;  // as a node's operator has deleted his inbound
    bool HasNamesake = false;  // who got his name on the node at the same time; nobody knows who wins
    UnixMs FirstUse = 0;  // since he has a period that begins with it
    std::map<const RunningPanel*, UnixMs> FirstKnownUses;  // by the panels, once they had heard of the period
  };

  struct Place : Decisions {
    std::string Tag;
    bool IsFar = false;
    std::int64_t Id = 0;  // at the master; 0 while there is no such inbound
    std::string Left;  // who was on it when it was deleted
    Inbound Former;  // as it was before somebody was renamed
    std::string FormerState;  // see runtime::StateOf; at the node
  };

  enum class Charged {
    Once,
    AtMostOnce,  // nobody can tell whether it was before a reset
    Never,
  };

  struct Use {
    char Who = 0;
    Charged Wanted = Charged::Once;
  };

  // What an older copy of the master lacks, it can only learn from the node. So it needn't have known
  // anything of this server's own inbounds.
  struct Copy {
    std::string File;
    std::map<char, std::set<std::size_t>> On;
    std::size_t Uses = 0;
  };

  void begin();
  void end();
  void take(const Step& step);
  void rest();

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
  void ask(const RunningPanel& panel, const std::string& path, const json::object& body = {});
  void edit(const RunningPanel& panel, const std::string& record, const std::string& path,
            const json::object& changes);

  // What the panels know ------------------------------------------------------------------------------------

  static std::map<std::string, std::string> peopleOn(const RunningPanel& panel, const std::string& inbounds);
  static bool isOn(const RunningPanel& panel, const Place& place, const Person& person);
  static std::string emailOn(const RunningPanel& panel, const Person& person);
  std::string emailHere(const Person& person) const { return emailOn(*master_, person); }
  static std::int64_t idOn(const RunningPanel& panel, const std::string& email);
  static std::vector<std::int64_t> valuesOf(const RunningPanel& panel, const std::string& email,
                                            const char* name);
  static std::vector<std::int64_t> valuesOf(const RunningPanel& panel, const Place& place, const char* name);
  ClientTraffic rowOf(const std::string& email) const;
  std::int64_t idThere(const Place& place) const;
  bool isKnown(const Person& person) const { return !emailHere(person).empty(); }
  bool isFar(const Person& person) const;
  bool isSeen(const Person& person) const;
  bool isSeen(const Place& place) const;
  bool isHeard() const;
  bool isClean() const;
  bool isInStep();

  // People --------------------------------------------------------------------------------------------------

  void change(Person& person, const Step& step);
  void changeSome(const Step& step);
  void add(const Step& step, const RunningPanel& panel);
  std::string freeEmail(const Step& step);
  void rename(Person& person, const Step& step);
  void swapNames(Person& one, Person& other);
  void changeThere(Person& person, const Step& step);
  void addNamesakeThere(Person& person, const Place& place);
  void set(Person& person, const RunningPanel& panel, const char* key, std::int64_t value);
  void setThere(Person& person, const char* key, std::int64_t value);
  void setEnd(Person& person, const RunningPanel& panel, std::int64_t value);
  void join(Person& person, std::size_t at);
  void attach(Person& person, std::size_t at);
  void attachThere(Person& person, std::size_t at);
  void detach(Person& person, std::size_t at);
  void update(const Person& person, const RunningPanel& panel, const json::object& changes);
  void askAbout(const Person& person, const RunningPanel& panel, const std::string& path,
                const json::object& body = {});
  static std::string pathAbout(const Person& person, const RunningPanel& panel, std::string path);
  void renewKeys(Person& person, const RunningPanel& panel);
  static void noteKeys(Person& person, const RunningPanel& panel, const std::string& email);
  static bool isLatestKey(const Person& person, const std::string& key);
  void leave(Person& person, std::size_t place);
  void doubt(Person& person) const;
  void forget(const Person& person) { people_.erase(people_.begin() + (&person - people_.data())); }
  void forgive(Person& person);
  void use(Person& person, const RunningPanel& panel, std::string_view where);
  void noteBeginning(Person& person, const RunningPanel& panel, const std::string& email);
  void deleteKeepingTraffic(Person& person);
  void inherit(const Person& person);
  void deleteFound(const Step& step);
  void joinOwnThere(Person& person);

  // Places, and all else ------------------------------------------------------------------------------------

  void change(Place& place, const Step& step);
  void addInbound(Place& place, const Step& step);
  void addInboundThere(Place& place, const Step& step);
  void prepare(Place& place, const Step& step);
  std::int64_t newPort();
  void adopt(Place& place);
  void deleteInbound(Place& place);
  void empty(Place& place);
  void deleteInboundThere(Place& place);
  void replaceInbound(Place& place, Place& next);
  void setInbound(Place& place, const RunningPanel& panel, const char* key, std::int64_t value);
  void changeNode(const Step& step);
  void addOwnThere();
  void addNode();
  void deleteNode();
  void takeBack(Place& place);
  std::size_t indexOf(const Place& place) const { return static_cast<std::size_t>(&place - places_.data()); }
  std::string namesOf(const std::set<std::size_t>& places) const;
  void pushLate(const Place& place);

  void setLine(Wire::State state) { wire_->FailAfter(0, state); }
  void failSoon(const Step& step);
  void deliverLate();
  void synchronize();
  void settle(Person& person) const;
  void settle(Place& place) const;
  void wait();
  void waitForLeavers();
  void waitForMonth();
  void forgetLeavers();
  void loseUncharged();
  void loseUncharged(const Person& person);
  void enforceLimits();
  void restart(RunningPanel& panel);
  std::unique_ptr<app::Panel> openPanel(const RunningPanel& panel);
  void keepCopies();
  void goBack(RunningPanel& panel);

  // The comparison ------------------------------------------------------------------------------------------

  void compare();
  void compareInbounds();
  void comparePeople(std::size_t place, const std::map<std::string, std::string>& there,
                     std::string_view panel);
  void compareDirectory();
  void compareValues(const Person& person);
  bool isRight(const Person& person, std::string_view key, std::int64_t value) const;
  void compareKeys(const Person& person);
  void compareUses(const Person& person);
  bool hasEnded(const std::string& email) const;
  std::string nameOf(const std::string& key) const;

  std::atomic<UnixMs> now_ = 1'768'046'400'000;
  std::unique_ptr<Wire> wire_;
  std::int64_t nodeId_ = 0;  // 0 while the node is deleted
  UnixMs freeUntil_ = 0;  // see use()
  bool isNodeOn_ = true;
  bool isPartlyLed_ = false;  // only inbounds that are selected
  std::vector<Place> places_;
  Place own_;  // of the node's operator, of whose clients the master knows nothing; its id is that there
  std::set<std::int64_t> ports_;  // all that any inbound has had
  std::vector<Person> people_;
  std::vector<Use> uses_;
  std::vector<std::string> emails_;  // all that anybody has had
  std::map<std::string, char> kept_;  // whose traffic was kept, by the emails for which it counts
  std::map<const RunningPanel*, Copy> copies_;
  std::set<std::string> left_;  // by clients who were deleted there; the master keeps these for a while
  int named_ = 0;
  std::vector<std::string> story_;
  std::vector<std::string> complaints_;
};

}  // namespace test
