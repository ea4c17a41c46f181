// How much the core's configuration costs beyond its reads, parses and writes: with 50,000 clients in 20
// inbounds at most half as much again.
#include <filesystem>

#include "core/assembly/builder.h"
#include "db/record.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "store/schema/tables.h"
#include "table.h"

namespace {

// Together with clientsEach this gives 20 × 2,500 = 50,000 clients, the number that the printed
// label states as fixed text.
constexpr int inboundCount = 20;
constexpr int clientsEach = 2500;
// `fill` picks by the inbound's number modulo five, so inbound 1 gets vmess, inbound 5 vless, and
// each protocol serves four of the 20 inbounds.
constexpr const char* protocols[] = {"vless", "vmess", "trojan", "hysteria", "shadowsocks"};
constexpr const char* stream =
    R"({"network": "tcp", "security": "reality", "realitySettings": {"settings": {"publicKey": "k"}}})";

// Stands in for the core's loader and accepts everything at once, so that the measured time is the
// builder's own.
struct AcceptingLoader final : core::Loader {
  Result<core::BuiltPieces> Build(const core::Pieces&) override { return core::BuiltPieces(); }
  Result<void> TestConfig(const std::string&) override { return {}; }
  // Gives one success for each outbound passed in, so the answer is as long as the question.
  std::vector<Result<void>> ValidateOutbounds(const std::vector<RawJson>& outbounds) override {
    return std::vector<Result<void>>(outbounds.size());
  }
};

// The padded number makes every field of identity unique: 7 gives the ID
// 00000007-0000-4000-8000-000000000000. ID, Password and Auth are all filled, whichever protocol
// the client's inbound has.
Client clientNumber(int number) {
  const std::string id = fmt::format("{:08d}-0000-4000-8000-000000000000", number);
  return {.ID = id,
          .Password = fmt::format("{:032d}", number),
          .Auth = fmt::format("{:016d}", number),
          .Email = fmt::format("client-{}@example.org", number),
          .Enable = true,
          .SubID = fmt::format("{:016d}", number),
          .CreatedAt = 1'767'225'600'000,
          .UpdatedAt = 1'767'225'600'000};
}

// Inserts the inbounds one by one and gathers the rows of their clients meanwhile, which then go
// in together. It needs an empty database, because the links assume ids that count from 1.
Result<void> fill(db::Database& database) {
  TRY(store::PrepareSchema(database));
  std::vector<ClientRecord> clients;
  std::vector<ClientInbound> links;
  std::vector<ClientTraffic> traffic;
  for (int inbound = 1; inbound <= inboundCount; ++inbound) {
    std::vector<Client> own;
    for (int i = 0; i < clientsEach; ++i) {
      // The number is taken before the push and counts across inbounds: the third client of
      // inbound 2 gets 2,503.
      own.push_back(clientNumber(static_cast<int>(clients.size()) + 1));
      clients.push_back(ToRecord(own.back()));
      // After the push, the size is the position of the client just added, counted from 1. It
      // serves as the id that the database will give that row, so `clients` must be inserted in
      // this same order.
      links.push_back({.ClientId = static_cast<std::int64_t>(clients.size()), .InboundId = inbound});
      traffic.push_back({.InboundId = inbound, .Enable = true, .Email = own.back().Email});
    }
    const std::string settings =
        R"({"decryption": "none", "method": "aes-256-gcm", "clients": )" + ToJson(own).Text + "}";
    // The assembled text is parsed and written again, so a mistake in it ends the fill with an
    // error, and the stored text has the form that the JSON library writes.
    TRY(db::Insert(database, Inbound{.Enable = true,
                                     .Port = 10000 + inbound,
                                     .Protocol = protocols[inbound % std::size(protocols)],
                                     .Settings = {WrittenJson(TRY(ParseJson(settings)))},
                                     .StreamSettings = {stream},
                                     .Tag = fmt::format("in-{}", inbound)}));
  }
  // One transaction for all 150,000 rows, with the clients before the links that name their ids.
  return database.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(db::InsertAll(transaction, clients));
    TRY(db::InsertAll(transaction, links));
    TRY(db::InsertAll(transaction, traffic));
    return {};
  });
}

// Copies every string that the query returns.
std::vector<std::string> readTexts(db::Database& database, const std::string& sql, int columns) {
  // The result is flat: column c of row r is at r × columns + c.
  std::vector<std::string> texts;
  const auto read = database.Run(sql, {}, [&](const db::Row& row) {
    for (int column = 0; column < columns; ++column) texts.emplace_back(row.Text(column));
  });
  // The measured callables return plain numbers and have no Result to pass an error through, hence
  // the exception.
  if (!read) throw std::runtime_error(read.error().Text);
  return texts;
}

}  // namespace

int main() {
  // The process id keeps two benches that run at once from sharing a file.
  const std::string file = std::filesystem::temp_directory_path() / fmt::format("bench-build-{}", getpid());
  db::Database database(db::Sqlite(file));
  if (const auto filled = fill(database); !filled) return fmt::print("{}\n", filled.error().Text), 1;
  store::Writer writer(database, SystemClock);
  const Codec codec;
  const store::Settings settings(database, writer, codec, Environment());
  AcceptingLoader loader;
  net::OwnHosts hosts([] { return std::vector<std::string>(); }, SteadyClock);
  const core::Builder builder(
      {.Database = database, .Settings = settings, .CoreLoader = loader, .Hosts = hosts}, {});
  // Built once before the measurement, only to learn which settings the configuration writes.
  const core::Config config = builder.GetXrayConfig().value();
  // The baseline has to write the same documents as the builder. They are parsed here, outside the
  // measured part, so that it pays for their serialization alone.
  std::vector<json::value> written;
  for (const core::InboundConfig& inbound : config.InboundConfigs)
    written.push_back(*ParseJson(inbound.Settings.Text));

  // The first callable is the builder's work, the second the bare reads, parses and writes. The
  // ratio of their times may be 1.5 at most.
  const bool fast = bench::AtMost(
      "configuration of 50,000 clients, beside bare calls", 1.5,
      [&] { return builder.GetXrayConfig()->InboundConfigs.size(); },
      [&] {
        std::size_t size = 0;
        // Two texts for each of the 20 inbounds, so 40 documents are read and parsed.
        for (const std::string& text :
             readTexts(database, "SELECT settings, stream_settings FROM inbounds", 2))
          size += json::parse(text).as_object().size();
        // One row for each link between a client and an inbound: 50,000 rows of 12 columns are
        // 600,000 copied strings. The last argument has to match the number of selected columns.
        size +=
            readTexts(
                database,
                "SELECT c.email, c.uuid, c.password, l.flow_override, c.reverse, c.auth, c.wg_public_key, "
                "c.wg_allowed_ips, c.wg_pre_shared_key, c.wg_keep_alive, c.enable, t.enable "
                "FROM client_inbounds l JOIN clients c ON c.id = l.client_id "
                "LEFT JOIN client_traffics t ON t.email = c.email ORDER BY l.inbound_id, c.id",
                12)
                .size();
        for (const json::value& value : written) size += json::serialize(value).size();
        return size;
      });
  std::filesystem::remove(file);
  return fast ? 0 : 1;
}
