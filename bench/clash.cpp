// A Clash profile beside the plain links of the same subscription, each from the database to the finished
// body.
#include "store/schema/tables.h"
#include "subscription/clash/document.h"
#include "subscription/links/list.h"
#include "support/recording_runtime.h"
#include "table.h"
#include "wiring/wings.h"
#include "wiring/wiring_fixture.h"

namespace {

using bench::Check;

using namespace subscription;

// A single fetch is short, so each measured call makes 200 of them.
constexpr int fetches = 200;
constexpr const char* source = "https://example.org/rules.yaml";

// Three transports, each for an inbound of its own, so that the one subscription holds several
// unlike entries.
constexpr const char* streams[] = {
    R"({"network": "tcp", "security": "reality", "realitySettings": {"serverNames": ["example.org"],
        "shortIds": ["0123"], "settings": {"publicKey": "hSDwCYkwp1R0i33ctD73Wg2_Og0mOBr066SpjqqbTmo"}}})",
    R"({"network": "ws", "wsSettings": {"path": "/ws", "host": "example.org"}})",
    R"({"network": "xhttp", "xhttpSettings": {"path": "/x", "mode": "auto", "xPaddingBytes": "100-1000"}})"};

// The inbounds come first, because the client is created with the list of their ids. It is
// attached to all three, and its SubID "sub" is what `fetchMany` asks for.
void addSubscription(wiring::Wings& wings) {
  std::vector<std::int64_t> ids;
  for (const char* stream : streams) {
    // The number of ids so far keeps the ports apart: 1001, 1002, 1003.
    Inbound inbound{.Enable = true,
                    .Port = 1001 + std::ssize(ids),
                    .Protocol = "vless",
                    .Settings = {R"({"clients": [], "decryption": "none"})"},
                    .StreamSettings = {stream}};
    ids.push_back(Check(wings.Changes.Inbounds.AddInbound(std::move(inbound), changes::Sender::Panel)).Id);
  }
  Check(wings.Changes.Directory.Create(
      {.Client = {.Email = "ann", .Enable = true, .SubID = "sub"}, .InboundIds = ids}));
}

// `write` returns the body of one fetch.
std::size_t fetchMany(const Collector& collector, Format format, const auto& write) {
  std::size_t bytes = 0;
  for (int fetch = 0; fetch < fetches; ++fetch) {
    // Collected anew for each fetch, both because the read from the database is part of the cost
    // and because `write` gets the content by a reference through which it may change it.
    Content content = Check(collector.Collect({"sub", "example.org", format}));
    bytes += write(content).size();
  }
  return bytes;
}

bool compare(wiring::Wings& wings, int rules) {
  // One rule is there even when `rules` is 0, so the list is never empty.
  std::string document = "rules:\n  - GEOIP,private,DIRECT\n";
  for (int rule = 0; rule < rules; ++rule)
    document += fmt::format("  - DOMAIN-SUFFIX,site{}.example,DIRECT\n", rule);
  // Answers every request with the document, without a network. It holds `document` by reference,
  // which therefore has to outlive the resolver.
  const auto send = [&](const Context&, net::Request) {
    return net::Response{.Status = 200, .Body = document};
  };
  RemoteRoutingResolver resolver(wings.Storage.Settings, send, SystemClock);
  // All three comparisons share one database, so the number of rules in the query string gives
  // each a source of its own, such as rules.yaml?5000.
  const std::string url = fmt::format("{}?{}", source, rules);  // not that of the stored value
  // Loads the rules before the measurement, so the download isn't part of it. The URL must be the
  // same as the one that the service gets below.
  Check(resolver.RefreshSource({}, RemoteRoutingKind::Clash, url));
  // With 0 rules routing is off, which measures the profile alone.
  const SubClashService clash(resolver, {.EnableRouting = rules > 0, .ClashRules = url});

  const auto profile = [&](Content& content) { return Check(clash.GetClash(content)).Body; };
  const auto links = [](Content& content) { return PlainBody(ListLinks(content).value()); };
  const Collector& collector = wings.Subscriptions.Collector;
  // Both sides collect the same subscription equally often and differ in the format and the
  // writer. The limit of 3 is the same for any number of rules.
  return bench::AtMost(
      fmt::format("a Clash profile with {} remote rules, beside plain links", rules), 3,
      [&] { return fetchMany(collector, Format::Clash, profile); },
      [&] { return fetchMany(collector, Format::Links, links); });
}

int measure() {
  const test::TemporaryFolder folder;
  const Environment environment = test::EnvironmentIn(folder.Path());
  wiring::Storage storage(environment, Codec(), db::Sqlite(folder / "panel.db"), SystemClock);
  Check(store::PrepareSchema(storage.Database));
  test::RecordingRouter router;
  wiring::Wings wings(storage, {}, &router);
  addSubscription(wings);

  bool holds = true;
  // `&=` doesn't stop at a failure, so all three sizes are measured and printed.
  for (const int rules : {0, 5000, 45'000}) holds &= compare(wings, rules);  // the last is almost 2 MiB
  return holds ? 0 : 1;
}

}  // namespace

int main() { return bench::OnAWorker(measure); }
