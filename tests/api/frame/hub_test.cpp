/*
 * Starts a real server on the loopback address and reads what the hub sends to WebSocket clients,
 * frame by frame. The fixture's handler upgrades each request and joins the connection to the hub,
 * with a check and an audience that the tests set through atomics, as other threads read them. The
 * hub's clock stands at 7, which makes the expected texts exact. Pings come often, so tests that
 * wait for another frame skip those with opcode 9.
 */
#include "api/frame/hub.h"

#include <future>

#include <gtest/gtest.h>

#include "support/websocket_client.h"
#include "web/server.h"

namespace {

using namespace std::chrono_literals;
using test::WebSocketClient;

class HubTest : public testing::Test {
 protected:
  HubTest() {
    const auto handler = [this](web::Request&) {
      return web::Response{.Upgraded = [this](std::shared_ptr<web::WebSocket> connection) {
        hub.Join(
            std::move(connection),
            [this] { return throws ? throw std::runtime_error("out of luck") : welcome.load(); }, wanted);
        joined.release();
      }};
    };
    // Port 0 lets the system choose a free one, which connect() then asks the listener for.
    listener = web::Listener::Open("127.0.0.1", 0).value();
    server = web::Server::Start(listener, {}, handler, workers).value();
  }

  std::unique_ptr<WebSocketClient> connect(bool packed = false) {
    auto client = std::make_unique<WebSocketClient>(listener->Port(), "/ws", "", packed);
    // The client may finish its handshake before the handler has called Join. Without this wait a
    // broadcast right after connect() could miss the new page.
    joined.acquire();
    return client;
  }

  std::counting_semaphore<> joined{0};
  std::atomic<api::Audience> wanted = api::Audience::Full;
  std::atomic<bool> throws = false;
  std::atomic<bool> welcome = true;
  api::Hub hub{[] { return 7; }, 20ms};
  std::shared_ptr<const web::Listener> listener;
  WorkerPool workers{1};
  // Declared last and so destroyed first, while the hub, the workers and the flags that its
  // handler uses still exist.
  std::unique_ptr<web::Server> server;
};

TEST_F(HubTest, EveryPageGetsEveryMessageInOrder) {
  EXPECT_FALSE(hub.HasClients());
  const auto plain = connect();
  const auto packed = connect(true);
  EXPECT_TRUE(hub.HasClients());
  EXPECT_EQ(plain->Handshake.Status, 101);
  EXPECT_EQ(plain->Handshake.Header("Sec-WebSocket-Accept"), "s3pPLMBiTxaQ9kYGzzhZRbK+xOo=");

  // More than 65535 bytes, so the length no longer fits the 16-bit field of a WebSocket frame.
  const std::string long_(70'000, 'x');
  hub.Broadcast("status", {"{\"a\":1}"});
  hub.BroadcastInvalidate("clients");
  hub.BroadcastXrayState("stop", "");
  hub.Broadcast("traffic", {"\"" + long_ + "\""});
  for (const auto& client : {plain.get(), packed.get()}) {
    EXPECT_EQ(client->ReadText(), R"({"type":"status","payload":{"a":1},"time":7})");
    EXPECT_EQ(client->ReadText(), R"({"type":"invalidate","payload":{"type":"clients"},"time":7})");
    EXPECT_EQ(client->ReadText(),
              R"({"type":"xray_state","payload":{"state":"stop","errorMsg":""},"time":7})");
    EXPECT_EQ(client->ReadText(), R"({"type":"traffic","payload":")" + long_ + R"(","time":7})");
  }
}

TEST_F(HubTest, EachPageGetsTheNewsThatItWants) {
  const auto full = connect();
  EXPECT_FALSE(hub.HasClients(api::Audience::Brief));
  // Applies to the next connection only: `full` has joined already and keeps its audience.
  wanted = api::Audience::Brief;
  const auto brief = connect();
  EXPECT_TRUE(hub.HasClients(api::Audience::Full));
  EXPECT_TRUE(hub.HasClients(api::Audience::Brief));

  hub.Broadcast("inbounds", {"1"}, api::Audience::Full);
  EXPECT_EQ(full->ReadText(), R"({"type":"inbounds","payload":1,"time":7})");
  // A message without an audience goes to both pages, so one reads 2 and 4, the other 3 and 4. The
  // brief page's first text is 3, which shows that it never got "inbounds".
  hub.Broadcast("traffic", {"2"}, api::Audience::Full);
  hub.Broadcast("traffic", {"3"}, api::Audience::Brief);
  hub.Broadcast("traffic", {"4"});
  for (const char* payload : {"2", "4"})
    EXPECT_EQ(full->ReadText(), fmt::format(R"({{"type":"traffic","payload":{},"time":7}})", payload));
  for (const char* payload : {"3", "4"})
    EXPECT_EQ(brief->ReadText(), fmt::format(R"({{"type":"traffic","payload":{},"time":7}})", payload));
}

TEST_F(HubTest, TheNewestOfQuickChangesArrives) {
  const auto client = connect();
  const auto start = std::chrono::steady_clock::now();
  for (int i = 1; i <= 50; ++i) hub.Broadcast("inbounds", {std::to_string(i)});
  // Starts at 1 to count the text that ends the loop. The limit is one text plus one for each full
  // 250 ms: after 600 ms at most 1 + 2 = 3 of the 50 may have come.
  int texts = 1;
  while (client->ReadText() != R"({"type":"inbounds","payload":50,"time":7})") ++texts;
  EXPECT_LE(texts, 1 + (std::chrono::steady_clock::now() - start) / 250ms);
}

TEST_F(HubTest, WhatIsTooLongIsFetched) {
  const auto client = connect();
  // 11 << 20 is 11534336 bytes. The page is told only the type of the news, not the payload.
  hub.Broadcast("outbounds", {std::string(11 << 20, '1')});
  EXPECT_EQ(client->ReadText(), R"({"type":"invalidate","payload":{"type":"outbounds"},"time":7})");
}

TEST_F(HubTest, PingsAndClosesWhoIsNoLongerWelcome) {
  const auto client = connect();
  EXPECT_EQ(client->ReadFrame().Opcode, 9);
  // The check is repeated while the connection lasts, so a page that was let in can still be sent
  // away. Pings already under way may arrive before the close.
  welcome = false;
  WebSocketClient::Frame frame;
  while ((frame = client->ReadFrame()).Opcode == 9) {
  }
  EXPECT_EQ(frame.Opcode, 8);
  // A close frame starts with its code, high byte first: 3 * 256 + 240.
  EXPECT_EQ(frame.Payload, "\x03\xf0");  // 1008
}

TEST_F(HubTest, AnExceptionInTheCheckOfAClientClosesOnlyItsConnection) {
  throws = true;
  EXPECT_EQ(connect()->ReadFrame().Opcode, 8);
  // The second connection must still get its ping, which shows that the hub keeps working after
  // the exception.
  throws = false;
  EXPECT_EQ(connect()->ReadFrame().Opcode, 9);
}

TEST_F(HubTest, AnswersTheBrowserAndIgnoresItsTexts) {
  const auto client = connect();
  // The text gets no reply: the first frame that isn't a ping is the pong, which repeats the
  // payload of the client's own ping.
  client->Send(1, "hello");
  client->Send(9, "still there?");
  WebSocketClient::Frame frame;
  while ((frame = client->ReadFrame()).Opcode == 9) {
  }
  EXPECT_EQ(frame.Opcode, 10);
  EXPECT_EQ(frame.Payload, "still there?");
  client->Send(8, "");
  while ((frame = client->ReadFrame()).Opcode == 9) {
  }
  EXPECT_EQ(frame.Opcode, 8);
  EXPECT_EQ(client->ReadFrame().Opcode, -1);
}

TEST_F(HubTest, AStoppedServerSendsThePagesAway) {
  const auto client = connect();
  // Runs on another thread, because the client has to read the close frame and answer it while the
  // server is stopping.
  auto stopped = std::async(std::launch::async, [&] { return server->Stop(); });
  WebSocketClient::Frame frame;
  while ((frame = client->ReadFrame()).Opcode == 9) {
  }
  EXPECT_EQ(frame.Payload, "\x03\xe9");  // 1001
  client->Send(8, frame.Payload);
  EXPECT_TRUE(stopped.get());
  EXPECT_FALSE(hub.HasClients());
}

}  // namespace
