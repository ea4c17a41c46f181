// The websocket of an open page, whose user is logged in.
#pragma once

#include "app/panel_fixture.h"
#include "support/json.h"
#include "support/websocket_client.h"

namespace test {

class OpenPage {
 public:
  explicit OpenPage(const RunningPanel& panel) : socket_(panel.Port, "/ws", logIn(panel)) {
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
  static bool isPeriodic(std::string_view type) {
    return type == "status" || type == "traffic" || type == "client_stats" || type == "outbounds";
  }

  static std::string cookieOf(const Answer& answer) {
    const std::string cookie = answer.Header("Set-Cookie");
    return "Cookie: " + cookie.substr(0, cookie.find(';')) + "\r\n";
  }

  static std::string logIn(const RunningPanel& panel) {
    const Answer token = Ask(panel.Port, "GET /csrf-token");
    const std::string headers = fmt::format("{}X-CSRF-Token: {}\r\nContent-Type: application/json\r\n",
                                            cookieOf(token), FindText(Json(token.Body), "obj"));
    const json::object user{{"username", panel.Panel->NewUser->Username},
                            {"password", panel.Panel->NewUser->Password}};
    return cookieOf(Ask(panel.Port, "POST /login", headers, CompactJson(user)));
  }

  json::value read() { return Json(socket_.ReadText()); }

  WebSocketClient socket_;
};

}  // namespace test
