#include "notify/discord/gateway.h"

#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/threads/panic.h"
#include "base/time/duration.h"
#include "net/websocket.h"
#include "notify/discord/service.h"

namespace notify {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using std::chrono::steady_clock;

enum Operation {
  dispatch = 0,
  heartbeat = 1,
  identify = 2,
  reconnect = 7,
  invalidSession = 9,
  hello = 10,
  acknowledgement = 11
};

constexpr std::size_t mostBesideText = 64 << 20;  // for a message of a large server
constexpr auto openingTime = 45s;
constexpr auto sendingTime = 10s;
constexpr milliseconds usualInterval = 40s;
constexpr milliseconds longestInterval = 1h;

// Discord allows a bot 1,000 identifications a day and then resets its token, so a cause that ends each
// session at once must not use them up.
constexpr auto shortSession = 5min;
constexpr int mostShortSessions = 10;

constexpr int intents =
    1 << 0 | 1 << 9 | 1 << 12 | 1 << 15;  // servers, their messages, direct ones, contents

// Discord closed the connection because of how the bot is configured.
constexpr ErrorKind Refused;

bool isRefusal(int closeCode) { return closeCode == 4004 || (closeCode >= 4010 && closeCode <= 4014); }

DiscordMessage messageOf(const json::value& data) {
  const json::value& author = At(data, "author");
  return {.ChannelID = std::string(FindText(data, "channel_id")),
          .Content = std::string(FindText(data, "content")),
          .AuthorID = std::string(FindText(author, "id")),
          .FromBot = At(author, "bot") == true};
}

}  // namespace

// While `running_` is set, a thread of life_->Work opens one session after another. It ends with Stop, and by
// itself once the bot is switched off or refused; then Start begins anew, as it does for another token.
// Answers run on threads of their own, so that a slow one doesn't keep a session from its heartbeats.

// One connection, from its opening to its end. Each heartbeat must be acknowledged before the next is due.
class GatewayClient::Session {
 public:
  Session(GatewayClient& client, const Context& context) : client_(client), context_(context) {}

  // Returns why the session has ended.
  Result<void> Run() {
    TRY(open());
    for (bool isQuiet = false;;) {
      // While messages wait to be read, the acknowledgement may be among them.
      if (steady_clock::now() >= nextBeat_ && (acknowledged_ || isQuiet)) TRY(beatInTime());
      const auto left = std::chrono::ceil<milliseconds>(nextBeat_ - steady_clock::now());
      const auto text = socket_->Read(context_.WithTimeout(std::max(left, 1ms)));
      isQuiet = !text;
      if (text) TRY(take(TRY(ParseJsonObject(*text))));
      else if (isRefusal(socket_->CloseCode())) return FailAs(Refused, "{}", text.error().Text);
      else if (!text.error().Is(Expired)) return tl::unexpected(text.error());
    }
  }

  // Whether it was over soon after it had begun with the bot's token.
  std::optional<bool> WasShort() const {
    if (!identified_) return std::nullopt;
    return steady_clock::now() - *identified_ < shortSession;
  }

 private:
  Result<void> open() {
    const std::string token = BareToken(client_.settings_.Get<&AllSetting::DiscordBotToken>().value_or(""));
    if (token.empty()) return Fail("discord bot token not configured");
    const Context opening = context_.WithTimeout(openingTime);
    auto socket = TRY(Wrap(net::WebSocket::Open(opening, client_.options_.Url, client_.hooks_.Proxy()),
                           "dial discord gateway"));
    socket_ = std::move(socket);

    const auto greeting = TRY(Wrap(readObject(opening), "read hello payload"));
    const std::int64_t operation = IntegerOf(At(greeting, "op"));
    if (operation != hello) return Fail("expected opcode 10, got {}", operation);
    const json::value& data = At(greeting, "d");
    if (!data.is_object()) return Fail("unmarshal hello data: no object");
    const std::int64_t interval = IntegerOf(At(data, "heartbeat_interval"));
    interval_ = interval > 0 ? std::min(milliseconds(interval), longestInterval) : usualInterval;

    const json::object properties{{"os", "linux"}, {"browser", "korvo"}, {"device", "korvo"}};
    const json::object identity{{"token", "Bot " + token}, {"intents", intents}, {"properties", properties}};
    TRY(Wrap(send({{"op", identify}, {"d", identity}}), "send identify payload"));
    identified_ = steady_clock::now();
    nextBeat_ = *identified_ + interval_;
    return {};
  }

  Result<json::object> readObject(const Context& context) {
    const std::string text = TRY(socket_->Read(context));
    const JsonAllowance allowance(mostBesideText);
    return ParseJsonObject(text);
  }

  Result<void> send(const json::object& payload) {
    return socket_->Send(context_.WithTimeout(sendingTime), CompactJson(payload));
  }

  Result<void> beatInTime() {
    if (!std::exchange(acknowledged_, false)) {
      logger::Warning("Discord heartbeats went unanswered; dropping the zombied gateway connection");
      return Fail("no answer to heartbeats");
    }
    nextBeat_ = steady_clock::now() + interval_;
    return beat();
  }

  Result<void> beat() {
    json::object payload{{"op", heartbeat}};
    if (client_.lastSequence_) payload["d"] = *client_.lastSequence_;
    return send(payload);
  }

  Result<void> take(const json::object& payload) {
    if (const json::value& sequence = At(payload, "s"); sequence.is_number())
      client_.lastSequence_ = IntegerOf(sequence);
    const std::int64_t operation = IntegerOf(At(payload, "op"));
    if (operation == heartbeat) return beat();
    if (operation == acknowledgement) acknowledged_ = true;
    if (operation == reconnect) return Fail("Discord asks for a new connection");
    // As after two identifications within 5 s, such as before and after a restart of the panel.
    if (operation == invalidSession) return Fail("Discord has not taken the identification");
    if (operation != dispatch || FindText(payload, "t") != "MESSAGE_CREATE") return {};

    const DiscordMessage message = messageOf(At(payload, "d"));
    if (!client_.hooks_.IsCommand(message)) return {};
    client_.answers_.Start("Discord command", [this_ = &client_, context = context_, message](auto&) {
      const auto panic = CatchPanic([&] { this_->hooks_.Answer(context, message); });
      if (panic)
        logger::Error("Recovered panic in Discord message handler: {} | {}", panic->Text, panic->Stack);
    });
    return {};
  }

  GatewayClient& client_;
  const Context context_;
  std::unique_ptr<net::WebSocket> socket_;
  std::optional<Moment> identified_;
  milliseconds interval_{};
  Moment nextBeat_;
  bool acknowledged_ = true;
};

void GatewayClient::Start() {
  const auto life = life_.Lock();
  const std::string token = settings_.Get<&AllSetting::DiscordBotToken>().value_or("");
  if (running_ && token == life->Token) return;
  life->Work.reset();
  refusal_.Set("");
  running_ = true;
  *life = {.Token = token, .Work = std::make_unique<Tasks>()};
  const bool hasThread = life->Work->Start("Discord gateway", [this](const Context& context) {
    RunGuarded("Discord gateway", [&] { run(context); });
    running_ = false;
  });
  if (!hasThread) running_ = false;
}

void GatewayClient::Stop() {
  const auto life = life_.Lock();
  life->Work.reset();
  refusal_.Set("");
}

void GatewayClient::End() {
  Stop();
  answers_.Stop();
}

void GatewayClient::run(const Context& context) {
  int shortSessions = 0;
  // A database that fails for a moment doesn't end it: nobody would start it again.
  while (settings_.Get<&AllSetting::DiscordBotEnable>().value_or(true)) {
    auto session = std::make_unique<Session>(*this, context);
    const Result<void> ended = session->Run();
    const std::optional<bool> wasShort = session->WasShort();
    session.reset();  // closes the connection before the pause
    if (context.Ended()) return;
    if (ended.error().Is(Refused)) {
      logger::Warning(
          "Discord Gateway closed for good: {}; not reconnecting until the bot token changes, the bot is "
          "re-enabled or the panel restarts",
          ended.error().Text);
      refusal_.Set(ended.error().Text);
      return;
    }
    if (wasShort) shortSessions = *wasShort ? shortSessions + 1 : 0;
    const milliseconds pause = shortSessions < mostShortSessions ? options_.Pause : options_.LongPause;
    logger::Warning("Discord Gateway disconnected: {}; reconnecting in {}...", ended.error().Text,
                    FormatDuration(pause));
    if (!context.Sleep(pause)) return;
  }
}

}  // namespace notify
