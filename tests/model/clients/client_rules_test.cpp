/*
 * Tests the rules for single fields of a client, and how a missing traffic reset is filled in.
 * Validation changes nothing and reports the first problem as a line of text, while normalisation
 * replaces values without reporting anything.
 */
#include "model/clients/client_rules.h"

#include <gtest/gtest.h>

namespace {

std::string check(const Client& client) {
  const auto valid = ValidateClientFields(client);
  return valid ? "" : valid.error().Text;
}

TEST(ClientRulesTest, SayWhatIsWrongWithAClient) {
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
  };
  for (const auto& [client, error] : cases) EXPECT_EQ(check(client), error);
}

TEST(ClientRulesTest, NoTrafficResetMeansNever) {
  Client client;
  NormalizeClientTrafficReset(client);
  EXPECT_EQ(client.TrafficReset, "never");
  EXPECT_EQ(client.TrafficResetDay, 1);
  // Normalisation cuts a day that is too high down to 31, whereas validation refuses 40 above.
  // Which of them runs first therefore decides whether such a client is accepted.
  EXPECT_EQ(NormalizeTrafficResetDay(32), 31);
}

}  // namespace
