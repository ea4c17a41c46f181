// The websocket of an open page, whose user is logged in.
#pragma once

#include "app/panel_fixture.h"
#include "support/json.h"
#include "support/websocket_client.h"

namespace test {

// Logs in as the login page does. Returns the header with the session's cookie.
inline std::string LogIn(std::uint16_t port, const std::string& name, const std::string& password) {
  const auto cookieOf = [](const Answer& answer) {
    const std::string cookie = answer.Header("Set-Cookie");
    return "Cookie: " + cookie.substr(0, cookie.find(';')) + "\r\n";
  };
  const Answer token = Ask(port, "GET /csrf-token");
  const std::string headers = fmt::format("{}X-CSRF-Token: {}\r\nContent-Type: application/json\r\n",
                                          cookieOf(token), FindText(Json(token.Body), "obj"));
  const json::object user{{"username", name}, {"password", password}};
  return cookieOf(Ask(port, "POST /login", headers, CompactJson(user)));
}

class OpenPage {
 public:
  explicit OpenPage(const RunningPanel& panel, const std::string& path = "/ws")
      : socket_(panel.Port, path, headersFor(panel)) {
    Next("status");  // from now on it misses nothing
  }

  // Waits for the next message of this type, and returns its payload.
  json::value Next(std::string_view type) {
    for (;;)
      if (json::value message = read(); FindText(message, "type") == type) return message.at("payload");
  }

  // Returns type and payload of the next message that is not one of the periodic ones.
  std::string NextButFigures() {
    for (;;)
      if (const json::value message = read(); !isPeriodic(FindText(message, "type")))
        return fmt::format("{} {}", FindText(message, "type"), SortedJson(message.at("payload")));
  }

 private:
  static std::string headersFor(const RunningPanel& panel) {
    const std::string cookie =
        LogIn(panel.Port, panel.Panel->NewUser->Username, panel.Panel->NewUser->Password);
    const Answer token = Ask(panel.Port, "GET /csrf-token", cookie);
    return fmt::format("{}Sec-WebSocket-Protocol: {}\r\n", cookie, FindText(Json(token.Body), "obj"));
  }

  static bool isPeriodic(std::string_view type) {
    return type == "status" || type == "traffic" || type == "client_stats" || type == "outbounds";
  }

  json::value read() { return Json(socket_.ReadText()); }

  WebSocketClient socket_;
};

}  // namespace test
