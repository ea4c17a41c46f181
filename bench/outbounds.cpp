// Outbound subscriptions: how reading and tagging a list grows with its length, and that a configuration asks
// the core only once about their outbounds.
#include "core/assembly/builder.h"
#include "db/record.h"
#include "model/links/reader.h"
#include "outbounds/subscriptions/service.h"
#include "outbounds/subscriptions/tags.h"
#include "store/schema/tables.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"
#include "table.h"

namespace {

std::string bodyOf(int links) {
  std::string body;
  for (int i = 0; i < links; ++i)
    body += fmt::format(
        "vless://{:08d}-0000-4000-8000-000000000000@host{}.example.org:443?security=tls&type=ws&"
        "path=%2Fway&sni=example.org&fp=chrome#Server%20{}\n",
        i, i, i % 7);
  return body;
}

std::vector<ParseResult> readAndTag(const std::string& body) {
  std::vector<ParseResult> links = ParseSubscriptionBody(body);
  outbounds::AssignStableTags(links, outbounds::KnownTags({}), "sub1-");
  return links;
}

OutboundSubscription subscriptionOf(int links) {
  json::value outbounds = json::array();
  for (ParseResult& link : readAndTag(bodyOf(links)))
    outbounds.get_array().push_back(std::move(link.Outbound));
  return {.LastFetchedOutbounds = CompactJson(outbounds)};
}

}  // namespace

int main() {
  const std::string few = bodyOf(2000), many = bodyOf(20'000);
  const bool isLinear = bench::AtMost(
      "a list of 20,000 links, beside one of 2,000", 15, [&] { return readAndTag(many).size(); },
      [&] { return readAndTag(few).size(); });

  const test::TemporaryFolder folder;
  const test::StandinCore standin(folder / "bin");
  const Environment environment({{"TOLVI_BIN_FOLDER", folder / "bin"}, {"TOLVI_LOG_FOLDER", folder / "log"}});
  db::Database database(db::Sqlite(folder / "panel.db"));
  store::Writer writer(database, SystemClock);
  const Codec codec;
  store::Settings settings(database, writer, codec, environment);
  if (!store::PrepareSchema(database) || !db::Insert(database, subscriptionOf(500))) return 1;

  const net::HttpClient http;
  core::OutboundVerdicts verdicts(environment);
  const outbounds::Subscriptions subscriptions({.Database = database,
                                                .Writer = writer,
                                                .Settings = settings,
                                                .Verdicts = verdicts,
                                                .Http = http,
                                                .Proxy = [] { return std::string(); },
                                                .Now = SystemClock},
                                               {});
  const auto loader = core::Loader::Create(environment);
  net::OwnHosts hosts([] { return std::vector<std::string>(); }, SteadyClock);
  const core::Builder builder(
      {.Database = database, .Settings = settings, .CoreLoader = *loader, .Hosts = hosts},
      {.Subscriptions = [&] { return subscriptions.GetActive(); }});
  const auto size = [&] { return builder.GetXrayConfig().value().OutboundConfigs.Text.size(); };
  size();
  const int runs = verdicts.Runs();
  size();
  const bool isRemembered = bench::Row("starts of the core for the next configuration with 500 outbounds",
                                       verdicts.Runs() - runs, bench::Bound::Most, 0);
  return isLinear && isRemembered ? 0 : 1;
}
