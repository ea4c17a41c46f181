// Fetches per second from the subscription server of a whole panel: beside nginx, which sends the same bytes
// from a file; with many clients beside few; and the other formats beside plain links. Needs nginx and wrk.
#include "app/panel.h"
#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "base/secrets/wireguard_keys.h"
#include "db/record.h"
#include "load.h"
#include "store/traffic/rows.h"
#include "support/http_client.h"
#include "support/ports.h"
#include "table.h"
#include "wiring/wiring_fixture.h"

namespace {

using bench::Check;

// Runs two whole panels in this process, one with 50 clients for each protocol and one with
// 50,000, and an nginx beside them. main pairs the URLs into cases, measures each distinct URL
// once a round and keeps its best rate. Only then does it divide the rates of each pair and print
// the rows. The panels' URLs come from WarmUrl, so the measured fetches find a filled cache.
constexpr int rounds = 3;
constexpr int few = 50, many = 50'000;

// Panel makes one VLESS inbound of each entry, so their number decides how many links a VLESS
// subscription holds.
constexpr const char* streams[] = {
    R"({"network": "tcp", "security": "reality", "realitySettings": {"serverNames": ["example.org"],
        "shortIds": ["0123"], "settings": {"publicKey": "hSDwCYkwp1R0i33ctD73Wg2_Og0mOBr066SpjqqbTmo"}}})",
    R"({"network": "ws", "wsSettings": {"path": "/ws", "host": "example.org"}})",
    R"({"network": "xhttp", "xhttpSettings": {"path": "/x", "mode": "auto", "xPaddingBytes": "100-1000"}})"};

std::vector<Client> clientsOf(const std::string& protocol, int count) {
  std::vector<Client> clients;
  for (int i = 0; i < count; ++i)
    clients.push_back({.ID = NewUuid(),
                       .PrivateKey = Base64Encode(RandomBytes(32)),
                       .AllowedIPs = {fmt::format("10.0.{}.{}/32", i / 250, i % 250 + 2)},
                       .Email = fmt::format("{}{}@example.org", protocol, i),
                       .TotalGB = 107'374'182'400,
                       .ExpiryTime = 1'893'456'000'000,
                       .Enable = true,
                       .SubID = fmt::format("{}{}", protocol, i)});
  return clients;
}

// A panel without a core. Its subscription "vless7" has three links, and "wireguard7" one.
class Panel {
 public:
  // Stores the settings and all inbounds before Start, so the panel comes up with its ports and
  // clients in place.
  explicit Panel(int clients) {
    Check(panel_->Wings.Storage.Settings.SetAll({{"webListen", "127.0.0.1"},
                                                 {"webPort", std::to_string(test::FreePort())},
                                                 {"subListen", "127.0.0.1"},
                                                 {"subPort", std::to_string(port_)},
                                                 {"subJsonEnable", "true"},
                                                 {"subClashEnable", "true"}}));
    // Made once and given to all three inbounds. The shared subscription ID is what joins their
    // links in one subscription; a new list for each would also bring new random IDs.
    const std::vector<Client> vless = clientsOf("vless", clients);
    for (const char* stream : streams) add("vless", {{"decryption", "none"}}, stream, vless);
    add("wireguard", {{"secretKey", GenerateWireguardKeypair().PrivateKey}}, "{}",
        clientsOf("wireguard", clients));
    Check(panel_->Start());
  }

  std::string Body(const std::string& path) const { return test::Ask(port_, "GET " + path).Body; }

  // The first fetch fills the cache.
  std::string WarmUrl(const std::string& path) const {
    Body(path);
    return fmt::format("http://127.0.0.1:{}{}", port_, path);
  }

 private:
  // Takes the settings by value, since it adds the client list to them. The inbound, its client
  // statistics and the tables derived from its settings are written in a single Run of the writer.
  void add(const std::string& protocol, json::object settings, const char* stream,
           const std::vector<Client>& clients) {
    settings["clients"] = ParseJson(ToJson(clients).Text).value();
    // The counter gives each inbound a port of its own: 1001 to 1003 for VLESS and 1004 for
    // WireGuard.
    const Inbound inbound{.Enable = true,
                          .Port = 1001 + inbounds_++,
                          .Protocol = protocol,
                          .Settings = {WrittenJson(settings)},
                          .StreamSettings = {stream},
                          .Tag = NewUuid()};
    Check(panel_->Wings.Storage.Writer.Run([&](store::Write& write) -> Result<void> {
      // The insert comes first because the two calls after it need the new row's ID. If a step
      // fails, TRY returns its error, and Check then ends the program.
      const std::int64_t id = TRY(db::Insert(write, inbound));
      TRY(store::AddClientStats(write, id, clients));
      return panel_->Wings.Changes.Tables.SyncInbound(write, id,
                                                      TRY(SettingsDocument::Parse(inbound.Settings.Text)));
    }));
  }

  // Members are made in this order and destroyed in reverse: the environment needs the folder's
  // path, the panel needs the environment, and the panel is gone before its folder.
  const test::TemporaryFolder folder_;
  const Environment environment_ = test::EnvironmentIn(folder_.Path());
  const std::unique_ptr<app::Panel> panel_ = Check(app::Panel::Open(environment_, {}));
  const std::uint16_t port_ = static_cast<std::uint16_t>(test::FreePort());
  int inbounds_ = 0;
};

}  // namespace

int main() {
  const PrivateFolder folder = Check(PrivateFolder::Create());
  logger::SetLevel(logger::Level::Error);
  logger::OpenFile(folder.Path());
  const Panel small(few), large(many);
  Check(WriteFile(folder.Path() + "/links", small.Body("/sub/vless7")));
  const auto nginxPort = static_cast<std::uint16_t>(test::FreePort());
  const bench::Nginx nginx(folder.Path(), nginxPort);

  const std::string links = small.WarmUrl("/sub/vless7");
  // Least is the smallest accepted rate of Subject divided by that of Yardstick. With 0.8, a
  // yardstick of 10,000 fetches a second demands 8,000 from the subject.
  const struct {
    const char* Name;
    double Least;
    std::string Subject, Yardstick;
  } cases[] = {
      {"a fetch of three links, beside nginx", 0.1, links,
       fmt::format("http://127.0.0.1:{}/links", nginxPort)},
      {"a fetch with 50,000 clients, beside 50", 0.8, large.WarmUrl("/sub/vless7"), links},
      {"a fetch with 50,000 WireGuard clients, beside 50", 0.8, large.WarmUrl("/sub/wireguard7"),
       small.WarmUrl("/sub/wireguard7")},
      {"a fetch of a Clash profile, beside plain links", 0.33, small.WarmUrl("/clash/vless7"), links},
      {"a fetch of Xray configurations, beside plain links", 0.33, small.WarmUrl("/json/vless7"), links},
  };
  // Several cases share a URL: `links` is the subject of one and the yardstick of three. Keyed by
  // URL, the five cases need only seven measurements a round.
  std::map<std::string, double> rates;  // the best, by URL
  for (const auto& one : cases) rates[one.Subject] = rates[one.Yardstick] = 0;
  // The rounds are the outer loop, so the three runs of a URL lie apart in time and a short
  // disturbance is less likely to hit them all.
  for (int round = 0; round < rounds; ++round)
    for (auto& [url, rate] : rates) rate = std::max(rate, bench::RequestsPerSecond(url, "User-Agent: bench"));

  bool holds = true;
  for (const auto& one : cases)
    holds &= bench::Row(one.Name, rates[one.Subject] / rates[one.Yardstick], bench::Bound::Least, one.Least,
                        fmt::format("{:.0f}/s against {:.0f}", rates[one.Subject], rates[one.Yardstick]));
  return holds ? 0 : 1;
}
