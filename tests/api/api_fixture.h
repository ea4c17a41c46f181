// Calls of the API without a network:
//
//   class SettingsApiTest : public test::ApiTest {};
//   TEST_P(SettingsApiTest, ...) { EXPECT_EQ(Post("/setting/restartPanel")["success"], true); }
#pragma once

#include "api/frame/hub.h"
#include "api/frame/repeats.h"
#include "api/frame/services.h"
#include "support/recording_runtime.h"
#include "web/languages.h"
#include "web/router.h"
#include "web/sessions.h"
#include "wiring/notify.h"
#include "wiring/wiring_fixture.h"

namespace test {

// The panel's wings behind the API's router. Committed changes end in `Runtime`, which records them.
struct WiredApi {
  explicit WiredApi(wiring::Storage& storage, wiring::Wings::Hooks hooks = {});

  RecordingRouter Runtime;
  wiring::Wings Wings;
  notify::Outbox Outbox;
  notify::telegram::BotMemory TelegramMemory;
  notify::ReportNotes DiscordReport;
  wiring::Notify Notify;
  web::Sessions Sessions;
  api::Hub Hub;
  api::Repeats Repeats;
  api::Services Services;
  web::Router Router;
};

class ApiTest : public WiringTest {
 protected:
  void SetUp() override;
  void TearDown() override;

  // The hooks that the wings are built with. WiredApi sets NotifyPages itself.
  virtual wiring::Wings::Hooks Hooks() { return {}; }

  // Sends a request with an admin token and returns the envelope. The panel's user is "ann", with the
  // password "right".
  json::object Post(const std::string& path, const json::value& body = json::object());

  // Like Post, with the method GET.
  json::object Get(const std::string& path);

  // Sends any body with an admin token. Checks of the response only that it is as the API's description says,
  // as the functions above do, too.
  web::Response SendAsAdmin(const char* method, const std::string& path, const char* type, std::string body);

  // Answers the request as it is, without adding a token.
  web::Response Send(web::Request request) { return Handle(request); }
  web::Response Handle(web::Request& request);

  api::Services& Panel() { return api_->Services; }
  RecordingRouter& Runtime() { return api_->Runtime; }

 private:
  json::object call(const char* method, const std::string& path, std::string body);

  std::optional<WiredApi> api_;
  std::string token_;
};

}  // namespace test
