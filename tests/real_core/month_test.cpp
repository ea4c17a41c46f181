// A month of an operator's work within a minute: clients and inbounds are made, renamed, moved, ended,
// deleted and made anew under old names, while downloads run on all protocols. In the end each byte is with
// the one who moved it, and no download has broken whose owner was not touched.
#include <list>
#include <random>

#include "db/record.h"
#include "real_core/real_core_fixture.h"
#include "support/ports.h"
#include "support/small_server.h"

namespace {

using namespace std::chrono_literals;

// Plays up to 30 days, each with one deed drawn from a table, one piece of 1 MiB for everybody's
// open download, and now and then a look at the bills. people_ and inbounds_ mirror what the panel
// holds, so each deed changes both the panel and them. Apps reach inbounds over TCP through a
// Router, which hands the source ports of ended connections to new ones; over UDP they connect
// directly. A deed that must end a download checks that with isCutOff, and the other downloads
// have to survive until the next piece.
constexpr std::size_t piece = 1 << 20;

// What most clients have in front of them: everybody comes from one address, from ports that others had a
// moment ago.
class Router {
 public:
  explicit Router(std::int64_t inboundPort)
      : server_([this, inboundPort](test::Peer& peer) {
          const std::uint16_t port = takePort();
          // The port is free again only after the relay has returned, so two connections never
          // hold the same one at a time.
          peer.RelayTo("127.0.0.1", static_cast<std::uint16_t>(inboundPort), port);
          const std::lock_guard lock(mutex_);
          free_.insert(port);
        }) {}

  std::uint16_t Port() const { return server_.Port(); }

 private:
  std::uint16_t takePort() {
    const std::lock_guard lock(mutex_);
    if (free_.empty()) return static_cast<std::uint16_t>(test::FreePort());
    // Takes the lowest free port: if 40001 and 40002 have been given back, the next connection
    // comes from 40001. A new port is sought only when none is free.
    return free_.extract(free_.begin()).value();
  }

  std::mutex mutex_;
  std::set<std::uint16_t> free_;
  // Declared last, as its handler uses the mutex and the set: they exist before the first
  // connection and outlive the server.
  test::SmallServer server_;
};

class MonthTest : public test::RealCoreTest {
 protected:
  // Download stands after Apps and so is destroyed before the app that it runs through. Pieces
  // starts at zero with each new client record and counts whole pieces, not bytes.
  struct Person {
    std::string Email;
    json::object Inbound;
    std::list<test::ClientApp> Apps = {};  // the latest knows the way; earlier ones may still download
    std::optional<test::SlowDownload> Download = {};
    std::int64_t Pieces = 0;  // what is to be paid for

    // Replaces the download that was there, if any, with one through the latest app.
    void Begin() { Download.emplace(Apps.back().StartDownload()); }
  };

  std::size_t draw(std::size_t count) {
    // The count must not be zero, since count - 1 would wrap around to the largest number. draw(3)
    // gives 0, 1 or 2.
    return std::uniform_int_distribution<std::size_t>(0, count - 1)(dice_);
  }

  // Over the others, the connections end with the inbound's port.
  static bool isOverTcp(const json::object& inbound) {
    const std::string_view protocol = FindText(inbound, "protocol");
    // Hysteria and WireGuard are over UDP by themselves. For the others the network decides, so
    // VLESS with kcp counts as UDP too.
    return protocol != "hysteria" && protocol != "wireguard" &&
           FindText(inbound.at("streamSettings"), "network") != "kcp";
  }

  json::object wayOf(const json::object& inbound, const std::string& email) {
    json::object outbound = OutboundOf(inbound, email);
    if (!isOverTcp(inbound)) return outbound;
    const std::int64_t port = inbound.at("port").as_int64();
    // Makes a Router only for a port that has none yet; people on the same inbound share it.
    // Routers stay until the test ends, so an app with an earlier port keeps its way.
    outbound.at("settings").as_object()["port"] = routers_.try_emplace(port, port).first->second.Port();
    return outbound;
  }

  // Returns nullopt if all names are taken.
  std::optional<std::string> freeName() {
    // Six names mean six people at most. They are tried in a fixed order, so a name given back is
    // soon used again.
    for (const char* name : {"ann", "bob", "cid", "dan", "eve", "fay"})
      if (std::ranges::find(people_, name, &Person::Email) == people_.end()) return name;
    return std::nullopt;
  }

  Person& somebody() {
    // people_ must not be empty. As it is a list, the reference stays good while others come and
    // go.
    return *std::next(people_.begin(), static_cast<std::ptrdiff_t>(draw(people_.size())));
  }

  void join(const std::string& name, const json::object& inbound) {
    note("{} joins {}", name, inbound.at("tag").as_string().c_str());
    Person& person = people_.emplace_back(name, inbound);
    AddClient(inbound, name);
    // Only after AddClient, because the outbound is made from the client that the panel has for
    // this name.
    person.Apps.emplace_back(wayOf(inbound, name));
    person.Begin();
  }

  void join() {
    if (const auto name = freeName()) join(*name, inbounds_[draw(inbounds_.size())]);
  }

  void leave() {
    Person& person = somebody();
    note("{} is deleted", person.Email);
    Do("/clients/del/" + person.Email);
    // Needs the download, so it comes before the person is removed.
    EXPECT_TRUE(isCutOff(person)) << story_;
    people_.remove_if([&](const Person& one) { return &one == &person; });
  }

  // The new one pays for nothing that the old one still has open.
  void succeed() {
    // Moving leaves an empty Apps behind, and by that the next removal finds the entry, as
    // everybody else has at least one app. The old download lives on in former.
    Person former = std::move(somebody());
    note("{} is deleted, and another gets the name", former.Email);
    people_.remove_if([&](const Person& one) { return one.Apps.empty(); });
    Do("/clients/del/" + former.Email);
    join(former.Email, inbounds_[draw(inbounds_.size())]);
    // Checked only now, so that the successor has begun while the former download was still open.
    EXPECT_TRUE(isCutOff(former)) << story_;
  }

  void comeBack() {
    Person& person = somebody();
    note("{} is deleted, and comes back with his password", person.Email);
    json::object fields;
    // Read anew, as the copy in Person was made before the client was added and may lack the
    // credentials.
    const json::object inbound = Stored(person.Inbound);
    for (const json::value& client : Elements(inbound.at("settings"), "clients"))
      if (FindText(client, "email") == person.Email)
        for (const char* key : {"id", "password", "auth", "privateKey", "publicKey", "preSharedKey"})
          if (const json::value* value = FindMember(client, key)) fields[key] = *value;
    Do("/clients/del/" + person.Email);
    AddClient(person.Inbound, person.Email, fields);
    // The new record starts counting at zero. With the same credentials the old download may go on
    // or break; both are accepted, and the byte fetched to find out vanishes in the division in
    // checkBills.
    person.Pieces = 0;
    if (!person.Download->Fetch(1)) person.Begin();
  }

  void rename() {
    Person& person = somebody();
    const auto name = freeName();
    if (!name) return;
    note("{} becomes {}", person.Email, *name);
    Do("/clients/update/" + person.Email, {{"email", *name}, {"enable", true}});
    // Neither Download nor Pieces changes: the connection has to survive, and what was moved under
    // the old name stays on the bill.
    person.Email = *name;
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
    // The update sends the whole inbound, so it starts from the stored one; the copy in inbounds_
    // may lack clients who have joined since.
    json::object edited = Stored(inbound);
    note("{} gets another port", edited.at("tag").as_string().c_str());
    edited["port"] = test::FreePort();
    Do(fmt::format("/inbounds/update/{}", inbound.at("id").as_int64()), edited);
    const json::object before = std::exchange(inbound, Stored(inbound));
    for (Person& person : people_) {
      if (person.Inbound.at("id") != inbound.at("id")) continue;
      person.Inbound = inbound;
      // The earlier app is kept, since over TCP its download goes on after the port has changed.
      // Only the next Begin uses the new one.
      person.Apps.emplace_back(wayOf(inbound, person.Email));
      if (!isOverTcp(inbound)) person.Begin();
    }
  }

  // Another inbound gets its port, and with it its tag.
  void replaceInbound() {
    json::object& inbound = inbounds_[draw(inbounds_.size())];
    note("{} is deleted and made anew", inbound.at("tag").as_string().c_str());
    Do(fmt::format("/inbounds/del/{}", inbound.at("id").as_int64()));
    for (Person& person : people_)
      if (person.Inbound.at("id") == inbound.at("id")) {
        EXPECT_TRUE(isCutOff(person)) << story_;
        Do("/clients/del/" + person.Email);
      }
    // Must come before inbound is overwritten below, as it compares with the id of the deleted
    // one.
    people_.remove_if([&](const Person& person) { return person.Inbound.at("id") == inbound.at("id"); });
    json::object anew = inbound;
    // After moveInbound the copy may hold clients, and they must not come back with the new
    // inbound.
    anew.at("settings").as_object()["clients"] = json::array();
    inbound = Stored(Do("/inbounds/add", anew).as_object());
  }

  // Whoever is served goes on with his download.
  void download() {
    for (Person& person : people_) {
      EXPECT_TRUE(person.Download->Fetch(piece)) << person.Email << "'s download has broken\n" << story_;
      ++person.Pieces;
    }
  }

  static bool isCutOff(Person& person) {
    const auto deadline = std::chrono::steady_clock::now() + 10s;
    while (std::chrono::steady_clock::now() < deadline)
      if (!person.Download->Fetch(1, 1s)) return true;
    return false;
  }

  void checkBills() {
    wiring::Wings& wings = Panel().Panel->Wings;
    // Brings the core's counters into the database before the rows are read.
    wings.Traffic.CoreTraffic.Run();
    for (const Person& person : people_) {
      const auto row = db::First<ClientTraffic>(wings.Storage.Database, "WHERE email = ?", person.Email);
      // The division drops headers and single bytes: 3 pieces are 3145728 bytes, and 3200000 still
      // give 3. One byte too few would give 2, and a whole piece of somebody else's one too many.
      EXPECT_EQ(row.value().Down / static_cast<std::int64_t>(piece), person.Pieces) << person.Email << "\n"
                                                                                    << story_;
    }
  }

  template <class... Args>
  void note(fmt::format_string<Args...> step, Args&&... args) {
    story_ += fmt::format(step, std::forward<Args>(args)...) + "\n";
  }

  // A fixed seed, so that a failure can be met again with the same deeds.
  std::mt19937 dice_{2};
  std::vector<json::object> inbounds_;
  // Declared before people_, so the apps and their downloads are gone before the routers they run
  // through.
  std::map<std::int64_t, Router> routers_;  // by the inbound's port
  std::list<Person> people_;
  std::string story_;
};

TEST_P(MonthTest, EveryByteIsWithTheOneWhoMovedIt) {
  inbounds_ = {AddInbound("vless"),
               AddInbound("vmess"),
               AddInbound("trojan", Tls()),
               AddInbound("shadowsocks"),
               AddInbound("hysteria"),
               AddInbound("wireguard"),
               AddInbound("vless", {{"network", "kcp"}})};
  const auto process = CoreProcess();
  // Joining and renaming stand here twice, which gives each of them 2 chances in 10.
  const std::function<void()> deeds[] = {[this] { join(); },        [this] { join(); },
                                         [this] { leave(); },       [this] { succeed(); },
                                         [this] { comeBack(); },    [this] { rename(); },
                                         [this] { rename(); },      [this] { disableForAWhile(); },
                                         [this] { moveInbound(); }, [this] { replaceInbound(); }};
  for (int day = 0; day < 30 && !HasFailure(); ++day) {
    while (people_.size() < 3) join();
    // somebody() has people to draw from, as the line before fills them up to three.
    deeds[draw(std::size(deeds))]();
    download();
    // On two days of three nothing is compared, so traffic from before and after several deeds
    // meets in one check.
    if (draw(3) == 0) checkBills();
  }
  EXPECT_EQ(CoreProcess(), process) << "a restart would have broken everybody's downloads\n" << story_;
  checkBills();
}

TEST_WITH_REAL_CORE(MonthTest);

}  // namespace
