/*
 * Checks the rules a client has to meet before it is saved: its own fields, the traffic reset
 * defaults and the keepAlive its protocol allows. Each check comes in a strict form and in one
 * that is given the stored clients and lets old values stay as long as they aren't changed.
 * Results are compared as text, where an empty string means that the rule is met.
 */
#include "model/clients/rules.h"

#include <gtest/gtest.h>

namespace {

Client withKeepAlive(const char* email, const char* text) {
  return {.KeepAlive = KeepAliveValue{text}, .Email = email};
}

std::string textOf(const Result<void>& result) { return result ? "" : result.error().Text; }

TEST(ClientRulesTest, SayWhatIsWrongWithAClient) {
  // A blank email counts as missing, even if it is an ideographic space, but the same space in the
  // optional subId is an invalid character. reset may go with resetDay but not with resetWeekday.
  // The latest expiry accepted here, 253402343999 seconds, is the last second of 9999 in UTC plus
  // 12 hours. trafficResetDay is checked even for a daily reset, which has no use for a day of the
  // month.
  const struct {
    Client client;
    const char* error;
  } cases[] = {
      {{.Email = "Ян_1.a+b:%'\"@example.org", .SubID = "a-b_c"}, ""},
      {{.Email = "a\xFF"
                 "b"},
       ""},  // no UTF-8, but harmless
      {{}, "client email is required\n"},
      {{.Email = " \u3000"}, "client email is required\n"},
      {{.Email = "a/b"}, "client email contains an invalid character: a/b\n"},
      {{.Email = "a\\b"}, "client email contains an invalid character: a\\b\n"},
      {{.Email = "regexp:.*"}, "client email contains an invalid character: regexp:.*\n"},
      {{.Email = "a b"}, "client email contains an invalid character: a b\n"},
      {{.Email = "a\x7F"}, "client email contains an invalid character: a\x7F\n"},
      {{.Email = "a\u00A0b"}, "client email contains an invalid character: a\u00A0b\n"},
      {{.Email = "a", .SubID = "\u3000"}, "client subId contains an invalid character: \u3000\n"},
      {{.Email = "a", .Reset = 30, .ResetDay = 15}, ""},
      {{.Email = "a", .ResetDay = 32}, "client resetDay must be between 0 and 31, got: 32\n"},
      {{.Email = "a", .ResetWeekday = 7}, ""},
      {{.Email = "a", .ResetWeekday = 8}, "client resetWeekday must be between 0 and 7, got: 8\n"},
      {{.Email = "a", .ResetWeekday = -1}, "client resetWeekday must be between 0 and 7, got: -1\n"},
      {{.Email = "a", .Reset = 30, .ResetWeekday = 3},
       "client weekly renewal cannot be combined with reset or resetDay\n"},
      {{.Email = "a", .ResetMax = -1}, "client resetMax must not be negative, got: -1\n"},
      {{.Email = "a", .TrafficReset = "monthly", .TrafficResetDay = 31}, ""},
      {{.Email = "a", .TrafficReset = "Daily"},
       "client trafficReset must be never, hourly, daily, weekly or monthly, got: Daily\n"},
      {{.Email = "a", .TrafficReset = "daily", .TrafficResetDay = 40},
       "client trafficResetDay must be between 0 and 31, got: 40\n"},
      {{.Email = "a", .ExpiryTime = 253'402'343'999'000}, ""},  // the end of 9999 in the far west
      {{.Email = "a", .ExpiryTime = 1'800'000'000'000'000'000},
       "client expiryTime must be in milliseconds and before the year 10000, got: 1800000000000000000\n"},
  };
  for (const auto& [client, error] : cases) EXPECT_EQ(textOf(ValidateClientFields(client)), error);
}

TEST(ClientRulesTest, WhatIsStoredMayStay) {
  // The space, the slash and the expiry would each be refused in a new client.
  const Client stored{.Email = "Anna Smith", .ExpiryTime = INT64_MAX, .SubID = "a/b"};
  Client client = stored;
  client.Comment = "new";
  // None of the three has changed, so a new comment can be saved without repairing them first.
  EXPECT_EQ(textOf(ValidateClientFields(client, stored)), "");
  // Now the email differs from the stored one and is checked, while the old subId and expiry still
  // pass.
  client.Email = "Anna Smyth";
  EXPECT_EQ(textOf(ValidateClientFields(client, stored)),
            "client email contains an invalid character: Anna Smyth\n");
}

TEST(ClientRulesTest, NoTrafficResetMeansNever) {
  Client client;
  // An empty reset becomes "never", and the day ends up within 1 to 31.
  NormalizeClientTrafficReset(client);
  EXPECT_EQ(client.TrafficReset, "never");
  EXPECT_EQ(client.TrafficResetDay, 1);
  // A day that is too large is lowered to the last possible one, not refused.
  EXPECT_EQ(NormalizeTrafficResetDay(32), 31);
}

TEST(ClientRulesTest, KeepAliveDependsOnTheProtocol) {
  // The vless protocol has no keepAlive here, so even text that is no number passes.
  EXPECT_EQ(textOf(ValidateClientsKeepAlive("vless", {withKeepAlive("a", "soon")})), "");
  EXPECT_EQ(textOf(ValidateClientsKeepAlive("wireguard", {{.Email = "a"}, withKeepAlive("b", "25")})), "");
  EXPECT_EQ(textOf(ValidateClientsKeepAlive("amneziawg", {withKeepAlive("a", "10-20")})), "");
  // The check of a list names the client in front of the message and escapes the quote in its
  // email. The check of a single client below returns the bare message.
  EXPECT_EQ(textOf(ValidateClientsKeepAlive("wireguard", {withKeepAlive("a\"b", "10-20")})),
            R"(client "a\"b": keepAlive ranges are supported only for AmneziaWG clients)");
  EXPECT_EQ(textOf(ValidateClientKeepAlive("wireguard", withKeepAlive("a", "65536"))),
            "keepAlive must be an integer from 0 to 65535");
}

TEST(ClientRulesTest, StoredKeepAliveNumbersMayStay) {
  // None of these four would pass the strict check for wireguard.
  const std::vector<Client> stored{withKeepAlive("Alice", "70000"), withKeepAlive("bob", "-1"),
                                   withKeepAlive("carl", "070"), withKeepAlive("dora", "10-20")};
  const struct {
    // The email under which the client is stored, needed when it is being renamed. If empty, the
    // client's own email is looked up, and alice finds Alice because case doesn't matter.
    const char* email;
    Client client;
    bool passes;
  } cases[] = {
      {"", withKeepAlive("alice", "70000"), true},  {"", withKeepAlive("alice", "70001"), false},
      {"bob", withKeepAlive("robert", "-1"), true}, {"", withKeepAlive("robert", "-1"), false},
      {"", withKeepAlive("carl", "070"), false},    {"", withKeepAlive("dora", "10-20"), false},
  };
  // A stored number may stay if it is the same: 70000 passes, 70001 doesn't. For robert, -1 passes
  // only when bob is named as the entry he was. "070" and the range are refused although they are
  // stored, since the exception is for plain numbers.
  for (const auto& [email, client, passes] : cases)
    EXPECT_EQ(ValidateClientKeepAliveAgainstExisting("wireguard", stored, email, client).has_value(), passes)
        << client.Email << " " << client.KeepAlive->Text;
  EXPECT_TRUE(ValidateClientsKeepAliveAgainstExisting("wireguard", {withKeepAlive("bob", "-1")}, stored));
  // eve has no stored entry to refer to, so the strict check applies, and its dash makes -1 a
  // range.
  EXPECT_EQ(
      textOf(ValidateClientsKeepAliveAgainstExisting("wireguard", {withKeepAlive("eve", "-1")}, stored)),
      R"(client "eve": keepAlive ranges are supported only for AmneziaWG clients)");
}

}  // namespace
