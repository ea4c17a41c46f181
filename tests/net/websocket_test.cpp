#include "net/websocket.h"

#include <gmock/gmock.h>

#include "support/websocket_server.h"

namespace {

using namespace std::chrono_literals;
using test::Peer;
using test::SmallServer;
using testing::HasSubstr;

std::string urlOf(const SmallServer& server, const std::string& path = "/") {
  return fmt::format("ws://127.0.0.1:{}{}", server.Port(), path);
}

TEST(WebSocketTest, ExchangesMessagesAndAnswersPings) {
  std::string request, pong, text;
  SmallServer server([&](Peer& peer) {
    request = test::OpenWebSocket(peer);
    peer.Write(
        "\x01\x03"
        "hel");  // in two parts, with a ping between them
    peer.Write(
        "\x89\x02"
        "me"
        "\x80\x02"
        "lo");
    pong = test::ReadFrame(peer);
    text = test::ReadFrame(peer);
    peer.Write(
        "\x81\x03"
        "yes"
        "\x88\x06\x0f\xac"
        "gone");
    test::ReadFrame(peer);
  });
  const auto socket = net::WebSocket::Open({}, urlOf(server, "/?v=10&encoding=json"));
  ASSERT_TRUE(socket) << socket.error().Text;
  EXPECT_EQ((*socket)->Read({}).value(), "hello");
  ASSERT_TRUE((*socket)->Send({}, "ready?"));
  EXPECT_EQ((*socket)->Read({}).value(), "yes");
  EXPECT_THAT(request, HasSubstr("GET /?v=10&encoding=json HTTP/1.1\r\n"));
  EXPECT_EQ(pong, "\x8Ame");
  EXPECT_EQ(text, "\x81ready?");
  EXPECT_EQ((*socket)->CloseCode(), 0);
  EXPECT_EQ((*socket)->Read({}).error().Text, "websocket: close 4012 gone");
  EXPECT_EQ((*socket)->CloseCode(), 4012);
}

TEST(WebSocketTest, AReadThatEndsInTimeGoesOnLater) {
  SmallServer server([&](Peer& peer) {
    test::OpenWebSocket(peer);
    peer.Write("\x81\x05he");
    test::ReadFrame(peer);
    peer.Write("llo");
    test::ReadFrame(peer);
  });
  const auto socket = net::WebSocket::Open({}, urlOf(server)).value();
  EXPECT_TRUE(socket->Read(Context().WithTimeout(20ms)).error().Is(Expired));
  ASSERT_TRUE(socket->Send({}, "go on"));
  EXPECT_EQ(socket->Read({}).value(), "hello");
  const Context caller = Context().WithCancel();
  std::thread canceller([&] { caller.Cancel(); });
  EXPECT_TRUE(socket->Read(caller).error().Is(Cancelled));
  canceller.join();
}

TEST(WebSocketTest, TellsWhyNothingWasOpened) {
  SmallServer refuses([](Peer& peer) {
    peer.ReadRequest();
    peer.Write(test::HttpAnswer("", "502 Bad Gateway"));
  });
  SmallServer hangsUp([](Peer& peer) { peer.ReadRequest(); });
  SmallServer silent([](Peer& peer) { peer.Read(1 << 20); });
  const auto errorOf = [](const std::string& url, const Context& context = {}) {
    const auto socket = net::WebSocket::Open(context, url);
    return socket ? "no error" : socket.error().Text;
  };
  EXPECT_EQ(errorOf(urlOf(refuses)), "websocket: bad handshake: HTTP 502");
  EXPECT_EQ(errorOf(urlOf(hangsUp)), "websocket: unexpected EOF");
  EXPECT_EQ(errorOf(urlOf(silent), Context().WithTimeout(500ms)), "context deadline exceeded");
  EXPECT_EQ(errorOf("http://127.0.0.1/"), "unsupported protocol scheme \"http\"");
}

}  // namespace
