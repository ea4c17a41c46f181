#include "notify/telegram/chat/chat_fixture.h"

#include "support/warnings.h"

namespace test {

using notify::telegram::BotApi;

// Drops warnings left over from earlier tests.
TelegramTest::TelegramTest() { NewWarnings(); }

std::unique_ptr<BotApi> TelegramTest::Connect(BotApi::Options options) {
  if (options.Token.empty()) options.Token = Telegram.Token;
  return BotApi::New({}, std::move(options), Transport()).value();
}

BotApi::Sources TelegramTest::Transport() {
  return {
      .Send =
          [this](const Context& context, net::Request request) {
            {
              const std::lock_guard lock(mutex_);
              Requests.push_back(request);
            }
            // Set after noting, so Requests shows the request as the client made it.
            request.AllowPrivate = true;
            return http_.Send(context, std::move(request));
          },
      .Egress = [] { return ""; },
      .Pause =
          [this](const Context& context, std::chrono::milliseconds time) {
            {
              const std::lock_guard lock(mutex_);
              Pauses.push_back(time);
            }
            Telegram.Skip(time);
            return context.Sleep(std::chrono::milliseconds(1));
          },
      .Telegram = Telegram.Url(),
  };
}

}  // namespace test
