// A month of an operator's work within a minute: clients and inbounds are made, renamed, moved, ended,
// deleted and made anew under old names, while downloads run. In the end each byte is with the one who moved
// it, and no download has broken whose owner was not touched.
#include <list>
#include <random>

#include "db/record.h"
#include "real_core/real_core_fixture.h"
#include "support/ports.h"

namespace {

using namespace std::chrono_literals;

constexpr std::size_t piece = 1 << 20;

class MonthTest : public test::RealCoreTest {
 protected:
  struct Person {
    std::string Email;
    std::int64_t InboundId;
    std::string ConnectedAs = {};
    std::list<test::ClientApp> Apps = {};  // the latest knows the way; earlier ones may still download
    std::optional<test::SlowDownload> Download = {};
    std::int64_t Pieces = 0;  // what is to be paid for

    void Begin() {
      ConnectedAs = Email;
      Download.emplace(Apps.back().StartDownload());
    }
  };

  std::size_t draw(std::size_t count) {
    return std::uniform_int_distribution<std::size_t>(0, count - 1)(dice_);
  }

  std::string freeName() {
    for (const char* name : {"ann", "bob", "cid", "dan", "eve"})
      if (std::ranges::find(people_, name, &Person::Email) == people_.end()) return name;
    return "";
  }

  Person& somebody() {
    return *std::next(people_.begin(), static_cast<std::ptrdiff_t>(draw(people_.size())));
  }

  void join() {
    const std::string name = freeName();
    if (name.empty()) return;
    const json::object& inbound = inbounds_[draw(inbounds_.size())];
    note("{} joins {}", name, inbound.at("tag").as_string().c_str());
    Person& person = people_.emplace_back(name, inbound.at("id").as_int64());
    person.Apps.emplace_back(AddClient(inbound, name));
    cutOffHolderOf(name);
    person.Begin();
  }

  // Whoever is still connected under the name must connect anew, or nobody could tell the two apart.
  void cutOffHolderOf(const std::string& name) {
    for (Person& person : people_)
      if (person.ConnectedAs == name) {
        EXPECT_TRUE(isCutOff(person)) << story_;
        person.Begin();
      }
  }

  void leave() {
    Person& person = somebody();
    note("{} is deleted", person.Email);
    Do("/clients/del/" + person.Email);
    EXPECT_TRUE(isCutOff(person)) << story_;
    const std::string email = person.Email;
    people_.remove_if([&](const Person& one) { return one.Email == email; });
  }

  void rename() {
    Person& person = somebody();
    const std::string name = freeName();
    if (name.empty()) return;
    note("{} becomes {}", person.Email, name);
    Do("/clients/update/" + person.Email, {{"email", name}, {"enable", true}});
    person.Email = name;
    if (person.ConnectedAs != name) cutOffHolderOf(name);
  }

  void disableForAWhile() {
    Person& person = somebody();
    note("{} is off for a while", person.Email);
    Do("/clients/bulkDisable", {{"emails", json::array{person.Email}}});
    EXPECT_TRUE(isCutOff(person)) << story_;
    Do("/clients/bulkEnable", {{"emails", json::array{person.Email}}});
    person.Begin();
  }

  void moveInbound() {
    json::object& inbound = inbounds_[draw(inbounds_.size())];
    json::object edited = Stored(inbound);
    note("{} gets another port", edited.at("tag").as_string().c_str());
    edited["port"] = test::FreePort();
    Do(fmt::format("/inbounds/update/{}", inbound.at("id").as_int64()), edited);
    inbound = Stored(inbound);
    for (Person& person : people_)
      if (person.InboundId == inbound.at("id")) person.Apps.emplace_back(OutboundOf(inbound, person.Email));
  }

  // Whoever is served goes on with his download.
  void download() {
    for (Person& person : people_) {
      if (!person.Download) continue;
      EXPECT_TRUE(person.Download->Fetch(piece)) << person.Email << "'s download has broken\n" << story_;
      ++person.Pieces;
    }
  }

  static bool isCutOff(Person& person) {
    const auto deadline = std::chrono::steady_clock::now() + 10s;
    while (std::chrono::steady_clock::now() < deadline)
      if (!person.Download->Fetch(1, 1s)) {
        person.Download.reset();
        return true;
      }
    return false;
  }

  void checkBills() {
    wiring::Wings& wings = Panel().Panel->Wings;
    wings.Traffic.CoreTraffic.Run(Context());
    for (const Person& person : people_) {
      const auto row = db::First<ClientTraffic>(wings.Storage.Database, "WHERE email = ?", person.Email);
      EXPECT_EQ(row.value().Down / static_cast<std::int64_t>(piece), person.Pieces) << person.Email << "\n"
                                                                                    << story_;
    }
  }

  template <class... Args>
  void note(fmt::format_string<Args...> step, Args&&... args) {
    story_ += fmt::format(step, std::forward<Args>(args)...) + "\n";
  }

  std::mt19937 dice_{2};
  std::vector<json::object> inbounds_;
  std::list<Person> people_;
  std::string story_;
};

TEST_P(MonthTest, EveryByteIsWithTheOneWhoMovedIt) {
  inbounds_ = {AddInbound("vless"), AddInbound("vmess"), AddInbound("trojan", Tls())};
  for (int i = 0; i < 3; ++i) join();
  const auto process = CoreProcess();
  const std::function<void()> deeds[] = {[this] { join(); },       [this] { join(); },
                                         [this] { leave(); },      [this] { rename(); },
                                         [this] { rename(); },     [this] { disableForAWhile(); },
                                         [this] { moveInbound(); }};
  for (int day = 0; day < 30 && !HasFailure(); ++day) {
    if (people_.size() < 2) join();
    deeds[draw(std::size(deeds))]();
    download();
    if (draw(3) == 0) checkBills();
  }
  EXPECT_EQ(CoreProcess(), process) << "a restart would have broken everybody's downloads\n" << story_;
  checkBills();
}

TEST_WITH_REAL_CORE(MonthTest);

}  // namespace
