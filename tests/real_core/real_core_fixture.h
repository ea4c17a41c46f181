// A whole panel with the real core, for roads on which only real traffic tells the truth. The tests skip
// unless TEST_REAL_CORE names a core's executable, with geoip.dat and geosite.dat beside it.
//
//   class QuotaTest : public test::RealCoreTest {};
//   TEST_P(QuotaTest, ...) {
//     const json::object inbound = AddInbound("vless", Tls("ws"));
//     const test::ClientApp ann(AddClient(inbound, "ann"));
//     const test::SlowDownload download = ann.StartDownload();
//     Do("/clients/bulkDisable", {{"emails", {"ann"}}});
//     Reconcile();
//     EXPECT_FALSE(download.IsAlive());
//   }
//   TEST_WITH_REAL_CORE(QuotaTest);
#pragma once

#include <list>

#include <gmock/gmock.h>

#include "app/panel_fixture.h"
#include "net/certificates.h"
#include "real_core/traffic.h"

namespace test {

class RealCoreTest : public PanelTest {
 protected:
  // Starts the panel. Its template sends all traffic of clients to loopback.
  void SetUp() override;

  RunningPanel& Panel() { return *panel_; }

  // Posts to the API and returns the answer's "obj". Fails the test unless the call succeeds.
  json::value Do(const std::string& path, const json::object& body = {});

  // Returns stream settings with a self-signed certificate, which is in the bin folder as "cert.pem".
  json::object Tls(const std::string& network = "tcp");

  // Returns stream settings for REALITY, with new keys and a target on loopback.
  json::object Reality(const std::string& network = "tcp");

  // Adds an enabled inbound on a free port of loopback, and returns it as stored. What `stream` and
  // `settings` lack for the protocol to work is filled in; Shadowsocks gets a 2022 method.
  json::object AddInbound(const std::string& protocol, json::object stream = {}, json::object settings = {});

  // Adds a client with these further fields, and returns OutboundOf it.
  json::object AddClient(const json::object& inbound, const std::string& email, json::object fields = {});

  // Returns the outbound with which an app connects as this client to the inbound as it is stored now.
  json::object OutboundOf(const json::object& inbound, const std::string& email);

  // Returns the inbound as it is stored now.
  json::object Stored(const json::object& inbound);

  // Saves the template with another rule: what comes through the inbound with this tag leaves by the outbound
  // "vpn", or for `way` "balancerTag" by a balancer that has only that.
  void LeadToVpn(std::string_view tag, const char* way = "outboundTag");

  // Returns how much clients have downloaded through the outbound.
  std::int64_t DownloadedBy(std::string_view outbound);

  // Brings the core in sync with what is stored, as the job that pays what is owed to it does.
  void Reconcile();

  // Whether the download stops before long. What was on its way may still arrive.
  static bool Ends(const SlowDownload& download);

  // Ends the panel with its core, and starts it again on the same data.
  void RestartPanel();

  // Returns the core's current process. Another one means that the core was restarted.
  std::shared_ptr<core::Process> CoreProcess() { return panel_->Panel->Wings.Core.Xray.CurrentProcess(); }

  // The certificate that Tls uses.
  const net::KeyPair& Certificate() const { return certificate_; }

  std::string BinFolder() const { return panel_->Environment.GetBinFolderPath(); }

 private:
  json::object clientStream(const json::object& inbound) const;

  RunningPanel* panel_ = nullptr;
  net::KeyPair certificate_;
  std::list<OtherCore> realityTargets_;
};

}  // namespace test

// The database engine makes no difference to the core.
#define TEST_WITH_REAL_CORE(fixture)                                         \
  INSTANTIATE_TEST_SUITE_P(, fixture, testing::Values(test::Engine::Sqlite), \
                           [](const auto&) { return "Sqlite"; })
