#include "api/api_fixture.h"

#include "api/mount.h"
#include "base/hash.h"
#include "db/record.h"

namespace test {
namespace {

const Codec plain;

const web::Languages& languages() {
  static const web::Languages loaded = web::Languages::Load().value();
  return loaded;
}

}  // namespace

ApiParts::ApiParts(db::Database& database, store::Writer& writer, const Clock& clock,
                   const std::string& folder)
    : Settings(database, writer, plain, Environment()),
      SettingsPage(database, writer, Settings, {}),
      Users(database, writer, Settings, clock, nullptr),
      ApiTokens(database, writer, clock),
      Variables({{"TOLVI_DB_FOLDER", folder}, {"TOLVI_BIN_FOLDER", folder}, {"TOLVI_LOG_FOLDER", folder}}),
      Loader(core::Loader::Create(Variables)),
      CoreConfig({database, Settings}, {.CoreLoader = *Loader, .LogFolder = folder}),
      Xray(Variables, *Loader, Relays,
           {.GetXrayConfig = [this]() -> Result<core::Config> {
              ++CoreBuilds;
              return Fail("no configuration");
            },
            .RestartXrayOnClientDisable = [] { return true; },
            .Crashed = [](const Error&) {}}),
      Template(Settings, {.CoreLoader = *Loader, .CoreVersion = [this] { return Xray.GetXrayVersion(); }}),
      Geodata(folder),
      Monitor({Variables, database, Settings, Xray, Http}, clock),
      Documents(
          Http, [] { return ""; }, clock),
      PanelUpdate(Settings, Documents, clock,
                  {.Version = "1.0.0", .StatusFile = folder + "update-status.json"}),
      Tombstones(clock),
      Tables(Tombstones),
      InboundClients(database, writer, Settings, Tables, Runtime, Locks, {}, clock),
      Directory(database, writer, InboundClients, Tombstones, clock),
      BulkClients(database, writer, InboundClients, Tombstones, clock),
      ClientResets(database, writer, InboundClients, BulkClients, {}),
      ClientTransfer(database, writer, BulkClients, Tombstones),
      Devices(database, clock),
      Inbounds({database, writer, Settings, Tables, Template, Runtime, Locks}, {}, clock),
      Sessions("secret", std::chrono::hours(1), clock),
      Hub(clock),
      Services{.Environment = Variables,
               .Database = database,
               .Writer = writer,
               .Settings = Settings,
               .SettingsPage = SettingsPage,
               .Users = Users,
               .ApiTokens = ApiTokens,
               .CoreConfig = CoreConfig,
               .Xray = Xray,
               .Template = Template,
               .Geodata = Geodata,
               .Monitor = Monitor,
               .PanelUpdate = PanelUpdate,
               .Runtime = Runtime,
               .Inbounds = Inbounds,
               .Clients = Directory,
               .BulkClients = BulkClients,
               .ClientResets = ClientResets,
               .ClientTransfer = ClientTransfer,
               .Devices = Devices,
               .Languages = languages(),
               .Sessions = Sessions,
               .Hub = Hub,
               .Now = clock} {
  api::Mount(Router, Services);
}

void ApiTest::SetUp() {
  StoreTest::SetUp();
  if (IsSkipped()) return;
  parts_.emplace(Database(), Writer(), TestClock(), folder_ / "");
  ASSERT_TRUE(db::Insert(Database(), User{.Username = "ann", .Password = HashPassword("right").value()}));
  token_ = parts_->ApiTokens.Create("test", "admin", 0)->Token;
}

void ApiTest::TearDown() {
  parts_.reset();
  StoreTest::TearDown();
}

web::Response ApiTest::Send(web::Request request) { return parts_->Router.Handle(request); }

json::object ApiTest::Post(const std::string& path, const json::value& body) {
  return call("POST", path, CompactJson(body));
}

json::object ApiTest::Get(const std::string& path) { return call("GET", path, ""); }

json::object ApiTest::call(const char* method, const std::string& path, std::string body) {
  const web::Response response =
      Send({.Method = method,
            .Target = "/panel/api" + path,
            .Headers = {{"Authorization", "Bearer " + token_}, {"Content-Type", "application/json"}},
            .Body = std::move(body)});
  EXPECT_EQ(response.Status, 200) << path;
  if (response.AfterSending) response.AfterSending();
  return ParseJsonObject(response.Body).value_or(json::object());
}

}  // namespace test
