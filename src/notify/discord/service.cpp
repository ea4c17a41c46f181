#include "notify/discord/service.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"
#include "base/time/duration.h"
#include "base/time/time_zone.h"
#include "notify/figures.h"

namespace notify {
namespace {

using std::chrono::milliseconds;

constexpr std::size_t longestTitle = 256;
constexpr const char* userAgent = "DiscordBot (https://korvo.invalid, 3.x)";

struct Access {
  std::string Token;
  std::string Channel;
};

Result<Access> readAccess(const store::Settings& settings) {
  const std::string token = BareToken(settings.Get<&AllSetting::DiscordBotToken>().value_or(""));
  const std::string channel = Trim(settings.Get<&AllSetting::DiscordChannelId>().value_or(""));
  if (token.empty()) return Fail("discord bot token is not configured");
  if (channel.empty()) return Fail("discord channel id is not configured");
  return Access{token, channel};
}

milliseconds retryAfter(std::string_view body) {
  const auto answer = ParseJson(body);
  const json::value* seconds = answer ? FindMember(*answer, "retry_after") : nullptr;
  if (!seconds || !seconds->is_number()) return {};
  constexpr double day = 86'400;
  return milliseconds(std::llround(std::clamp(seconds->to_number<double>(), 0.0, day) * 1000));
}

Result<void> verdictOn(const net::Response& response) {
  switch (response.Status) {
    case 200:
    case 201:
    case 204: return {};
    case 400: return Fail("discord bad request (400): {}", response.Body);
    case 401: return Fail("discord unauthorized (401): invalid bot token");
    case 403: return Fail("discord forbidden (403): bot lacks permissions for channel");
    case 404: return Fail("discord not found (404): channel not found");
    case 429:
      return Fail("discord rate limited (429): retry after {}", FormatDuration(retryAfter(response.Body)));
    default: return Fail("discord API error ({}): {}", response.Status, response.Body);
  }
}

}  // namespace

std::string EmbedTime(UnixMs moment) { return FormatRfc3339(moment / 1000 * 1000, TimeZone::Utc()); }

std::string BareToken(std::string_view stored) {
  const std::string token = Trim(stored);
  return token.starts_with("Bot ") ? Trim(token.substr(4)) : token;
}

Result<void> DiscordService::SendMessage(const Context& context, const MessagePayload& payload,
                                         milliseconds patience) const {
  return insist(context, {.Headers = {{"Content-Type", "application/json"}}, .Body = ToDiscordJson(payload)},
                patience);
}

Result<void> DiscordService::SendMessageWithFiles(const Context& context, const MessagePayload& payload,
                                                  const std::vector<FileAttachment>& files,
                                                  milliseconds patience) const {
  if (files.empty()) return SendMessage(context, payload, patience);
  net::Request message{.Form = {{.Name = "payload_json", .Value = ToDiscordJson(payload)}}};
  for (std::size_t i = 0; i < files.size(); ++i)
    message.Form.push_back(
        {.Name = fmt::format("files[{}]", i), .FileName = files[i].Filename, .Path = files[i].Path});
  return insist(context, message, patience);
}

Result<void> DiscordService::SendTest(const Context& context) const {
  const Translator text = Texts();
  Embed embed = NewEmbed(text, text("discord.test.title"), Color::Green);
  embed.Description = text("discord.test.body");
  embed.Fields = {{text("host"), HostName("korvo"), true}};
  return SendMessage(context, {.Embeds = {std::move(embed)}});
}

Translator DiscordService::Texts() const {
  return {sources_.Languages, sources_.Settings.Get<&AllSetting::DiscordLang>().value_or("")};
}

Embed DiscordService::NewEmbed(const Translator& text, std::string_view title, Color color) const {
  return {.Title = TruncateUnits(title, longestTitle),
          .Color = color,
          .Footer = text("discord.footer"),
          .Timestamp = EmbedTime(sources_.Now())};
}

Result<void> DiscordService::insist(const Context& context, const net::Request& message,
                                    milliseconds patience) const {
  while (true) {
    const Verdict verdict = post(context, message);
    if (verdict.Accepted || !verdict.RetryAfter.count() || verdict.RetryAfter > patience)
      return verdict.Accepted;
    if (!context.Sleep(verdict.RetryAfter)) return context.Check();
    patience -= verdict.RetryAfter;
  }
}

// Adds to the message where it goes and who sends it.
DiscordService::Verdict DiscordService::post(const Context& context, net::Request message) const {
  const auto access = readAccess(sources_.Settings);
  if (!access) return {tl::unexpected(access.error())};
  message.Method = "POST";
  message.Url = fmt::format("{}/channels/{}/messages", sources_.Api, UrlEncode(access->Channel));
  message.Headers.push_back({"Authorization", "Bot " + access->Token});
  message.Headers.push_back({"User-Agent", userAgent});
  message.Proxy = sources_.Proxy();
  message.AllowPrivate = true;  // the address is ours
  message.Time = std::chrono::seconds(10);
  message.BodyLimit = 4096;
  message.LongBody = net::Request::IsCut;
  const auto response = sources_.Http.Send(context, std::move(message));
  if (!response) return {Wrap(response.error(), "discord request failed")};
  return {verdictOn(*response), response->Status == 429 ? retryAfter(response->Body) : milliseconds()};
}

}  // namespace notify
