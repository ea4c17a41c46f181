/*
 * Builds the traffic part of the changes on top of ChangesTest and gives tests short ways to
 * charge bytes and to read back what became of a client. A test charges through Use, then compares
 * the text from State, which also checks that the traffic row, the directory record and the
 * inbound entries hold the same limits.
 */
#include "changes/traffic/traffic_fixture.h"

#include "db/record.h"
#include "store/directory/rows.h"

namespace test {
namespace {

// Zero means no expiry and a negative value one that has not started. Otherwise half a day is
// added before dividing, so 29.6 days reads as 30 and one hour as 0 days left.
std::string timeLeft(UnixMs expiry, UnixMs now) {
  if (expiry == 0) return "";
  if (expiry < 0) return "not started, ";
  const UnixMs left = expiry - now;
  return left > 0 ? fmt::format("{} days left, ", (left + Day / 2) / Day) : "expired, ";
}

}  // namespace

void TrafficTest::SetUp() {
  ChangesTest::SetUp();
  // A skip in the base SetUp does not end this function, so without the return the parts below
  // would be built on a skipped fixture.
  if (IsSkipped()) return;
  core_.emplace(Storage(), Servers(), wiring::Core::Hooks());
  outside_.emplace(Storage(), *core_);
  traffic_.emplace(Storage(), Servers(), *core_, *outside_, Changes());
}

void TrafficTest::TearDown() {
  // Goes backwards through SetUp because later parts hold references to earlier ones. After a skip
  // the optionals are empty and reset does nothing.
  traffic_.reset();
  outside_.reset();
  core_.reset();
  ChangesTest::TearDown();
}

Client TrafficTest::Limited(const std::string& email, const Client& limits) {
  Client client = Named(email);
  // The fold copies one member per pointer, so fields not listed here keep what Named gave them.
  const auto take = [&](auto... members) { ((client.*members = limits.*members), ...); };
  take(&Client::TotalGB, &Client::ExpiryTime, &Client::Enable, &Client::Reset, &Client::ResetDay,
       &Client::ResetMax, &Client::TrafficReset, &Client::TrafficResetDay);
  return client;
}

bool TrafficTest::Use(const std::map<std::string, std::int64_t>& bytesByEmail) {
  std::vector<ClientTraffic> clients;
  for (const auto& [email, bytes] : bytesByEmail) clients.push_back({.Email = email, .Down = bytes});
  const auto charged = Traffic().Charge.AddTraffic({}, clients);
  EXPECT_TRUE(charged) << charged.error().Text;
  // A failed charge is recorded by the EXPECT above and then counts as nobody disabled.
  return charged && charged->ClientsDisabled;
}

ClientTraffic TrafficTest::Row(const std::string& email) {
  return db::First<ClientTraffic>(Database(), "WHERE email = ?", email).value();
}

std::string TrafficTest::State(const std::string& email) {
  const ClientTraffic row = Row(email);
  const auto limits = std::tuple(row.Enable, row.ExpiryTime, row.Total);
  const ClientRecord record = store::GetRecordByEmail(Database(), email).value();
  // EXPECT rather than ASSERT lets one run report each copy that differs, here and in the loop
  // over the inbounds.
  EXPECT_EQ(std::tuple(record.Enable, record.ExpiryTime, record.TotalGB), limits) << "directory of " << email;
  const std::vector<std::int64_t> inboundIds = InboundsOf(email);
  for (const std::int64_t id : inboundIds) {
    const Client entry = StoredClient(id, email);
    EXPECT_EQ(std::tuple(entry.Enable, entry.ExpiryTime, entry.TotalGB), limits)
        << email << " on inbound " << id;
  }
  return fmt::format("{}, {}{} bytes", row.Enable ? "on" : "off", timeLeft(row.ExpiryTime, Now),
                     row.Up + row.Down);
}

}  // namespace test
