#include <set>

#include <gmock/gmock.h>

#include "model/events.h"
#include "notify/figures.h"
#include "notify/telegram/reports/reports.h"

namespace {

using namespace notify;
using namespace notify::telegram;

TEST(TelegramAlerts, TellEachEventInItsWords) {
  const web::Languages languages;
  const Texts texts(languages, "en-US");
  const std::string host = HostName("unknown"), head = "<b>📡 " + host + "</b>\n";
  const EventFilter filter{.Thresholds = {{"cpu.high", 80}, {"memory.high", 80}}};
  const std::pair<Event, std::string> cases[] = {
      {{"node.up", "a<b", NodeHealthData{.LatencyMs = 5}}, head + "🟢 Node a&lt;b is UP\nDelay: 5ms"},
      {{"node.down", "a, b"}, head + "🔴 Node a, b is DOWN"},
      {{"outbound.up", "out"}, head + "Outbound out is UP"},
      {{"outbound.down", "out", OutboundHealthData{.Delay = 7, .Error = "<refused>"}},
       head + "Outbound out is DOWN\nError: &lt;refused&gt;\nDelay: 7ms"},
      {{"xray.crash", "", std::string("exit 1")}, head + "🔥 Xray CRASHED\nError: exit 1"},
      {{"xray.crash", "", std::string()}, head + "🔥 Xray CRASHED"},
      {{"client.disturbs", "ann", std::string("too much")},
       head + "🟠 Client ann disturbed others\nError: too much"},
      {{"panel.copy", "a, b"},
       head +
           "🟠 Another server runs on a copy of this panel's database. Open the overview, and say which of "
           "the two shall lead these nodes: a, b"},
      {{"cpu.high", "", SystemMetricData{.Percent = 91.5}},
       head + "🔴 CPU Load 91.50% exceeds the threshold of 80%"},
      {{"memory.high", "", SystemMetricData{.Percent = 91.5}},
       head + "🔴 Memory Load 91.50% exceeds the threshold of 80%"},
      {{"login.attempt", "192.0.2.1", LoginEventData{"ann", "192.0.2.1", "now", "success"}},
       "✅ Logged in to the panel successfully.\r\n💻 Host: " + host +
           "\r\n👤 Username: ann\r\n🌐 IP: 192.0.2.1\r\n⏰ Time: now\r\n"},
      {{"login.attempt", "192.0.2.1"}, head + "Login failed from 192.0.2.1"},
      {{"login.attempt", "192.0.2.1", LoginEventData{"&lt;a&gt;", "192.0.2.1", "now", "fail", "wrong"}},
       "❗️Login attempt to the panel failed.\r\n💻 Host: " + host +
           "\r\n❗️ Reason: wrong\r\n👤 Username: &lt;a&gt;\r\n🌐 IP: 192.0.2.1\r\n⏰ Time: now\r\n"},
  };
  std::set<Occasion> told;
  for (const auto& [event, expected] : cases) {
    const Alert alert = AlertOf(event, filter).value();
    told.insert(alert.About);
    EXPECT_EQ(FormatAlert(texts, alert).Markup(), expected);
  }
  EXPECT_EQ(told.size(), Occasions) << "an event is missing here, or in factsOf (notify/alert.cpp)";
}

}  // namespace
