// Telegram's Bot API, as far as the bot calls it.
//
//   const auto id = api.SendMessage(context, chat, Bold(name), ButtonRows{{hideButton}});
//   if (!id && id.error().Is(UserUnreachable)) ...
//
// Thread-safe. Every call ends with its context, and waits as long as Telegram demands when too much is sent
// ("retry after"), at most five times, but not if its context would end before that. A call that gets no
// answer is sent up to three times, so a message may arrive twice. No error holds the token.
//
// Messages to a chat of Options::Topics go into that topic.
#pragma once

#include <map>
#include <memory>

#include "net/http_client.h"
#include "notify/telegram/chat/html.h"
#include "notify/telegram/chat/keyboard.h"
#include "notify/telegram/chat/update.h"

namespace notify::telegram {

inline constexpr ErrorKind NoAnswer;  // Telegram was not reached, or something else answered
inline constexpr ErrorKind MustWait;  // Telegram demands a wait that the context has no time for
inline constexpr ErrorKind TokenRefused;
inline constexpr ErrorKind UserUnreachable;  // never started the bot, blocked it, or is gone
inline constexpr ErrorKind NothingModified;  // the message already looks like that
inline constexpr ErrorKind FileForgotten;  // an Upload::FileId of another bot, or of a lost file
inline constexpr ErrorKind AnotherPoller;  // somebody else receives this bot's updates

// The bot itself.
struct BotIdentity {
  std::int64_t Id = 0;
  std::string UserName;
  bool SupportsInline = false;
  bool ReadsGroups = false;
};

// A picture or document: either known to Telegram, or to be uploaded from memory or from a file.
struct Upload {
  std::string FileId;
  std::string Name;
  std::string Bytes;
  std::string Path;
};

struct Updates {
  std::vector<Update> List;
  std::int64_t Next = 0;  // the offset that confirms all of them
};

// A result of an inline search. Choosing it makes the user send Text.
struct InlineResult {
  std::string Id;  // of up to LongestResultId
  std::string Title;
  std::string Description;
  std::string Text;
};

class BotApi {
 public:
  struct Options {
    std::string Token;
    std::string Proxy;  // "socks5://host:port" or "http://..."; "" for the panel's own way out
    std::string Server;  // the operator's own API server; "" for Telegram's
    std::map<std::int64_t, std::int64_t> Topics;  // chat -> forum topic
  };
  struct Sources {
    // Sends a request as HttpClient::Send does.
    std::function<Result<net::Response>(const Context&, net::Request)> Send;

    // Returns the proxy for the panel's own requests, or "". Asked for each request.
    std::function<std::string()> Egress;

    // Returns false if the context ended first.
    std::function<bool(const Context&, std::chrono::milliseconds)> Pause = &Context::Sleep;
    std::string Telegram = "https://api.telegram.org";
  };

  // Fails if the token can't be one. A proxy or server that can't be used is ignored with a warning, and so
  // is a server with a private address. May take seconds to look up the server's name.
  static Result<std::unique_ptr<BotApi>> New(const Context& context, Options options, Sources sources);

  // Waits up to `patience` for the first update. Confirms those before `offset`, and leaves them out if they
  // come again all the same.
  Result<Updates> GetUpdates(const Context& context, std::int64_t offset,
                             std::chrono::seconds patience) const;

  Result<BotIdentity> GetMe(const Context& context) const;

  // Whether Telegram sends the updates to a webhook. It then refuses GetUpdates.
  Result<bool> HasWebhook(const Context& context) const;

  // Returns the id of the bot's avatar in its largest size, or "" if it has none.
  Result<std::string> GetAvatar(const Context& context, std::int64_t botId) const;

  // Registers the only command that the bot's menu shows.
  Result<void> SetCommand(const Context& context, const std::string& command,
                          const std::string& description) const;

  // Returns the new message's id.
  Result<std::int64_t> SendMessage(const Context& context, std::int64_t chat, const Html& text,
                                   const Keyboard& keyboard = {}) const;

  Result<Message> SendPhoto(const Context& context, std::int64_t chat, const Upload& photo,
                            const Html& caption, const Keyboard& keyboard = {}) const;
  Result<std::int64_t> SendDocument(const Context& context, std::int64_t chat, const Upload& document,
                                    const Html& caption, const Keyboard& keyboard = {}) const;

  // Makes a wait that Telegram demands, in place of the call. Returns false to give up.
  using Wait = std::function<bool(std::chrono::seconds time)>;

  // Copies the messages, which must be in ascending order, without naming their sender. Returns the copies'
  // ids. Only a single message gets the buttons.
  Result<std::vector<std::int64_t>> Copy(const Context& context, const Wait& wait, std::int64_t toChat,
                                         std::int64_t fromChat, const std::vector<std::int64_t>& messages,
                                         const ButtonRows& buttons = {}) const;

  // Edits fail with NothingModified if the message already looks like that.
  Result<void> EditText(const Context& context, std::int64_t chat, std::int64_t message, const Html& text,
                        const ButtonRows& buttons = {}) const;
  Result<Message> EditPhoto(const Context& context, std::int64_t chat, std::int64_t message,
                            const Upload& photo, const Html& caption, const ButtonRows& buttons = {}) const;
  Result<void> EditButtons(const Context& context, std::int64_t chat, std::int64_t message,
                           const ButtonRows& buttons) const;
  Result<void> Delete(const Context& context, std::int64_t chat, std::int64_t message) const;

  // Ends the waiting that a press shows. A text appears over the chat, cut to LongestPopup.
  Result<void> AnswerCallback(const Context& context, const std::string& query,
                              const std::string& text = "") const;

  // With `next`, Telegram asks for more results from that offset.
  Result<void> AnswerInline(const Context& context, const std::string& query,
                            const std::vector<InlineResult>& results, const std::string& next) const;

  // Waits with Sources::Pause.
  bool Pause(const Context& context, std::chrono::milliseconds time) const;

 private:
  using Files = std::vector<net::FormField>;

  // What Telegram asks for before it takes a call.
  struct Demand {
    std::chrono::seconds Wait{0};
    std::int64_t Chat = 0;  // the new id of a group that has become a supergroup
  };

  BotApi(Options options, Sources sources) : options_(std::move(options)), sources_(std::move(sources)) {}

  Result<json::value> call(const Context& context, std::string_view method, json::object parameters,
                           std::chrono::seconds time, const Files& files = {}, const Wait& wait = {}) const;
  net::Request makeRequest(std::string_view method, const json::object& parameters, std::chrono::seconds time,
                           const Files& files) const;
  Result<json::value> attempt(const Context& context, const net::Request& request, Demand& demand) const;
  Result<net::Response> exchange(const Context& context, const net::Request& request) const;
  json::object post(std::int64_t chat, const Keyboard& keyboard) const;
  json::object postText(std::int64_t chat, const Html& text, const Keyboard& keyboard) const;
  json::object edit(std::int64_t chat, std::int64_t message, const ButtonRows& buttons) const;
  std::string withoutToken(std::string text) const;

  const Options options_;
  const Sources sources_;
};

}  // namespace notify::telegram
