/*
 * Builds the servers, the core and the changes on the test's storage, and gives tests short ways
 * to prepare, change and read inbounds and clients. AddInbound writes its rows directly, past the
 * operations under test, while Add, Update and Remove go through Edit and so through the same
 * locks, plan and write as real changes. The readers look into the database anew at each call, so
 * they show what was stored, not what an operation returned.
 */
#include "changes/changes_fixture.h"

#include "db/record.h"
#include "model/node.h"
#include "store/directory/rows.h"
#include "store/inbounds/rows.h"
#include "store/traffic/rows.h"

namespace test {

void ChangesTest::SetUp() {
  WiringTest::SetUp();
  // A skipped test has no wings; TearDown still works then, as resetting an empty optional does
  // nothing.
  if (IsSkipped()) return;
  servers_.emplace(Storage(), wiring::Servers::Hooks());
  core_.emplace(Storage(), *servers_, wiring::Core::Hooks());
  // Hooks is virtual and is called here, not in a constructor, so the override of a derived test
  // takes effect.
  changes_.emplace(Storage(), *servers_, *core_, Router, Hooks());
}

void ChangesTest::TearDown() {
  // The reverse of SetUp: the changes refer to the core and the servers, and the core to the
  // servers, so the users go first, and all of them before the base takes down what they stand on.
  changes_.reset();
  core_.reset();
  servers_.reset();
  WiringTest::TearDown();
}

changes::Hooks ChangesTest::Hooks() {
  return {.CoreMayLack =
              [this](auto&, changes::Haste haste) {
                ++restarts_;
                // A restart at once counts in both counters, so Restarts includes those of
                // RestartsAtOnce.
                if (haste == changes::Haste::AtOnce) ++restartsAtOnce_;
              },
          .EnforceLimits = [this] { EnforceLimits(); }};
}

Client ChangesTest::Named(const std::string& email) {
  // Keeps 48 bits of the hash, which fill the last twelve hex digits of the UUID. The same email
  // gives the same ID throughout a run, so tests can compare with a fresh Named.
  const auto number = std::hash<std::string>()(email) & 0xffff'ffff'ffff;
  return {.ID = fmt::format("00000000-0000-4000-8000-{:012x}", number),
          .Password = "password of " + email,
          .Auth = "auth of " + email,
          .Email = email,
          .Enable = true,
          .SubID = "sub-" + email};
}

std::int64_t ChangesTest::AddInbound(Inbound inbound, const std::vector<Client>& clients) {
  // Settings that are no JSON object count as empty ones, and clients given in them are replaced
  // by the parameter.
  json::object settings = ParseJsonObject(inbound.Settings.Text).value_or(json::object());
  settings["clients"] = ParseJson(ToJson(clients).Text).value();
  inbound.Settings.Text = WrittenJson(settings);
  inbound.Enable = true;
  const auto id = Writer().Run([&](store::Write& write) -> Result<std::int64_t> {
    const auto ids = TRY(write.Query<std::int64_t>("SELECT COALESCE(MAX(id), 0) + 1 FROM inbounds"));
    // The tag needs its number before the row exists, hence the guess from the largest id: in an
    // empty table that is 0 + 1, which gives "vless-1".
    if (inbound.Tag.empty()) inbound.Tag = fmt::format("{}-{}", inbound.Protocol, ids.at(0));
    const std::int64_t id = TRY(db::Insert(write, inbound));
    TRY(store::AddClientStats(write, id, clients));
    TRY(Tables().SyncInbound(write, id, TRY(SettingsDocument::Parse(inbound.Settings.Text))));
    return id;
  });
  // A failure is reported here, and the test goes on with id 0.
  EXPECT_TRUE(id) << id.error().Text;
  return id.value_or(0);
}

Inbound ChangesTest::StoredInbound(std::int64_t id) {
  return store::GetInbound(Database(), id).value_or(Inbound());
}

std::vector<Client> ChangesTest::stored(std::int64_t inboundId) {
  auto clients = ParseInboundSettingsClients(StoredInbound(inboundId).Settings.Text);
  EXPECT_TRUE(clients) << clients.error().Text;
  return clients ? *std::move(clients) : std::vector<Client>();
}

Client ChangesTest::StoredClient(std::int64_t inboundId, const std::string& email) {
  const std::vector<Client> clients = stored(inboundId);
  const auto client = std::ranges::find(clients, email, &Client::Email);
  if (client != clients.end()) return *client;
  ADD_FAILURE() << "inbound " << inboundId << " has no " << email;
  return {};
}

std::vector<std::string> ChangesTest::EmailsOn(std::int64_t inboundId) {
  std::vector<std::string> emails;
  const std::vector<Client> clients = stored(inboundId);
  for (const Client& client : clients) emails.push_back(client.Email);
  return emails;
}

bool ChangesTest::IsBuried(const std::string& email) {
  const json::object settings{{"clients", json::array{json::object{{"email", email}}}}};
  // The document holds nothing but this email, so if anything is stripped from it, it is this
  // client.
  auto reported = SettingsDocument::Parse(CompactJson(settings)).value();
  return Tombstones().StripTombstonedClients(reported);
}

std::vector<std::int64_t> ChangesTest::InboundsOf(const std::string& email) {
  const auto client = store::GetRecordByEmail(Database(), email);
  if (!client) return {};
  return store::GetInboundIdsForRecord(Database(), client->Id).value();
}

Result<void> ChangesTest::Edit(std::int64_t inboundId,
                               const std::function<Result<void>(changes::ClientsEdit&)>& edit,
                               const store::Writer::Work& begin) {
  // The lock is held until Edit returns, thus over plan, edit and write.
  const auto turn = changes_->ClientLocks.LockClients({});  // nobody else changes the test's clients
  const auto refusals = TRY(changes_->InboundClients.Change(
      turn,
      {.Plan = [&](auto&, auto&) -> Result<changes::InboundIds> { return changes::InboundIds{inboundId}; },
       .Edit = edit,
       .Begin = begin}));
  // Change can succeed and still report inbounds that refused. With one inbound planned, its
  // refusal is the outcome, and a test must see it as an error.
  if (!refusals.empty()) return tl::unexpected(refusals.begin()->second);
  return {};
}

Result<std::vector<std::string>> ChangesTest::Add(std::int64_t inboundId,
                                                  const std::vector<Client>& clients) {
  std::vector<Client> joining;
  const auto edit = [&](changes::ClientsEdit& edit) {
    // Traffic rows and returned emails are taken from this copy, so they follow what the edit put
    // on the inbound.
    joining = clients;
    return AddClients(edit, joining);
  };
  TRY(Edit(inboundId, edit, [&](auto& write) { return store::AddClientStats(write, inboundId, joining); }));
  std::vector<std::string> added;
  for (const Client& client : joining) added.push_back(client.Email);
  return added;
}

Result<void> ChangesTest::Update(std::int64_t inboundId, const std::string& email,
                                 const std::function<Client(const Client& stored)>& next) {
  return Edit(inboundId, [&](changes::ClientsEdit& edit) {
    return UpdateClient(edit, email, [&](const Client& stored) -> Result<Client> {
      Client client = next(stored);
      // Overrides whatever date the test's function returned with the time of this edit.
      client.UpdatedAt = edit.Now;
      return client;
    });
  });
}

Result<void> ChangesTest::Remove(std::int64_t inboundId, const std::vector<std::string>& emails) {
  return Edit(inboundId, [&](changes::ClientsEdit& edit) { return RemoveClients(edit, emails); });
}

std::int64_t ChangesTest::AddNode() {
  return db::Insert(Database(), Node{.Name = "a node", .Status = "online"}).value();
}

bool ChangesTest::IsDirty(std::int64_t nodeId) {
  return Database().Query<bool>("SELECT config_dirty FROM nodes WHERE id = ?", nodeId).value().at(0);
}

}  // namespace test
