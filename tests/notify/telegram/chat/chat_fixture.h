// The bot's client on a stand-in for Telegram. Pauses take no time here, but pass for Telegram.
#pragma once

#include <gtest/gtest.h>

#include "notify/telegram/chat/screens.h"
#include "standin_telegram/telegram.h"

namespace test {

class TelegramTest : public testing::Test {
 protected:
  static constexpr std::int64_t Me = 42;
  static constexpr notify::telegram::Recipient ToMe{Me, notify::telegram::Patience::Admin};

  TelegramTest();

  // A client with these options, but the stand-in's token unless they have one.
  std::unique_ptr<notify::telegram::BotApi> Connect(notify::telegram::BotApi::Options options = {});

  // How it reaches the stand-in.
  notify::telegram::BotApi::Sources Transport();

  test::Telegram Telegram;
  Person& Anna = Telegram.Meet(Me, "Anna");
  std::atomic<UnixMs> Now = 1'700'000'000'000;
  std::vector<std::chrono::milliseconds> Pauses;
  std::vector<net::Request> Requests;

  const web::Languages Languages;
  const notify::telegram::Texts Texts{Languages, "en-US"};
  const std::unique_ptr<notify::telegram::BotApi> Api = Connect();

 private:
  const net::HttpClient http_;
  std::mutex mutex_;
};

}  // namespace test
