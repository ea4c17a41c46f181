// The tests of outbounds, through a second core beside the panel's.
#include "base/random.h"
#include "outbounds/trials/service.h"
#include "real_core/real_core_fixture.h"
#include "support/small_server.h"

namespace {

using testing::ElementsAre;
using testing::StartsWith;

// Hands lists of outbounds to the trial service and turns its results into one verdict each, the
// HTTP status or the error, in the order of the list. The outbounds lead back to inbounds of the
// panel under test, and a small site answers whatever comes out with 204.
class OutboundTestsTest : public test::RealCoreTest {};

TEST_P(OutboundTestsTest, TellWhichOutboundsWork) {
  const test::SmallServer site([](test::Peer& peer) {
    while (peer.ReadRequest()) peer.Write(test::HttpAnswer("", "204 No Content"));
  });
  const auto tagged = [](json::object outbound, const char* tag) {
    outbound["tag"] = tag;
    return outbound;
  };
  json::object good = tagged(AddClient(AddInbound("vless", Tls()), "ann"), "good");
  json::object stranger = good;
  stranger["tag"] = "stranger";
  // Differs from the good one only in the id, which no client of the inbound has.
  stranger["settings"].as_object()["id"] = NewUuid();
  json::object udp = tagged(AddClient(AddInbound("wireguard"), "bob"), "udp");
  const json::object invalid{
      {"tag", "invalid"}, {"protocol", "vless"}, {"settings", {{"vnext", json::array()}}}};

  outbounds::OutboundTests tests({Panel().Environment});
  const std::string url = fmt::format("http://192.0.2.1:{}/", site.Port());
  const auto run = [&](const json::array& list) {
    std::vector<std::string> verdicts;
    const auto results = tests.TestOutbounds({}, CompactJson(list), {.Mode = "real", .Url = url}).value();
    for (const auto& result : results)
      verdicts.push_back(result.Success ? std::to_string(result.HTTPStatus) : "failed: " + result.Error);
    return verdicts;
  };
  // A failure in the middle must not spoil its neighbours.
  EXPECT_THAT(run({good, stranger, udp}), ElementsAre("204", StartsWith("failed: "), "204"));
  // An outbound without a server makes the core exit, yet the good one beside it still gets its
  // own verdict.
  EXPECT_THAT(run({good, invalid}), ElementsAre("204", StartsWith("failed: Xray process exited: ")));
}

TEST_WITH_REAL_CORE(OutboundTestsTest);

}  // namespace
