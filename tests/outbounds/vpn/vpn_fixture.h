// Tests of the services for VPN providers, with a database and the stand-ins.
#pragma once

#include <gmock/gmock.h>

#include "base/json/json.h"
#include "outbounds/vpn/providers_fixture.h"
#include "store/panel/settings.h"
#include "support/store_fixture.h"

namespace test {

class VpnTest : public StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    if (!IsSkipped()) settings_.emplace(Database(), Writer(), Sealing, Environment());
  }

  store::Settings& Settings() { return *settings_; }

  // The row as the database has it.
  std::string Row(const std::string& key) {
    const auto rows = Database().Query<std::string>("SELECT value FROM settings WHERE key = ?", key).value();
    return rows.empty() ? "" : rows.front();
  }

  const Codec Sealing{"k", {{"k", std::string(32, 'k')}}};
  const net::HttpClient Http;
  Providers Provider;

 private:
  std::optional<store::Settings> settings_;
};

}  // namespace test
