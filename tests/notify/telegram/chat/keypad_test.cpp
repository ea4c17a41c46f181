/*
 * Checks the number pad and the pickers of usual limits. The bot keeps no number between presses:
 * each button's data holds the code, the subject, the number so far and the key, and PressKey
 * works out the next number from the last two. The tests follow this from the arithmetic to the
 * rows that a user sees.
 */
#include "notify/telegram/chat/keypad.h"

#include <gmock/gmock.h>

#include "notify/telegram/chat/chat_fixture.h"

namespace {

using namespace notify::telegram;
using KeypadTest = test::TelegramTest;

TEST(Keypad, KeysChangeTheNumberAsOnAPhone) {
  std::int64_t value = 0;
  for (const auto& [key, expected] : std::initializer_list<std::pair<std::int64_t, std::int64_t>>{
           {1, 1}, {2, 12}, {3, 123}, {KeypadErase, 12}, {KeypadClear, 0}, {KeypadErase, 0}, {0, 0}})
    EXPECT_EQ(value = UpdateNumericInput(value, key), expected);
  // A digit is appended by 99'999 * 10 + 8 = 999'998, one below the limit; with 9 the limit is
  // reached.
  EXPECT_EQ(UpdateNumericInput(99'999, 8), KeypadLimit - 1);
  EXPECT_EQ(UpdateNumericInput(99'999, 9), KeypadLimit);
  // Multiplying this by ten would overflow, so the bound has to be checked first.
  EXPECT_GE(UpdateNumericInput(INT64_MAX, 9), KeypadLimit);  // typed by hand
}

TEST_F(KeypadTest, EachKeyCarriesTheNumberSoFar) {
  const Keypad keypad{.Code = "ip_limit",
                      .Subject = "7",
                      .CancelData = "client_cancel",
                      .ConfirmText = "tgbot.buttons.confirmNumber"};
  Anna.Say("/start");
  ASSERT_TRUE(Api->SendMessage({}, Me, Html("Limit"), NumericKeypad(Texts, keypad, 12)));
  EXPECT_EQ(Anna.Read(),
            "> /start\nLimit\n[❌ Cancel]\n[✅ Confirm: "
            "12]\n[1][2][3]\n[4][5][6]\n[7][8][9]\n[🔄][0][⬅️]\n");

  // Zero stands for no limit, and the confirming button says so.
  EXPECT_EQ(NumericKeypad(Texts, keypad, 0)[1][0].Label, "✅ Confirm: ♾ Unlimited");

  const ButtonRows rows = NumericKeypad(Texts, keypad, 12);
  // Row 0 cancels and row 1 confirms, so the digits begin in row 2. The ending _c confirms the
  // number, and _in presses the key that comes last.
  EXPECT_EQ(rows[1][0].Data, "ip_limit_c " + keypad.Subject + " 12");
  EXPECT_EQ(rows[3][1].Data, "ip_limit_in " + keypad.Subject + " 12 5");
  EXPECT_EQ(rows[5][2].Data, "ip_limit_in " + keypad.Subject + " 12 -1");
  // Without a subject its place is left out, so the number follows the code directly.
  EXPECT_EQ(
      NumericKeypad(Texts, {.Code = "add_client_reset_exp", .ConfirmText = "tgbot.buttons.confirmNumberAdd"},
                    0)[5][0]
          .Data,
      "add_client_reset_exp_in 0 -2");
}

TEST(Keypad, APressOpensChangesOrLeavesIt) {
  // Turns a step into one text to compare: the new number if there is one, or else the id of the
  // answer.
  const auto press = [](std::vector<std::string> numbers) {
    const KeypadStep step = PressKey(numbers);
    return step.Value ? std::to_string(*step.Value) : std::string(step.Answer);
  };
  const std::string unchanged = "tgbot.answers.successfulOperation", refused = "tgbot.answers.errorOperation";
  EXPECT_EQ(press({"0"}), "0");
  EXPECT_EQ(press({"12", "5"}), "125");
  // Erasing at zero changes nothing. No number comes back, as Telegram refuses an edit that leaves
  // a message as it was.
  EXPECT_EQ(press({"0", "-1"}), unchanged);
  EXPECT_EQ(press({"99999", "8"}), "999998");
  EXPECT_EQ(press({"99999", "9"}), refused);
  // Nothing at all, letters behind a digit, an empty number, and one number too many.
  const std::vector<std::vector<std::string>> wrong = {{}, {"5x"}, {"", "1"}, {"1", "2", "3"}};
  for (const std::vector<std::string>& numbers : wrong) EXPECT_EQ(press(numbers), refused);
}

TEST_F(KeypadTest, LimitsHaveUsualValues) {
  const Keypad keypad{.Code = "reset_exp", .Subject = "7", .CancelData = "client_cancel 7"};
  Anna.Say("/start");
  for (const Limit limit : {Limit::MoreDays, Limit::Gigabytes})
    ASSERT_TRUE(Api->SendMessage({}, Me, Html("Limit"), LimitPicker(Texts, keypad, limit)));
  EXPECT_EQ(Anna.Read(),
            "> /start\n"
            "Limit\n[❌ Cancel]\n[♾ Unlimited][🔢 Custom]\n[Add 7 Days][Add 10 Days]\n"
            "[Add 14 Days][Add 20 Days]\n[Add 1 Month][Add 3 Months]\n[Add 6 Months][Add 12 Months]\n"
            "Limit\n[❌ Cancel]\n[♾ Unlimited][🔢 Custom]\n[1 GB][5 GB][10 GB]\n"
            "[20 GB][30 GB][40 GB]\n[50 GB][60 GB][80 GB]\n[100 GB][150 GB][200 GB]\n");

  const ButtonRows rows = LimitPicker(Texts, keypad, Limit::Days);
  // Unlimited confirms 0 at once, while Custom opens the pad at 0. A month is passed on as 30
  // days.
  EXPECT_EQ(rows[1][0].Data, "reset_exp_c 7 0");
  EXPECT_EQ(rows[1][1].Data, "reset_exp_in 7 0");
  EXPECT_EQ(rows[4][0].Data, "reset_exp_c 7 30");
  EXPECT_EQ(rows[4][0].Label, "1 Month");
}

}  // namespace
