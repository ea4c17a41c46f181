// Posts messages into the one Discord channel of the settings, which are read for each message. Thread-safe.
#pragma once

#include "net/http_client.h"
#include "notify/alert.h"
#include "notify/discord/message.h"
#include "notify/translator.h"
#include "store/panel/settings.h"

namespace notify {

class DiscordService {
 public:
  struct Sources {
    const store::Settings& Settings;
    const web::Languages& Languages;
    const net::HttpClient& Http;
    std::function<std::string()> Proxy;  // see net::Request::Proxy
    Clock Now = SystemClock;
    std::string Api;  // the address of version 10 of the REST API
  };
  explicit DiscordService(Sources sources) : sources_(std::move(sources)) {}

  // Each request takes at most 10 s. If Discord asks to wait, waits and sends the message again, until that
  // would take longer than `patience` in all.
  Result<void> SendMessage(const Context& context, const MessagePayload& payload,
                           std::chrono::milliseconds patience = std::chrono::seconds(10)) const;

  // Waits like SendMessage.
  Result<void> SendMessageWithFiles(const Context& context, const MessagePayload& payload,
                                    const std::vector<FileAttachment>& files,
                                    std::chrono::milliseconds patience = std::chrono::seconds(10)) const;

  // Posts a notice that shows that the settings are right.
  Result<void> SendTest(const Context& context) const;

  // The texts in the language of the messages.
  Translator Texts() const;

  // Returns a card with the panel's footer and the current time.
  Embed NewEmbed(const Translator& text, std::string_view title, Color color) const;

 private:
  struct Verdict {
    Result<void> Accepted;
    std::chrono::milliseconds RetryAfter{};  // 0 unless Discord asks to wait
  };

  Result<void> insist(const Context& context, const net::Request& message,
                      std::chrono::milliseconds patience) const;
  Verdict post(const Context& context, net::Request message) const;

  const Sources sources_;
};

// A moment as Embed::Timestamp.
std::string EmbedTime(UnixMs moment);

// Returns a stored bot token without blanks around it and without its optional prefix "Bot ".
std::string BareToken(std::string_view stored);

// Puts the alert into the channel. Tries once. If Discord asks to wait, does so for up to 10 s.
Result<void> PostAlert(const Context& context, const DiscordService& discord, const Alert& alert);

}  // namespace notify
