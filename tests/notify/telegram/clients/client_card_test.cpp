/*
 * Builds client cards from fixed facts and compares their text with what is expected. ClientCard
 * joins what the panel knows of the clients (CardFacts) with the traffic record of one of them,
 * while CardLines chooses the lines to show. Most tests switch lines off to look at one part: the
 * reason for a missing service, the advice to the client, or the expiry. The last test covers
 * ExtendExpiry, whose results have the same form as the expiry on the card: 0 for no end, a
 * negative number for a time that starts with the first use, otherwise a moment.
 */
#include "notify/telegram/clients/client_card.h"

#include <gmock/gmock.h>

#include "base/time/time_zone.h"
#include "notify/telegram/clients/client_screens.h"

namespace {

using namespace notify::telegram;
using testing::HasSubstr;

constexpr UnixMs now = 1'700'000'000'000;
constexpr std::int64_t hour = 3'600'000, day = 24 * hour;

const TimeZone zone = TimeZone::Load("Asia/Tehran").value();  // of the panel, not of the machine

std::string dateOf(UnixMs moment) { return FormatTime(moment, zone); }

TEST(ClientCardTest, TellsAllThatIsKnown) {
  const web::Languages languages;
  const Texts texts(languages, "en-US", zone);
  // Inbound 2 has no name and is shown by its number. Ben is known only as online, so his card has
  // to do without an entry among the clients.
  const CardFacts facts{
      .Clients = {{"<anna>",
                   {.IsEnabled = true, .Inbounds = DescribeInbounds({{1, "home"}, {2, ""}}, {1, 2})}}},
      .Online = {"ben"},
      .Now = now};
  // Enabled and Active have different sources: the first is IsEnabled of the facts, the second is
  // Enable of this record, so one can say yes and the other no. The total is 1024 + 2048 = 3072
  // bytes, or 3.00KB.
  const ClientTraffic anna{.Enable = false, .Email = "<anna>", .Up = 1024, .Down = 2048, .LastOnline = now};
  EXPECT_EQ(ClientCard(texts, facts, anna).Markup(),
            "📧 Email: &lt;anna&gt;\r\n🔗 Inbounds: home, #2\r\n🔘 Enabled: ✅ Yes\r\n"
            "🌐 Connection: ⚪ Offline\r\n🕓 Last Online: " +
                dateOf(now) +
                "\r\n💡 Active: ❌ No\r\n📅 Expire Date: ♾ Unlimited\r\n"
                "🔼 Upload: 1.00KB\r\n🔽 Download: 2.00KB\r\n📊 Total: 3.00KB / ♾ Unlimited\r\n");
  // For somebody online no line about the last time comes between Connection and Active.
  EXPECT_THAT(ClientCard(texts, facts, {.Email = "ben"}).Markup(),
              HasSubstr("Connection: 🟢 Online\r\n💡"));
}

TEST(ClientCardTest, TellsWhyAClientIsNotServed) {
  const web::Languages languages;
  const Texts texts(languages, "en-US", zone);
  const CardLines lines{.Online = false, .Expiry = false, .Traffic = false};
  // The first value tells whether the client is served at all. If not, the reason gets ⛔,
  // otherwise ⚠️. The reason also takes the place of the Enabled and Active lines, which aren't
  // switched off here.
  CardFacts facts{.Clients = {{"a", {.Service = {false, {{"usedUp"}}}}}}, .Remarks = {{7, "home"}}};
  EXPECT_EQ(ClientCard(texts, facts, {.Email = "a"}, lines).Markup(),
            "📧 Email: a\r\n⛔ The traffic is used up\r\n");
  // The 7 is looked up in Remarks, which gives "home".
  facts.Clients["a"] = {.IsEnabled = true, .Service = {true, {{"serverAway", {7}}}}};
  EXPECT_EQ(ClientCard(texts, facts, {.Enable = true, .Email = "a"}, lines).Markup(),
            "📧 Email: a\r\n⚠️ Server can&#39;t be reached: home\r\n");

  // Who is switched off comes back if he renews, as long as he may.
  facts.Clients["a"] = {.Service = {false, {{"off"}}}};
  // One of two renewals is used, so another one is due when the time ends. With ResetCount at 2
  // none is left, and the promise has to go.
  ClientTraffic anna{.Email = "a", .ExpiryTime = now, .Reset = 30, .ResetMax = 2, .ResetCount = 1};
  EXPECT_THAT(ClientCard(texts, facts, anna, lines).Markup(),
              HasSubstr("⛔ Switched off\r\n🔄 Comes back on " + dateOf(now)));
  anna.ResetCount = 2;
  EXPECT_EQ(ClientCard(texts, facts, anna, lines).Markup(), "📧 Email: a\r\n⛔ Switched off\r\n");
}

TEST(ClientCardTest, TellsAClientWhatHeCanDo) {
  const web::Languages languages;
  const Texts texts(languages, "en-US", zone);
  // Reasons that mean the same to a client become one line: a stopped core and a server out of
  // reach give a single sentence. In the last case both servers are named in it, 8 by its number
  // for want of a remark, and it comes before the advice on devices although that reason was given
  // first.
  const struct {
    ClientService Service;
    std::string Advice;
  } cases[] = {
      {{false, {{"off"}}}, "⛔ Your access is switched off. Ask whoever gave it to you."},
      {{false, {{"coreStopped", {7}}, {"serverAway", {8}}}},
       "⛔ The server isn't working just now. Try again later."},
      {{true, {{"beyondIps"}, {"coreStopped", {7}}, {"serverAway", {8}}}},
       "⚠️ These servers aren't working just now: home, #8. Choose another one in your app.\r\n"
       "⚠️ More of your devices are connected than may be at once, so some of them lose the connection. "
       "Disconnect one."},
  };
  const CardLines lines{.Advice = true, .Online = false, .Expiry = false, .Traffic = false};
  for (const auto& [service, advice] : cases) {
    const CardFacts facts{.Clients = {{"a", {.IsEnabled = true, .Service = service}}},
                          .Remarks = {{7, "home"}}};
    EXPECT_EQ(PlainText(ClientCard(texts, facts, {.Enable = true, .Email = "a"}, lines)),
              "📧 Email: a\r\n" + advice + "\r\n");
  }
}

TEST(ClientCardTest, TellsWhenAClientExpires) {
  const web::Languages languages;
  const Texts texts(languages, "en-US", zone);
  const struct {
    UnixMs Expiry;
    bool Enable;
    std::string Line;
  } cases[] = {
      {-3 * day, true, "Expires In: 3 Days"},
      {-5 * hour, true, "Expires In: 5 Hours"},
      {-hour / 2, true, "Expires In: 30 Minutes"},
      {now + 30 * hour, true, "Expires In: 30 Hours"},
      {now + hour - 60'000, true, "Expires In: 59 Minutes"},
      {now + 30 * hour, false, "Expire Date: " + dateOf(now + 30 * hour) + " (1 Days 6 Hours )"},
      {now + 49 * hour + 60'000, true,
       "Expire Date: " + dateOf(now + 49 * hour + 60'000) + " (2 Days 1 Hours 1 Minutes)"},
      {now - hour, false, "Expire Date: " + dateOf(now - hour)},
  };
  const CardLines onlyExpiry{
      .Enabled = false, .Online = false, .Active = false, .Expiry = true, .Traffic = false};
  for (const auto& [expiry, enable, line] : cases)
    EXPECT_EQ(
        ClientCard(texts, {.Now = now}, {.Enable = enable, .Email = "a", .ExpiryTime = expiry}, onlyExpiry)
            .Markup(),
        "📧 Email: a\r\n📅 " + line + "\r\n");
}

TEST(ClientCardTest, DaysAreAddedToWhatIsLeft) {
  // In UTC no clock is ever changed, so each added day has exactly 24 hours and the sums below
  // hold.
  const auto extended = [](UnixMs end, std::int64_t days) {
    return ExtendExpiry(end, days, now, Calendar(TimeZone::Utc()));
  };
  EXPECT_EQ(extended(now + day, 30), now + 31 * day);
  // What ended yesterday isn't extended from yesterday: the 30 days become a length that starts
  // with the next use.
  EXPECT_EQ(extended(now - day, 30), -30 * day);  // from the next use on
  EXPECT_EQ(extended(0, 30), -30 * day);
  // A time that hasn't started yet grows: 10 and 30 days make 40.
  EXPECT_EQ(extended(-10 * day, 30), -40 * day);
  // Zero days mean no end at all.
  EXPECT_EQ(extended(now + day, 0), 0);
  // A sum that would overflow must still lie in the future, or a huge extension would cut the
  // client off.
  EXPECT_GT(extended(now + day, std::numeric_limits<std::int64_t>::max()), now);
}

}  // namespace
