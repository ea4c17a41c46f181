/*
 * Checks the client side of the panel's talk with a node: how requests are built, how answers are
 * judged, and what is remembered between calls. A small HTTP server plays the node; a test scripts
 * its answers, calls a Remote and then reads the requests that arrived. A Remote remembers the
 * last push of an inbound and the last long list, so tests about repetition keep one Remote, while
 * the others may build a new one for each call. Many cases play a hostile or broken node, whose
 * answers must cost little memory, little time and no token.
 */
#include "runtime/node/remote.h"

#include <latch>
#include <thread>

#include <gmock/gmock.h>

#include "base/encoding/compression.h"
#include "base/encoding/hash.h"
#include "base/random.h"
#include "support/json.h"
#include "support/small_node.h"

namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The key has no query, yet it also matches the call with ?bare=1 that the error texts below show.
constexpr const char* listCall = "GET /panel/api/inbounds/list";

class RemoteTest : public testing::Test {
 protected:
  // The node has reported this panel's inbounds, and calls each of them 3.
  runtime::Remote RemoteOf(const Node& node, std::int64_t idThere = 3) {
    // An idThere of 0 plays an inbound that the node has not reported yet.
    return {node, transport_, [idThere](auto) { return idThere; }};
  }

  net::HttpClient http_;
  Codec codec_;
  std::string proxy_;
  net::KeyPair certificate_;
  // The lambdas read proxy_ and certificate_ when they are called, so a test can change either
  // after its Remote was built.
  runtime::NodeTransport transport_{
      {.Http = http_,
       .Codec = codec_,
       .ClientCertificate = [this] { return Result<net::KeyPair>(certificate_); },
       .ProxyUrl = [this](auto) { return proxy_; }}};
};

// An empty text means success. Comparing with "" instead of testing for truth makes a failed check
// print the error.
std::string textOf(const auto& done) { return done ? "" : done.error().Text; }

// Expects a whole request: the body starts four characters after the beginning of the blank line
// that ends the headers.
std::string bodyOf(const std::string& request) { return request.substr(request.find("\r\n\r\n") + 4); }

Inbound web(const std::string& settings = "{}") {
  return {.Enable = true, .Port = 443, .Protocol = "vless", .Settings = {settings}, .Tag = "n7-web"};
}

TEST_F(RemoteTest, ACallIsWhatANodeExpectsOfItsMaster) {
  test::SmallNode node;
  Node record = node.Record();
  // The base path has no slashes around it and contains a space, so the request line shows both
  // the added slashes and the escaping.
  record.BasePath = "panel path";
  auto remote = RemoteOf(record);
  // A call without a body carries neither a content type nor a hash; the next one, with a body,
  // has both.
  EXPECT_EQ(textOf(remote.ResetAllTraffics(Context())), "");
  EXPECT_THAT(node.LastRequest(), AllOf(HasSubstr("POST /panel%20path/panel/api/inbounds/resetAllTraffics "),
                                        HasSubstr("Authorization: Bearer secret-token\r\n"),
                                        HasSubstr("X-kor-Master-Push: 1\r\n"),
                                        Not(HasSubstr("X-Config-Sha256")), Not(HasSubstr("Content-Type"))));

  EXPECT_EQ(textOf(remote.ResetClientTraffics(Context(), {"ann"}, "")), "");
  EXPECT_EQ(bodyOf(node.LastRequest()), R"({"emails":["ann"]})");
  EXPECT_THAT(node.LastRequest(), AllOf(HasSubstr("Content-Type: application/json\r\n"),
                                        HasSubstr(Sha256Hex(R"({"emails":["ann"]})"))));

  // The node has said by now that it takes zstd.
  const std::vector<std::string> many(100, "a-rather-long-address@example.org");
  // A hundred addresses make about 3.6 kB of JSON, which arrives compressed. The hash is taken
  // from the unpacked text, not from the bytes on the wire, so the node has to unpack before it
  // compares.
  EXPECT_EQ(textOf(remote.ResetClientTraffics(Context(), many, "")), "");
  const std::string sent = Decompress(bodyOf(node.LastRequest()), 1 << 20).value();
  EXPECT_EQ(test::Json(sent).at("emails").as_array().size(), many.size());
  EXPECT_THAT(node.LastRequest(), HasSubstr(Sha256Hex(sent)));
}

TEST_F(RemoteTest, AFailureNamesItsCauseButNeverTheToken) {
  test::SmallNode node;
  const auto serve = [&](const char* status, const std::string& body) {
    node.Do(listCall, [=](const auto&) { return test::HttpAnswer(body, status); });
  };
  // Refused means that the node turned the call down, by its status or by success false.
  // LacksRoute is the narrower case of a plain 404. An answer that cannot be decoded is neither,
  // since it does not tell what the node did.
  struct Case {
    const char* Status;
    std::string Body;
    std::string Error;
    bool Refused = false;
    bool LacksRoute = false;
  };
  const std::string call = "GET panel/api/inbounds/list?bare=1: ";
  // The text quoted after a status is the msg of a JSON envelope if there is one, else the raw
  // body; a blank body adds nothing. A node may echo the token, so "Bearer secret-token" has to
  // come out as "Bearer *". The thousand brackets check that deep nesting ends in an error and not
  // in an exhausted stack.
  for (const Case& test : {
           Case{"404 X", "no such page", call + R"(HTTP 404: "no such page")", true, true},
           Case{"500 X", " \n", call + "HTTP 500", true},
           Case{"401 X", "Bearer secret-token", call + R"(HTTP 401: "Bearer *")", true},
           Case{"403 X", R"({"success":false,"msg":"not yours"})", call + R"(HTTP 403: "not yours")", true},
           Case{"200 OK", R"({"success":false,"msg":"secret-token is wrong"})", "remote: * is wrong", true},
           Case{"200 OK", "<html>", "decode envelope: line 1, column 1: syntax error"},
           Case{"200 OK", R"({"success":true,"obj":{"a":1}})", "decode inbound list"},
           Case{"200 OK", std::string(1000, '['), "decode envelope"},
       }) {
    serve(test.Status, test.Body);
    const auto listed = RemoteOf(node.Record()).ListInboundOptions(Context());
    ASSERT_FALSE(listed) << test.Error;
    EXPECT_THAT(listed.error().Text, testing::StartsWith(test.Error));
    EXPECT_THAT(listed.error().Text, Not(HasSubstr("secret")));
    EXPECT_EQ(listed.error().Is(runtime::NodeRefused), test.Refused) << test.Error;
    EXPECT_EQ(listed.error().Is(runtime::NodeLacksRoute), test.LacksRoute) << test.Error;
  }

  Node record = node.Record();
  record.ApiToken.clear();
  // Empties the record, so that the check below proves that no request went out without a token.
  node.Calls();
  EXPECT_EQ(textOf(RemoteOf(record).ResetAllTraffics(Context())), "node has no API token configured");
  EXPECT_THAT(node.Calls(), IsEmpty());
}

TEST_F(RemoteTest, OnlyANodeThatRefusesALongBodyWithoutAWordIsSaidToBeTooOld) {
  test::SmallNode node;
  // One address of 9 * 1048576 bytes makes the body just over 9 MiB, the size that the first error
  // names.
  const std::vector<std::string> emails{std::string(9 << 20, 'x')};
  // A silent 400 to so long a body is put down to its size. As soon as the node gives a reason,
  // that reason is passed on instead, since updating the node would not help.
  for (const auto& [words, error] :
       {std::pair("", "HTTP 400: the node's panel is too old for 9 MiB at once; update it"),
        {"no such client", R"(HTTP 400: "no such client")"}}) {
    node.Do("POST /panel/api/clients/bulkResetTraffic",
            [=](const auto&) { return test::HttpAnswer(words, "400 X"); });
    EXPECT_THAT(textOf(RemoteOf(node.Record()).ResetClientTraffics(Context(), emails, "")),
                testing::EndsWith(error));
  }
}

TEST_F(RemoteTest, ANodeThatAnswersTooMuchOrTooSlowlyCostsOneCall) {
  test::SmallNode node;
  node.Do(listCall, [](const auto&) {
    // Declares 64 MiB and one byte but sends only 65536 bytes, so the refusal has to rest on the
    // declared length and not on what was received.
    return "HTTP/1.1 200 OK\r\nContent-Length: 67108865\r\n\r\n" + std::string(1 << 16, ' ');
  });
  auto remote = RemoteOf(node.Record());
  EXPECT_EQ(textOf(remote.ListInboundOptions(Context())),
            "GET panel/api/inbounds/list?bare=1: remote response exceeds size limit (cap 67108864 bytes)");

  // Keeps the handler of the first call busy until the end, so the second call succeeds while the
  // first is still unanswered. Checks before count_down must not return early, as an ASSERT would,
  // or the handler would wait forever.
  std::latch testIsOver(1);
  node.Do(listCall, [&](const auto&) {
    testIsOver.wait();
    return std::string();
  });
  const auto listed = remote.ListInboundOptions(Context().WithTimeout(100ms));
  EXPECT_TRUE(!listed && listed.error().Is(Expired));
  EXPECT_EQ(textOf(remote.ResetAllTraffics(Context())), "") << "another call goes its own way";
  testIsOver.count_down();
}

TEST_F(RemoteTest, WhateverATakenOverNodeSaysIsAShortErrorOfOneCall) {
  // The allowance of 1 MiB is less than the endless text needs once it is unescaped. As an obj
  // that text fails with the memory error, whereas as a msg it still yields its shortened
  // beginning.
  const JsonAllowance little(1 << 20);
  const std::string endless = "\\n" + std::string(1 << 20, 'x');  // needs unescaping
  const auto inbound = [](const std::string& members) {
    return R"({"success":true,"obj":[{"tag":"web",)" + members + "}]}";
  };
  // Each round turns n characters into 2n + 1, so the loop ends at 8388607 characters: 4194304
  // zeros with commas between them. Short elements like these take far more memory as parsed
  // values than as text.
  std::string many = "0";
  while (many.size() < 7'000'000) many += ',' + many;
  test::SmallNode node;
  for (const auto& [answer, error] : {
           std::pair(R"({"success":false,"msg":")" + endless + "\"}", "remote: \nxxx"),
           {R"({"success":false,"msg":"a)" + std::string(1 << 20, 'x') + "\"}", "remote: axxx"},
           {R"({"success":true,"obj":")" + endless + "\"}",
            "decode answer: the JSON would take too much memory"},
           {R"({"success":true,"obj":"a text"})", "decode inbound list: line 1, column 1: syntax error"},
           {inbound(R"("clientStats":"a text")"), "decode inbound list: not a JSON array"},
           {inbound(R"("settings":[)" + many + "]"), "the node reports inbounds with more than "},
           {inbound(R"("remark":")" + std::string(10'001, 'x') + '"'),
            "the node reports a name of 10001 bytes"},
       }) {
    node.Do(listCall, [&](const auto&) { return test::HttpAnswer(answer); });
    const auto report = RemoteOf(node.Record()).FetchTrafficSnapshot(Context());
    ASSERT_FALSE(report) << error;
    EXPECT_THAT(report.error().Text, testing::StartsWith(error));
    // Without shortening, the first two errors would be over 1 MiB long, and a node could fill
    // whatever stores or shows them.
    EXPECT_LT(report.error().Text.size(), 2100) << error;
  }
}

TEST_F(RemoteTest, ANodeWithMoreInboundsThanAnyHasIsRefused) {
  test::SmallNode node;
  // One inbound here and 1999 from the loop make exactly 2000, which is still accepted; the entry
  // added further down makes 2001.
  std::string inbounds = R"([{"tag":"web"})";
  for (int i = 1; i < 2000; ++i) inbounds += R"(,{"tag":"web"})";
  node.Succeed(listCall, inbounds + "]");
  EXPECT_TRUE(RemoteOf(node.Record()).FetchTrafficSnapshot(Context()));
  node.Succeed(listCall, inbounds + R"(,{"tag":"web"}])");
  EXPECT_EQ(textOf(RemoteOf(node.Record()).FetchTrafficSnapshot(Context())),
            "the node reports more than 2000 inbounds");
}

// A node that is taken over sends little, but its master would unpack it.
TEST_F(RemoteTest, LongAnswersOfManyNodesWaitForEachOther) {
  test::SmallNode node;
  const auto answer = [](std::string packed) {
    return [=](const auto&) { return test::HttpAnswer(packed, "200 OK", "Content-Encoding: gzip\r\n"); };
  };
  // The 2 MiB of spaces after the JSON shrink to very little, so the size on the wire says nothing
  // about the memory that unpacking takes.
  const std::string list =
      GzipCompress(R"({"success":true,"obj":[{"tag":"web"}]})" + std::string(2 << 20, ' '));
  auto remote = RemoteOf(node.Record());
  node.Do(listCall, answer(list));
  auto report = remote.FetchTrafficSnapshot(Context());
  ASSERT_TRUE(report);
  // The snapshot keeps its share of the common room as long as its owner needs the data, so
  // whoever stores a snapshot also holds up other long answers until Room is reset.
  EXPECT_TRUE(report->Room) << "until it is taken over";
  report->Room.reset();

  // With 1 GiB taken by others, the list call waits for room until its 200 ms are over. Once they
  // give it back, the same call succeeds.
  auto others = runtime::RoomForAnswer(Context(), 1 << 30).value();
  EXPECT_TRUE(remote.ListInboundOptions(Context().WithTimeout(200ms)).error().Is(Expired));
  others.reset();
  EXPECT_TRUE(remote.ListInboundOptions(Context()));

  // Half of a gzip stream cannot be unpacked to its end. That is an error of the answer, but the
  // node did answer, so it does not count as silent.
  node.Do(listCall, answer(list.substr(0, list.size() / 2)));
  EXPECT_THAT(textOf(remote.ListInboundOptions(Context())), HasSubstr("damaged"));
  EXPECT_FALSE(remote.IsSilent());
}

TEST_F(RemoteTest, ARedirectIsFollowedOnlyToTheNodeItself) {
  const auto redirectTo = [](const std::string& host, const Node& node, const char* path) {
    const std::string url = fmt::format("http://{}:{}{}", host, node.Port, path);
    return [=](const auto&) { return test::HttpAnswer("", "307 X", "Location: " + url + "\r\n"); };
  };
  test::SmallNode node, thief;
  test::SmallNode secure(net::SelfSigned({"127.0.0.1"}).value());
  const auto list = [&](const Node& record) {
    const auto listed = RemoteOf(record).ListInboundOptions(Context());
    return listed ? fmt::format("{} found", listed->size()) : listed.error().Text;
  };
  // Same host and same port: the redirect is followed, and the token goes along to the new path.
  node.Do(listCall, redirectTo("127.0.0.1", node.Record(), "/moved"));
  node.Succeed("GET /moved", R"([{"id":1,"tag":"a"}])");
  EXPECT_EQ(list(node.Record()), "1 found");
  EXPECT_THAT(node.LastRequest(), HasSubstr("Bearer secret-token"));

  // Host names are compared as written, so localhost counts as another server even though it leads
  // to the same machine. The thief below shares the address and differs by its port; it must not
  // get a single request, since a request would carry the token.
  node.Do(listCall, redirectTo("localhost", node.Record(), "/"));
  EXPECT_THAT(list(node.Record()), HasSubstr("redirects to another server"));
  node.Do(listCall, redirectTo("127.0.0.1", thief.Record(), "/"));
  EXPECT_THAT(list(node.Record()), HasSubstr("redirects to another server"));
  EXPECT_THAT(thief.Calls(), IsEmpty());

  // Verification is skipped because the certificate is self-signed. The redirect names the right
  // host and port but plain http, which would send the token unencrypted.
  Node record = secure.Record();
  record.TlsVerifyMode = "skip";
  secure.Do(listCall, redirectTo("127.0.0.1", record, "/"));
  EXPECT_THAT(list(record), HasSubstr("redirects to plain HTTP"));
}

TEST_F(RemoteTest, TheProxyAndTheCertificateAreAskedForAtEachCall) {
  test::SmallNode node;
  Node record = node.Record();
  record.OutboundTag = "out";
  auto remote = RemoteOf(record);
  // A proxy that cannot be reached makes the call fail, which shows that it is used. The same
  // Remote then works with an empty proxy_, so the address was not kept from the first call.
  proxy_ = "socks5://127.0.0.1:1";
  EXPECT_FALSE(remote.ResetAllTraffics(Context()));
  proxy_ = "";
  EXPECT_EQ(textOf(remote.ResetAllTraffics(Context())), "") << "the bridge is gone, and so is the proxy";
}

TEST_F(RemoteTest, WhatTheNodeHasYetToReportIsLeftToItsSynchronization) {
  test::SmallNode node;
  auto remote = RemoteOf(node.Record(), 0);
  // Without an id on the node there is nothing to address, so these changes are refused before a
  // request is made. A deletion succeeds instead, because there is nothing to delete by id.
  EXPECT_TRUE(remote.AddClient(Context(), web(), {.Email = "ann"}).error().Is(runtime::NodeRefused));
  EXPECT_TRUE(remote.ResetInboundTraffic(Context(), web()).error().Is(runtime::NodeRefused));
  EXPECT_EQ(textOf(remote.DelInbound(Context(), web())), "");
  EXPECT_THAT(node.Calls(), IsEmpty());
}

TEST_F(RemoteTest, StoredInboundsAreChangedByTheIdsThatTheNodeGivesThem) {
  test::SmallNode node;
  auto remote = RemoteOf(node.Record());
  // An update of a stored inbound sends just its enable flag to setEnable; the full configuration
  // travels by Push and PushNew.
  EXPECT_EQ(textOf(remote.UpdateInbound(Context(), web(), web())), "");
  EXPECT_EQ(bodyOf(node.LastRequest()), R"({"enable":true})");
  EXPECT_EQ(textOf(remote.SetInboundSubSortIndex(Context(), web(), 2)), "");
  node.Refuse("POST /panel/api/inbounds/del/3", "record not found");
  EXPECT_EQ(textOf(remote.DelInbound(Context(), web())), "") << "it is gone, as was asked for";
  EXPECT_THAT(node.Calls(),
              ElementsAre("POST /panel/api/inbounds/setEnable/3", "POST /panel/api/inbounds/3/subSortIndex",
                          "POST /panel/api/inbounds/del/3"));
}

TEST_F(RemoteTest, AnInboundIsPushedInTheFormThatTheNodeNeeds) {
  test::SmallNode node;
  // The expected form shows what is altered on the way. The strategy loses its blanks, the tag is
  // the one passed to PushNew instead of n7-web, and Up, NodeID and the zero TrafficResetDay do
  // not appear. Of the certificate pair, certificateFile is dropped because the certificate itself
  // is given, while keyFile stays because key is empty.
  Inbound inbound = web(R"({"clients":[]})");
  inbound.Up = 5;
  inbound.NodeID = 7;
  inbound.Remark = "a b&c";
  inbound.ShareAddrStrategy = " custom ";
  inbound.TrafficResetDay = 0;
  inbound.StreamSettings.Text =
      R"({"tlsSettings":{"certificates":[{"certificateFile":"/a","certificate":["x"],"keyFile":"/b","key":[]}]}})";
  EXPECT_EQ(textOf(RemoteOf(node.Record()).PushNew(Context(), inbound, "web")), "");
  EXPECT_EQ(
      bodyOf(node.LastRequest()),
      "disableFlow=false&enable=true&excludeFromSub=false&expiryTime=0&listen=&port=443&protocol=vless&"
      "remark=a+b%26c&settings=%7B%22clients%22%3A%5B%5D%7D&shareAddr=&shareAddrStrategy=custom&sniffing=&"
      "streamSettings=%7B%22tlsSettings%22%3A%7B%22certificates%22%3A%5B%7B%22certificate%22%3A%5B%22x%22%5D%"
      "2C%22key%22%3A%5B%5D%2C%22keyFile%22%3A%22%2Fb%22%7D%5D%7D%7D&subSortIndex=1&tag=web&told=%7B%7D&"
      "total=0&"
      "trafficReset=never");
}

TEST_F(RemoteTest, OnlyWhatChangedIsPushedAgain) {
  test::SmallNode node;
  auto remote = RemoteOf(node.Record());
  // Yields true if a request was sent and false if the node already has this inbound under this
  // tag.
  const auto push = [&](const Inbound& inbound, const char* tag = "web") {
    return remote.Push(Context(), 3, inbound, tag, "").value();
  };
  EXPECT_TRUE(push(web()));
  EXPECT_FALSE(push(web()));
  EXPECT_TRUE(push(web("[1]")));
  EXPECT_TRUE(push(web("[1]"), "new"));

  // Moves the remembered push from the first state to the second, but only if the first is what
  // was last pushed. Here [1] matches and [2] needs no push. The next call starts from [1] again
  // while [2] is remembered, so it changes nothing and [3] has to be sent.
  remote.AdvancePushedInbound(web("[1]"), web("[2]"));
  EXPECT_FALSE(push(web("[2]"), "new")) << "its clients were pushed one by one";
  remote.AdvancePushedInbound(web("[1]"), web("[3]"));
  EXPECT_TRUE(push(web("[3]"))) << "something else was pushed in between";
  // Takes the panel's own Id, which web() leaves at its default, and not the 3 by which the node
  // knows the inbound.
  remote.ForgetPushed(0);
  EXPECT_TRUE(push(web("[3]")));
  EXPECT_EQ(textOf(remote.UpdateInbound(Context(), web(), {})), "");
  EXPECT_TRUE(push(web("[3]"))) << "it was switched off meanwhile";

  node.Refuse("POST /panel/api/inbounds/update/3", "port in use");
  EXPECT_EQ(textOf(remote.Push(Context(), 3, web("[4]"), "web", "")), "remote: port in use");
  node.Succeed("POST /panel/api/inbounds/update/3", "null");
  EXPECT_TRUE(push(web("[4]"))) << "a push that failed is no push";
}

TEST_F(RemoteTest, WhatOthersChangeDuringAPushFollowsInItsOrder) {
  test::SmallNode node;
  auto remote = RemoteOf(node.Record());
  const auto change = [&](const std::string& email) {
    // The temporary jthread is joined at the end of the statement, so change returns only after
    // DetachClient has. As the test thread may hold the Remote meanwhile, DetachClient must queue
    // its call and report success at once; if it waited for the hold to end, both threads would be
    // stuck.
    std::jthread([&] { EXPECT_EQ(textOf(remote.DetachClient(Context(), web(), {.Email = email})), ""); });
  };
  const auto push = [&] { return remote.Push(Context(), 3, web(), "web", "").value(); };
  {
    // The holder's own push goes out at once, and the queued calls follow when the hold ends, in
    // the order in which they were made. That is why the record shows the update alone inside the
    // block and both detachments after it.
    const runtime::Remote::Hold hold(remote, Context());
    change("ann");
    change("bob");
    EXPECT_TRUE(push());
    EXPECT_THAT(node.Calls(), ElementsAre("POST /panel/api/inbounds/update/3"));
  }
  EXPECT_THAT(node.Calls(),
              ElementsAre("POST /panel/api/clients/ann/detach", "POST /panel/api/clients/bob/detach"));
  EXPECT_FALSE(push());

  // The failure comes after change has already been told of success, so no caller can react to it.
  // The Remote therefore drops what it remembers of the push, and the next one is sent in full.
  node.Refuse("POST /panel/api/clients/ann/detach", "busy");
  {
    const runtime::Remote::Hold hold(remote, Context());
    change("ann");
  }
  EXPECT_TRUE(push()) << "nobody knows what the node has made of a call that failed";
}

TEST_F(RemoteTest, OfALongListOnlyTheDifferenceIsTransferred) {
  test::SmallNode node;
  // Random tags make more than 50000 characters that hardly repeat, so a short delta cannot be the
  // result of mere compression. The port comes last, where the test can find it.
  const auto listOf = [](int port) {
    json::array inbounds;
    for (int i = 0; i < 1000; ++i) inbounds.push_back(json::object{{"id", i}, {"tag", NewUuid()}});
    inbounds.push_back(json::object{{"id", 1000}, {"port", port}});
    return WrittenJson(json::object{{"success", true}, {"obj", inbounds}});
  };
  const std::string first = listOf(1);
  std::string second = first;
  // The last 1 in the text is the port, so the two lists differ in a single character.
  second.replace(second.rfind("1"), 1, "2");
  // Plays the node's side: it keeps the first answer and derives from it the digest and the delta.
  const KeptText kept(first);
  const std::string capable = "X-kor-Node-Caps: delta\r\n";
  node.Do(listCall, [&](const auto&) { return test::HttpAnswer(first, "200 OK", capable); });
  auto remote = RemoteOf(node.Record());
  EXPECT_EQ(remote.ListInbounds(Context())->back().Port, 1);
  EXPECT_THAT(node.LastRequest(), HasSubstr("X-kor-Base: none\r\n"));

  const std::string delta = kept.DeltaTo(second);
  EXPECT_LT(delta.size(), 100u);
  // This answer can be read only together with the first one, so getting port 2 proves that the
  // Remote kept that text. The digest in the header names the text to which the delta applies.
  node.Do(listCall, [&](const auto&) {
    return test::HttpAnswer(delta, "200 OK", capable + "X-kor-Delta: " + kept.Digest() + "\r\n");
  });
  EXPECT_EQ(remote.ListInbounds(Context())->back().Port, 2);
  EXPECT_THAT(node.LastRequest(), HasSubstr("X-kor-Base: " + kept.Digest() + "\r\n"));
}

TEST_F(RemoteTest, ClientsAreChangedByTheirEmails) {
  test::SmallNode node;
  auto remote = RemoteOf(node.Record());
  // The slash and the space would break the path of an update if they were not escaped; in the
  // JSON body of an addition they stay as they are.
  const Client ann{.Email = "a/n n"};
  EXPECT_EQ(textOf(remote.AddClient(Context(), web(), ann)), "");
  const json::value added = test::Json(bodyOf(node.LastRequest()));
  EXPECT_EQ(added.at("client").at("email"), "a/n n");
  EXPECT_EQ(added.at("inboundIds"), json::array{3});
  EXPECT_EQ(textOf(remote.UpdateClient(Context(), web(), ann, ann)), "");
  EXPECT_EQ(textOf(remote.DetachClient(Context(), web(), {.Email = "bob"})), "");
  // An empty email names nobody, so the call succeeds without a request, as the list of calls
  // below confirms.
  EXPECT_EQ(textOf(remote.DeleteClient(Context(), {})), "");
  EXPECT_THAT(node.Calls(), ElementsAre("POST /panel/api/clients/add",
                                        "POST /panel/api/clients/update/a%2Fn%20n?inboundIds=3",
                                        "POST /panel/api/clients/bob/detach"));

  // Two kinds of "not found" are told apart: a refusal in the node's JSON envelope means that the
  // client is gone, while a bare 404 means that the route is missing and nothing was deleted.
  node.Refuse("POST /panel/api/clients/del/bob", "Client Not Found");
  EXPECT_EQ(textOf(remote.DeleteClient(Context(), {.Email = "bob"})), "") << "it is gone, as was asked for";
  node.Do("POST /panel/api/clients/del/bob",
          [](const auto&) { return test::HttpAnswer("404 page not found", "404 X"); });
  EXPECT_FALSE(remote.DeleteClient(Context(), {.Email = "bob"})) << "that node has no such call";
}

TEST_F(RemoteTest, ASnapshotNeedsNothingButTheInbounds) {
  test::SmallNode node;
  EXPECT_THAT(RemoteOf(node.Record()).FetchTrafficSnapshot(Context())->Inbounds, IsEmpty());

  node.Succeed(listCall, R"([{"id":3,"tag":"web","settings":{"clients":[]},"up":5,
                              "clientStats":[{"email":"ann","down":8},{"email":"bob"}]}])");
  // Only emails that appear in clientStats are kept. From far-guid ann remains, while "made up"
  // and the number go; odd is no list, and nobody disappears because eve was its sole entry.
  node.Succeed("POST /panel/api/clients/onlinesByGuid",
               R"({"far-guid":["ann","made up",5],"odd":5,"nobody":["eve"]})");
  // A refusal here leaves the active inbounds empty and does not fail the snapshot.
  node.Refuse("POST /panel/api/clients/activeInbounds", "no");
  node.Calls();
  const auto snapshot = RemoteOf(node.Record()).FetchTrafficSnapshot(Context()).value();
  EXPECT_EQ(snapshot.Inbounds.at(0).ClientStats.at(0).Down, 8);
  EXPECT_EQ(snapshot.OnlineTree, (runtime::ListsByGuid{{"far-guid", {"ann"}}})) << "she alone is on the node";
  EXPECT_THAT(snapshot.ActiveInboundTree, IsEmpty());
  EXPECT_EQ(node.Calls().size(), 3);

  // An empty tree makes the snapshot ask for the flat list of online emails. Above, with a usable
  // tree, three calls were enough.
  node.Succeed("POST /panel/api/clients/onlinesByGuid", "{}");
  node.Succeed("POST /panel/api/clients/onlines", R"(["bob"])");
  EXPECT_THAT(RemoteOf(node.Record()).FetchTrafficSnapshot(Context())->OnlineEmails, ElementsAre("bob"));
  node.Refuse(listCall, "starting");
  EXPECT_EQ(textOf(RemoteOf(node.Record()).FetchTrafficSnapshot(Context())), "remote: starting");
}

TEST_F(RemoteTest, KernelModeIsPushedOnlyToANodeThatOffersIt) {
  test::SmallNode node;
  // With kernelMode set, the push depends on what the node's list answer offers. The second answer
  // below reports success and nothing more, so the push is refused instead of giving the node a
  // setting that it cannot apply.
  Inbound inbound = web(R"({"server":{"kernelMode":true}})");
  inbound.Protocol = "amneziawg";
  EXPECT_EQ(textOf(RemoteOf(node.Record()).PushNew(Context(), inbound, "web")), "");
  node.Do(listCall, [](const auto&) { return test::HttpAnswer(R"({"success":true})"); });
  EXPECT_THAT(textOf(RemoteOf(node.Record()).PushNew(Context(), inbound, "web")),
              testing::StartsWith("node far does not support AmneziaWG kernel mode"));
}

}  // namespace
