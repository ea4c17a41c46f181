/*
 * Turns events into alert mails and compares their subjects and rows, then sends two alerts
 * through a real SMTP server. AlertOf decides whether an event is worth an alert, and
 * FormatAlertMail words it in English with the host's name in front. The helper `format` joins
 * these two steps and reduces the HTML to its rows, so that the table of cases stays readable.
 */
#include "notify/mail/alerts.h"

#include <gmock/gmock.h>

#include "model/events.h"
#include "notify/mail/mail_fixture.h"
#include "notify/settings_fixture.h"

namespace {

using testing::HasSubstr;

// Both fields stay empty for an event without an alert, which is what the cases "unknown" and a
// CPU load of 79 expect.
struct Shown {
  std::string Subject;
  std::string Rows;  // the labels and values
};

Shown format(const Event& event) {
  const web::Languages languages;
  // The threshold of 80 is what lets 91.5 through and stops 79.
  const auto alert = notify::AlertOf(event, {.Thresholds = {{"cpu.high", 80}}});
  if (!alert) return {};
  const notify::AlertMail mail = notify::FormatAlertMail(*alert, "host", {languages, "en-US"});
  // The rows are the one line after the heading; 6 is the length of "</h2>\n".
  const std::size_t begin = mail.Html.find("</h2>\n") + 6;
  std::string rows = mail.Html.substr(begin, mail.Html.find('\n', begin) - begin);
  // A row like <p><b>Node:</b> a</p> becomes "Node: a; ". The span around a status stays, so the
  // cases check its color too. The inner loop ends because no replacement contains the text it
  // replaces.
  for (const auto& [from, to] : {std::pair("<p><b>", ""), std::pair("</b>", ""), std::pair("</p>", "; ")})
    for (std::size_t at; (at = rows.find(from)) != rows.npos;)
      rows.replace(at, std::string_view(from).size(), to);
  return {mail.Subject, rows};
}

TEST(AlertMailTest, TellsEachEvent) {
  const std::string up = "Status: <span style=\"color:green\">UP</span>; ";
  const std::string down = "Status: <span style=\"color:red\">DOWN</span>; ";
  const std::string failed = "Status: <span style=\"color:red\">FAILED</span>; ";
  // The user name arrives already escaped and must not be escaped a second time, whereas the node
  // name "n<1>" is escaped in the rows and left as it is in the subject.
  const LoginEventData login{.Username = "a&lt;b", .IP = "192.0.2.1", .Time = "now", .Status = "success"};
  LoginEventData wrong = login;
  wrong.Status = "fail";
  wrong.Reason = "invalid credentials";
  // Rows without a value are left out: a node that is down without health data shows neither delay
  // nor error. A login event without LoginEventData is told as failed, with the event's second
  // field as its source.
  const struct {
    ::Event Event;
    std::string Subject;
    std::string Rows;
  } cases[] = {
      {{"node.up", "n<1>", NodeHealthData{.LatencyMs = 12}},
       "host Node n<1> is UP",
       up + "Node: n&lt;1&gt;; Delay: 12ms; "},
      {{"node.down", "a, b (+3)"}, "host Node a, b (+3) is DOWN", down + "Node: a, b (+3); "},
      {{"node.down", "n", NodeHealthData{.XrayError = "<a href=x>"}},
       "host Node n is DOWN",
       down + "Node: n; Error: &lt;a href=x&gt;; "},
      {{"outbound.up", "t", OutboundHealthData{}}, "host Outbound t is UP", up + "Outbound: t; "},
      {{"outbound.down", "t", OutboundHealthData{-1, "probe failed"}},
       "host Outbound t is DOWN",
       down + "Outbound: t; Error: probe failed; "},
      {{"xray.crash", "", std::string("exit status 1")},
       "host Xray CRASHED",
       "Status: <span style=\"color:red\">CRASHED</span>; Error: exit status 1; "},
      {{"xray.crash"}, "host Xray CRASHED", "Status: <span style=\"color:red\">CRASHED</span>; "},
      {{"panel.copy", "a, b"},
       "host Another server runs on a copy of this panel's database. Open the overview, and say which of the "
       "two shall lead these nodes: a, b",
       "Node: a, b; "},
      {{"cpu.high", "", SystemMetricData{.Percent = 91.5}},
       "host CPU Load 91.50% exceeds the threshold of 80%",
       "Status: <span style=\"color:orange\">HIGH</span>; "},
      {{"cpu.high", "", SystemMetricData{.Percent = 79}}, "", ""},
      {{"login.attempt", "192.0.2.1", login},
       "host ✅ Logged in to the panel successfully.",
       "Status: <span style=\"color:green\">SUCCESS</span>; Username: a&lt;b; IP: 192.0.2.1; "},
      {{"login.attempt", "192.0.2.1", wrong},
       "host ❗️Login attempt to the panel failed.",
       failed + "Reason: invalid credentials; Username: a&lt;b; IP: 192.0.2.1; "},
      {{"login.attempt", "192.0.2.1"},
       "host ❗️Login attempt to the panel failed.",
       failed + "Source: 192.0.2.1; "},
      {{"unknown"}, "", ""},
  };
  for (const auto& [event, subject, rows] : cases) {
    const Shown mail = format(event);
    EXPECT_EQ(mail.Subject, subject);
    // The subject is printed on failure because it tells which case the rows belong to.
    EXPECT_EQ(mail.Rows, rows) << subject;
  }
}

TEST(AlertMailerTest, EachRecipientGetsAMailOfHisOwn) {
  test::MailServer server(test::MailServer::Plain);
  test::StoredSettings stored({{"smtpHost", "127.0.0.1"},
                               {"smtpPort", std::to_string(server.Port)},
                               {"smtpFrom", "panel@example.org"}});
  const web::Languages languages;
  const notify::EmailService mail(stored.Settings, SystemClock);
  const notify::AlertMailer alerts(stored.Settings, languages, mail);
  // The mail is fetched before the next one is sent, so it surely belongs to this recipient. The
  // line break right after the address proves that the To header names nobody else after him.
  for (const std::string recipient : {"ann@example.org", "bob@example.org"}) {
    ASSERT_TRUE(alerts.Send({}, recipient, {notify::Occasion::NodeDown, {{notify::Fact::Node, "a"}}}));
    const auto received = server.Next();
    EXPECT_THAT(received.Headers, AllOf(HasSubstr("Node a"), HasSubstr("To: " + recipient + "\n")));
  }
}

}  // namespace
