// The Telegram bot's answers for 50,000 clients, beside the least that they must read.
#include "db/record.h"
#include "notify/telegram/clients/client_card.h"
#include "notify/telegram/inbounds/inbounds.h"
#include "notify/telegram/menus/menus.h"
#include "store/schema/tables.h"
#include "store/traffic/rows.h"
#include "support/temporary_folder.h"
#include "table.h"
#include "wiring/bot_fixture.h"
#include "wiring/wiring_fixture.h"

namespace {

using bench::Check;

using namespace notify::telegram;

// Fills a temporary database with five inbounds of 10,000 VLESS clients each, then times three of
// the bot's answers: the home screen, the client cards and a search. Each is compared with the
// queries, and for the cards also the parsing, that supply its data. The bot gets a transport that
// answers from memory, so no network time enters the figures. All three share one Panel, which
// measure builds on the worker thread before the first timing.
constexpr int inboundCount = 5;
// The titles of the rows spell out 50,000 and 10,000 clients, so they must change along with these
// two numbers.
constexpr int clientsEach = 10'000;

// Telegram, which takes everything at once.
BotApi::Sources transport() {
  // Ignores the request and reports success with the same message each time, whatever the bot
  // sends.
  return {.Send = [](const Context&, const net::Request&) -> Result<net::Response> {
            return net::Response{.Status = 200,
                                 .Body = R"({"ok":true,"result":{"message_id":1,"chat":{"id":42}}})"};
          },
          .Egress = [] { return ""; }};
}

class Panel {
 public:
  // The schema must exist before the first inbound is written. Numbers start at 1, in step with
  // the IDs that a fresh database gives out, and cards relies on that.
  Panel() {
    Check(store::PrepareSchema(storage_.Database));
    for (int inbound = 1; inbound <= inboundCount; ++inbound) addInbound(inbound);
  }

  db::Database& Database() { return storage_.Database; }

 private:
  void addInbound(int number) {
    std::vector<Client> clients;
    for (int i = 0; i < clientsEach; ++i)
      clients.push_back({.ID = fmt::format("{:08d}-0000-4000-8000-{:012d}", i, number),
                         .Email = fmt::format("client{}-{}@example.org", number, i),
                         .TotalGB = 107'374'182'400,
                         .ExpiryTime = 1'893'456'000'000,
                         .Enable = true,
                         .SubID = fmt::format("{}-{}", number, i)});
    const json::object settings{{"decryption", "none"}, {"clients", ParseJson(ToJson(clients).Text).value()}};
    const ::Inbound inbound{.Remark = fmt::format("inbound {}", number),
                            .Enable = true,
                            .Port = 10'000 + number,
                            .Protocol = "vless",
                            .Settings = {WrittenJson(settings)},
                            .Tag = fmt::format("in-{}", number)};
    Check(storage_.Writer.Run([&](store::Write& write) -> Result<void> {
      // The row's new ID ties the statistics and the derived tables to the inbound, so the insert
      // has to come first.
      const std::int64_t id = TRY(db::Insert(write, inbound));
      TRY(store::AddClientStats(write, id, clients));
      return wings_.Changes.Tables.SyncInbound(write, id,
                                               TRY(SettingsDocument::Parse(inbound.Settings.Text)));
    }));
  }

  // Each member builds on those above it: storage on the folder and environment, wings on storage,
  // and the bot on wings. Moving one up would use a member that isn't made yet.
  test::TemporaryFolder folder_;
  const Environment environment_ = test::EnvironmentIn(folder_.Path());
  wiring::Storage storage_{environment_, Codec(), db::Sqlite(folder_.Path() + "/panel.db"), SystemClock};
  wiring::Wings wings_{storage_, {}};
  test::Bot bot_{wings_, transport()};

 public:
  // Refers into bot_, so it must be declared after it. That is why the class has a second public
  // part at its end.
  const notify::telegram::Tools& Tools = bot_.Tools.Handlers;
};

bool home(Panel& panel) {
  return bench::AtMost(
      "the home screen of 50,000 clients, beside its SQL", 3,
      [&] {
        ShowHome(panel.Tools, {.Chat = 42, .User = 42, .Level = Level::Admin});
        // AtMost needs a value to keep; the work itself is done by the call above.
        return 1;
      },
      [&] {
        // Adding up a column makes the yardstick touch each row, and returning the sum keeps that
        // work from being optimized away.
        std::int64_t sum = 0;
        const auto add = [&](const db::Row& row) { sum += row.Integer(1); };
        Check(panel.Database().Run("SELECT id, up, down, remark, enable FROM inbounds ORDER BY id", {}, add));
        Check(panel.Database().Run("SELECT inbound_id, COUNT(*) FROM client_inbounds GROUP BY inbound_id", {},
                                   add));
        return sum;
      });
}

bool cards(Panel& panel) {
  const auto readRows = [&] {
    return Check(db::Find<ClientTraffic>(panel.Database(), "WHERE inbound_id = 1"));
  };
  // Read once, outside the timed work. The subject is thus charged only for loading the facts and
  // building the cards, while the yardstick reads the rows anew in each run.
  const std::vector<ClientTraffic> clients = readRows();
  return bench::AtMost(
      "the cards of 10,000 clients, beside their rows and one parse of their inbound", 5,
      [&] {
        // The facts are loaded once for the whole list and then serve all 10,000 cards.
        const CardFacts facts = LoadCardFacts(panel.Tools, clients);
        std::size_t size = 0;
        for (const ClientTraffic& client : clients)
          size += ClientCard(panel.Tools.Texts, facts, client).Markup().size();
        return size;
      },
      [&] {
        const auto settings =
            Check(panel.Database().Query<std::string>("SELECT settings FROM inbounds WHERE id = 1"));
        // Takes the first result without a check, as the first inbound has ID 1.
        return readRows().size() + Check(Check(SettingsDocument::Parse(settings[0])).Clients()).size();
      });
}

// The pattern fits client4-99, client4-990 to 999 and client4-9900 to 9999, which makes 111
// clients, so the yardstick's query fills its limit of 50.
bool search(Panel& panel) {
  return bench::AtMost(
      "a search among 50,000 clients, beside its SQL", 3,
      [&] {
        AnswerSearch(panel.Tools, {.Id = "1", .Text = "cl client4-99"}, Level::Admin);
        return 1;
      },
      [&] {
        return Check(panel.Database().Query<std::string>(
                         "SELECT c.email FROM clients AS c JOIN client_inbounds AS ci ON ci.client_id = c.id "
                         "JOIN inbounds AS i ON i.id = ci.inbound_id WHERE c.email || ' ' || i.remark LIKE ? "
                         "ORDER BY i.id, c.id LIMIT 50",
                         "%client4-99%"))
            .size();
      });
}

int measure() {
  Panel panel;
  // The initializers run from left to right, and all of them run even if an earlier one misses its
  // limit, so each row is printed.
  const bool hold[] = {home(panel), cards(panel), search(panel)};
  return std::ranges::count(hold, false) ? 1 : 0;
}

}  // namespace

int main() { return bench::OnAWorker(measure); }
