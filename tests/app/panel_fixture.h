// Whole panels in this process, reached over HTTP. Several of them make a master and its nodes.
//
//   class LoginTest : public test::PanelTest {};
//   TEST_P(LoginTest, ...) { test::RunningPanel& master = StartPanel(); master.Get("/setting/all"); }
//   TEST_ON_BOTH_ENGINES(LoginTest);
#pragma once

#include "app/panel.h"
#include "support/database_fixture.h"
#include "support/http_client.h"

namespace test {

// Gives the core's API and metrics ports that no other core on this machine has.
void FreeCorePorts(wiring::Storage& storage);

struct RunningPanel {
  // Without a clock it has that of the machine.
  explicit RunningPanel(std::map<std::string, std::string> variables, const Clock& clock = {});

  // Calls the API with an admin token and returns the envelope.
  json::object Get(const std::string& path) const;

  // Like Get, with the method POST and a JSON body.
  json::object Post(const std::string& path, const json::object& body) const;

  // Adds the client "ann" on a VLESS inbound. Her subscription has the id "key". A `limitHwid` of 0 lets any
  // app fetch it.
  void AddAnn(int limitHwid = 0) const;

  ::Environment Environment;
  std::unique_ptr<app::Panel> Panel;
  std::uint16_t Port;
  std::uint16_t SubPort;  // of the subscription server
  std::string Authorization;  // header of an admin token
};

class PanelTest : public DatabaseTest {
 protected:
  void TearDown() override;

  // Returns the variables of a panel on this engine that shares no database with other tests, as backups need
  // it: an archive holds a whole PostgreSQL database, not just one schema.
  std::map<std::string, std::string> On(Engine engine);

  RunningPanel& StartPanel() { return StartPanel(FreshVariables()); }
  RunningPanel& StartPanel(std::map<std::string, std::string> variables, const Clock& clock = {}) {
    return *panels_.emplace_back(std::make_unique<RunningPanel>(std::move(variables), clock));
  }

 private:
  std::vector<std::unique_ptr<RunningPanel>> panels_;
  std::vector<std::string> databases_;
};

}  // namespace test
