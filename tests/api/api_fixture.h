// Calls of the API without a network:
//
//   class SettingsApiTest : public test::ApiTest {};
//   TEST_P(SettingsApiTest, ...) { EXPECT_EQ(Post("/setting/restartPanel")["success"], true); }
#pragma once

#include "api/frame/services.h"
#include "changes/clients/directory.h"
#include "changes/clients/resets.h"
#include "changes/clients/transfer.h"
#include "changes/inbounds/inbounds.h"
#include "core/assembly/builder.h"
#include "core/geodata/store.h"
#include "core/service.h"
#include "core/template/template.h"
#include "host/monitor.h"
#include "host/panel_update.h"
#include "store/clients/devices.h"
#include "store/panel/api_tokens.h"
#include "store/panel/settings_page.h"
#include "store/panel/users.h"
#include "support/recording_runtime.h"
#include "support/store_fixture.h"
#include "support/temporary_folder.h"
#include "web/hub.h"
#include "web/languages.h"
#include "web/router.h"
#include "web/sessions.h"

namespace test {

// All that the API needs, without the parts that work behind it.
struct ApiParts {
  ApiParts(db::Database& database, store::Writer& writer, const Clock& clock, const std::string& folder);

  store::Settings Settings;
  store::SettingsPage SettingsPage;
  store::Users Users;
  store::ApiTokens ApiTokens;

  // A core that can't start, as there is no program.
  const Environment Variables;
  const std::unique_ptr<core::Loader> Loader;
  core::TuicRelays Relays;
  std::atomic<int> CoreBuilds = 0;  // how often its configuration was asked for
  const core::Builder CoreConfig;
  core::XrayService Xray;
  core::Template Template;
  core::GeodataStore Geodata;
  RecordingRouter Runtime;

  const net::HttpClient Http;
  host::Monitor Monitor;
  host::RemoteDocuments Documents;
  host::PanelUpdate PanelUpdate;

  store::ClientTombstones Tombstones;
  store::ClientTables Tables;
  changes::InboundLocks Locks;
  changes::InboundClients InboundClients;
  changes::Directory Directory;
  changes::BulkClients BulkClients;
  changes::ClientResets ClientResets;
  changes::ClientTransfer ClientTransfer;
  store::Devices Devices;
  changes::Inbounds Inbounds;

  web::Sessions Sessions;
  web::Hub Hub;
  api::Services Services;
  web::Router Router;
};

class ApiTest : public StoreTest {
 protected:
  void SetUp() override;
  void TearDown() override;

  // As the panel's user "ann" with the password "right", who shows an admin token. Answers the envelope.
  json::object Post(const std::string& path, const json::value& body = json::object());
  json::object Get(const std::string& path);

  // Any request, with nothing but what it holds.
  web::Response Send(web::Request request);

  api::Services& Panel() { return parts_->Services; }
  store::Settings& Settings() { return parts_->Settings; }
  ApiParts& Parts() { return *parts_; }

 private:
  json::object call(const char* method, const std::string& path, std::string body);

  TemporaryFolder folder_;
  std::optional<ApiParts> parts_;
  std::string token_;
};

}  // namespace test
