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
  EXPECT_EQ(UpdateNumericInput(99'999, 8), KeypadLimit - 1);
  EXPECT_EQ(UpdateNumericInput(99'999, 9), KeypadLimit);
  EXPECT_GE(UpdateNumericInput(INT64_MAX, 9), KeypadLimit);  // typed by hand
}

TEST_F(KeypadTest, EachKeyCarriesTheNumberSoFar) {
  const Keypad keypad{.Code = "ip_limit",
                      .Subject = std::string(60, 'e'),
                      .CancelData = "client_cancel",
                      .ConfirmText = "tgbot.buttons.confirmNumber"};
  Anna.Say("/start");
  ASSERT_TRUE(Api->SendMessage({}, Me, Html("Limit"), NumericKeypad(Texts, keypad, 12)));
  EXPECT_EQ(Anna.Read(),
            "> /start\nLimit\n[❌ Cancel]\n[✅ Confirm: "
            "12]\n[1][2][3]\n[4][5][6]\n[7][8][9]\n[🔄][0][⬅️]\n");

  const ButtonRows rows = NumericKeypad(Texts, keypad, 12);
  EXPECT_EQ(rows[1][0].Data, "ip_limit_c " + keypad.Subject + " 12");
  EXPECT_EQ(rows[3][1].Data, "ip_limit_in " + keypad.Subject + " 12 5");
  EXPECT_EQ(rows[5][2].Data, "ip_limit_in " + keypad.Subject + " 12 -1");
  EXPECT_EQ(
      NumericKeypad(Texts, {.Code = "add_client_reset_exp", .ConfirmText = "tgbot.buttons.confirmNumberAdd"},
                    0)[5][0]
          .Data,
      "add_client_reset_exp_in 0 -2");
}

}  // namespace
