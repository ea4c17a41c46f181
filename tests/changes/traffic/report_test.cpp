// Another server counts along with the panel, whatever happens in between.
#include "changes/traffic/report.h"

#include <gmock/gmock.h>

#include "support/json.h"
#include "support/small_server.h"
#include "wiring/wiring_fixture.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// Sends reports with a real HTTP client to a small server on this machine, which answers as the
// test says and keeps the last request.
class TrafficReportTest : public test::WiringTest {
 protected:
  void SetUp() override {
    WiringTest::SetUp();
    if (IsSkipped()) return;
    ASSERT_TRUE(Settings().SetBool("externalTrafficInformEnable", true));
    ASSERT_TRUE(Settings().SetString("externalTrafficInformURI",
                                     fmt::format("http://127.0.0.1:{}/traffic", server_.Port())));
    // The address above is a private one, so the request has to allow that. The lambda reads
    // allowsPrivate at each send, so a test can change it in between.
    Report.emplace(changes::TrafficReport::Sources{.Settings = Settings(),
                                                   .Send =
                                                       [this](const Context& context, net::Request request) {
                                                         request.AllowPrivate = allowsPrivate;
                                                         return http_.Send(context, std::move(request));
                                                       }},
                   [this] { return time; });
  }

  void moved(const std::string& email, std::int64_t bytes) {
    // A byte of an outbound goes along each time, since sent() expects a tag in every message.
    Report->Add({.Tags = {{.IsOutbound = true, .Tag = "direct", .Up = 1}},
                 .Clients = {{.Email = email, .Down = bytes}}});
  }

  // Sends with this answer, and returns the message as "KEY ann 5 bob 6", with the number of its key.
  std::string sent(const std::string& status) {
    // Both are set before the send, so a request found afterwards belongs to this call, and none
    // means that nothing was sent.
    answer_.Set(status);
    requests_.Set({});
    Report->Send(Context());
    const auto requests = requests_.Get();
    if (requests.empty()) return "";
    const std::string& request = requests[0];
    EXPECT_THAT(request, AllOf(StartsWith("POST /traffic "),
                               HasSubstr("Content-Type: application/json; charset=UTF-8\r\n")));
    const std::size_t key = request.find("Idempotency-Key: ");
    keys_.push_back(request.substr(key, request.find("\r\n", key) - key));
    // The number is the place where this key was first seen. A repeated key still takes a place:
    // after 0, 1, 1, 1, 1 the next new key is 5.
    std::string told = std::to_string(std::ranges::find(keys_, keys_.back()) - keys_.begin());
    const json::value body = test::Json(request.substr(request.find("\r\n\r\n") + 4));
    EXPECT_EQ(FindText(body.at("inboundTraffics").at(0), "Tag"), "direct");
    for (const json::value& client : body.at("clientTraffics").as_array())
      told += fmt::format(" {} {}", FindText(client, "email"), client.at("down").as_int64());
    return told;
  }

  std::optional<changes::TrafficReport> Report;
  UnixMs time = 1;
  bool allowsPrivate = true;

 private:
  Guarded<std::string> answer_;
  Guarded<std::vector<std::string>> requests_;
  std::vector<std::string> keys_;
  const net::HttpClient http_;
  // Declared last, so it is built after the members its handler uses and destroyed before them. An
  // empty status means that no answer is written.
  const test::SmallServer server_{[this](test::Peer& peer) {
    const auto request = peer.ReadRequest();
    if (!request) return;
    requests_.Set({*request});
    if (const std::string status = answer_.Get(); !status.empty())
      peer.Write(test::HttpAnswer("", status, "Connection: close\r\n"));
  }};
};

TEST_P(TrafficReportTest, CountsEachByteOnceForWhoeverKnowsItsKeys) {
  EXPECT_EQ(sent("200 OK"), "") << "nothing has moved";
  moved("ann", 5);
  EXPECT_EQ(sent("204 No Content"), "0 ann 5");
  EXPECT_EQ(sent("200 OK"), "");

  moved("ann", 6);
  // Each failure repeats the same bytes under the same key. What moves meanwhile waits for the
  // next message: three rounds add 3 for ann and 6 for bob.
  for (const char* refusal : {"502 Bad Gateway", "", "307 Elsewhere"}) {  // "": the answer is lost
    EXPECT_EQ(sent(refusal), "1 ann 6") << refusal;
    moved("ann", 1);
    moved("bob", 2);
  }
  EXPECT_EQ(sent("200 OK"), "1 ann 6");
  EXPECT_EQ(sent("200 OK"), "5 ann 3 bob 6");

  moved("ann", 1);
  ASSERT_TRUE(Settings().SetBool("externalTrafficInformEnable", false));
  // Nothing is sent while this is off, and ann's byte is dropped rather than kept for later.
  EXPECT_EQ(sent("200 OK"), "");
  ASSERT_TRUE(Settings().SetBool("externalTrafficInformEnable", true));
  EXPECT_EQ(sent("200 OK"), "") << "what was counted before it was switched off is nobody's business";
}

TEST_P(TrafficReportTest, TellsTheOperatorWhatLastsForAMinute) {
  const auto fail = [&](const char* status) {
    moved("ann", 1);
    sent(status);
    return Report->Trouble();
  };
  EXPECT_EQ(fail("502 Bad Gateway"), "");
  // The clock counts milliseconds. 59 seconds after the first failure there is nothing to tell, at
  // 60 there is, and a success clears it.
  time += 59'000;
  EXPECT_EQ(fail("502 Bad Gateway"), "");
  time += 1'000;
  EXPECT_EQ(fail("502 Bad Gateway"), "the answer is 502 Bad Gateway");
  EXPECT_EQ(fail("200 OK"), "");

  allowsPrivate = false;  // as when a name leads to such an address one day
  // The client refuses the address itself, so the 200 is never given. A new minute begins here, as
  // the send before it succeeded.
  EXPECT_EQ(fail("200 OK"), "");
  time += 60'000;
  EXPECT_THAT(fail("200 OK"), HasSubstr("private"));
}

TEST_ON_BOTH_ENGINES(TrafficReportTest);

}  // namespace
