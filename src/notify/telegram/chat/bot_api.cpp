#include "notify/telegram/chat/bot_api.h"

#include <cassert>

#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "model/panel/telegram.h"
#include "net/address_guard.h"
#include "net/http_url.h"
#include "net/url.h"
#include "notify/telegram/chat/limits.h"

namespace notify::telegram {
namespace {

constexpr std::size_t mostBesideAnswer = 64 << 20;
constexpr int mostTries = 3;  // to get an answer
constexpr int mostFloodAttempts = 6;
constexpr std::int64_t longestFloodWait = 24 * 60 * 60;

// Telegram counts its updates, but begins anywhere after a week without any. So an id that lies shortly
// before the offset is of one that has been received, and any other is new.
constexpr std::int64_t mostRepeated = 1000;

constexpr std::chrono::seconds briefly(15);
constexpr std::chrono::seconds usually(30);
constexpr std::chrono::seconds forDocuments(60);
constexpr std::chrono::seconds forSearches(20);
constexpr std::chrono::seconds travel(10);  // beyond the time that Telegram holds a poll

std::string usableProxy(const std::string& proxy) {
  if (proxy.empty()) return {};
  if (!proxy.starts_with("socks5://") && !proxy.starts_with("http://") && !proxy.starts_with("https://")) {
    logger::Warning("Unsupported proxy scheme (want socks5:// or http(s)://), ignoring proxy");
    return {};
  }
  if (logger::WarnIfFailed(net::HttpUrl::Parse(proxy), "Can't parse proxy URL, ignoring proxy")) return {};
  return proxy;
}

std::string usableServer(const Context& context, const std::string& server, const std::string& standard) {
  auto url = net::SanitizeHTTPURL(server);
  // A name that can't be looked up now may be found later, and its address is then checked.
  if (const auto checked = net::SanitizePublicHTTPURL(context, server, false);
      !checked && checked.error().Is(net::PrivateAddress))
    url = checked;
  logger::WarnIfFailed(url, "Invalid or blocked API server URL, using default");
  std::string chosen = url && !url->empty() ? std::move(*url) : standard;
  while (chosen.ends_with('/')) chosen.pop_back();
  return chosen;
}

// A proxy looks names up itself, so the guard of direct connections doesn't see the address.
Result<void> checkServer(const Context& context, const std::string& server) {
  return net::RejectPrivateHost(context, TRY(net::HttpUrl::Parse(server)).Host);
}

void addText(json::object& parameters, std::string_view name, const Html& text) {
  parameters[name] = text.Markup();
  parameters["parse_mode"] = "HTML";
}

// Returns what stands for the picture or document in the parameters.
std::string addUpload(std::vector<net::FormField>& files, const Upload& upload) {
  if (!upload.FileId.empty()) return upload.FileId;
  files.push_back({.Name = "upload", .Value = upload.Bytes, .FileName = upload.Name, .Path = upload.Path});
  return "attach://upload";
}

// Texts go through JSON, which replaces invalid UTF-8; Telegram would refuse it.
std::vector<net::FormField> makeForm(const json::object& parameters) {
  std::vector<net::FormField> form;
  for (const auto& [name, value] : parameters) {
    const std::string text = CompactJson(value);
    const auto valid = value.is_string() ? ParseJson(text) : Result<json::value>();
    form.push_back(
        {.Name = name, .Value = valid && valid->is_string() ? std::string(valid->get_string()) : text});
  }
  return form;
}

json::object toJson(const Button& button) {
  assert(button.Data.size() <= LongestButtonData);
  if (button.Search) return {{"text", button.Label}, {"switch_inline_query_current_chat", *button.Search}};
  return {{"text", button.Label}, {"callback_data", button.Data}};
}

json::value toJson(const Keyboard& keyboard) {
  if (std::holds_alternative<NoKeyboard>(keyboard)) return {{"remove_keyboard", true}};
  if (const auto* const picker = std::get_if<UserPicker>(&keyboard)) {
    const json::object request{{"request_id", picker->RequestId}, {"user_is_bot", false}};
    const json::object pick{{"text", picker->PickLabel}, {"request_users", request}};
    return {
        {"keyboard", json::array{json::array{pick}, json::array{json::object{{"text", picker->CloseLabel}}}}},
        {"is_persistent", true},
        {"resize_keyboard", true}};
  }
  json::array rows;
  for (const ButtonRow& buttons : std::get<ButtonRows>(keyboard)) {
    json::array row;
    for (const Button& each : buttons) row.push_back(toJson(each));
    if (!row.empty()) rows.push_back(std::move(row));
  }
  if (rows.empty()) return nullptr;
  return {{"inline_keyboard", std::move(rows)}};
}

std::int64_t idOf(const json::value& message) { return IntegerOf(At(message, "message_id")); }

}  // namespace

Result<std::unique_ptr<BotApi>> BotApi::New(const Context& context, Options options, Sources sources) {
  if (!IsBotToken(options.Token)) return Fail("invalid token");
  options.Proxy = usableProxy(options.Proxy);
  options.Server = usableServer(context, options.Server, sources.Telegram);
  return std::unique_ptr<BotApi>(new BotApi(std::move(options), std::move(sources)));
}

bool BotApi::Pause(const Context& context, std::chrono::milliseconds time) const {
  return sources_.Pause(context, time);
}

// ---- receiving

Result<Updates> BotApi::GetUpdates(const Context& context, std::int64_t offset,
                                   std::chrono::seconds patience) const {
  // Without a list Telegram keeps the last one, which other software may have set for this bot.
  const json::array kinds{"message", "callback_query", "inline_query"};
  const json::value found = TRY(call(
      context, "getUpdates", {{"offset", offset}, {"timeout", patience.count()}, {"allowed_updates", kinds}},
      patience + travel));
  if (!found.is_array()) return FailAs(NoAnswer, "unexpected answer to getUpdates");
  Updates updates{.Next = offset};
  for (const json::value& element : found.get_array()) {
    const std::int64_t id = IntegerOf(At(element, "update_id"));
    if (id < offset && id >= offset - mostRepeated) continue;
    updates.Next = id + 1;
    auto update = ParseUpdate(element);
    if (!update) {
      logger::Debug("telegram: skipped an update that the bot doesn't know");
      continue;
    }
    updates.List.push_back(std::move(*update));
  }
  return updates;
}

Result<BotIdentity> BotApi::GetMe(const Context& context) const {
  const json::value me = TRY(call(context, "getMe", {}, briefly));
  const auto isTrue = [&](std::string_view key) { return At(me, key) == json::value(true); };
  return BotIdentity{.Id = IntegerOf(At(me, "id")),
                     .UserName = std::string(FindText(me, "username")),
                     .SupportsInline = isTrue("supports_inline_queries"),
                     .ReadsGroups = isTrue("can_read_all_group_messages")};
}

Result<bool> BotApi::HasWebhook(const Context& context) const {
  const json::value webhook = TRY(call(context, "getWebhookInfo", {}, briefly));
  return !FindText(webhook, "url").empty();
}

Result<std::string> BotApi::GetAvatar(const Context& context, std::int64_t botId) const {
  const json::value found =
      TRY(call(context, "getUserProfilePhotos", {{"user_id", botId}, {"limit", 1}}, briefly));
  const json::array* const photos = FindArray(found, "photos");
  const json::array* const sizes = photos && !photos->empty() ? photos->front().if_array() : nullptr;
  return sizes && !sizes->empty() ? std::string(FindText(sizes->back(), "file_id")) : "";
}

Result<void> BotApi::SetCommand(const Context& context, const std::string& command,
                                const std::string& description) const {
  const json::array commands{json::object{{"command", command}, {"description", description}}};
  TRY(call(context, "setMyCommands", {{"commands", commands}}, usually));
  return {};
}

// ---- sending

json::object BotApi::post(std::int64_t chat, const Keyboard& keys) const {
  json::object parameters{{"chat_id", chat}};
  if (const auto topic = options_.Topics.find(chat); topic != options_.Topics.end())
    parameters["message_thread_id"] = topic->second;
  if (json::value markup = toJson(keys); !markup.is_null()) parameters["reply_markup"] = std::move(markup);
  return parameters;
}

json::object BotApi::postText(std::int64_t chat, const Html& text, const Keyboard& keyboard) const {
  json::object parameters = post(chat, keyboard);
  addText(parameters, "text", text);
  return parameters;
}

Result<std::int64_t> BotApi::SendMessage(const Context& context, std::int64_t chat, const Html& text,
                                         const Keyboard& keyboard) const {
  return idOf(TRY(call(context, "sendMessage", postText(chat, text, keyboard), usually)));
}

Result<Message> BotApi::SendPhoto(const Context& context, std::int64_t chat, const Upload& photo,
                                  const Html& caption, const Keyboard& keyboard) const {
  json::object parameters = post(chat, keyboard);
  addText(parameters, "caption", caption);
  Files files;
  parameters["photo"] = addUpload(files, photo);
  return ParseMessage(TRY(call(context, "sendPhoto", std::move(parameters), usually, files)));
}

Result<std::int64_t> BotApi::SendDocument(const Context& context, std::int64_t chat, const Upload& document,
                                          const Html& caption, const Keyboard& keyboard) const {
  json::object parameters = post(chat, keyboard);
  addText(parameters, "caption", caption);
  Files files;
  parameters["document"] = addUpload(files, document);
  return idOf(TRY(call(context, "sendDocument", std::move(parameters), forDocuments, files)));
}

Result<std::vector<std::int64_t>> BotApi::Copy(const Context& context, const Wait& wait, std::int64_t toChat,
                                               std::int64_t fromChat,
                                               const std::vector<std::int64_t>& messages,
                                               const ButtonRows& buttons) const {
  if (messages.empty()) return std::vector<std::int64_t>();
  json::object parameters{{"chat_id", toChat}, {"from_chat_id", fromChat}};
  if (messages.size() == 1) {
    parameters["message_id"] = messages.front();
    if (json::value markup = toJson(buttons); !markup.is_null())
      parameters["reply_markup"] = std::move(markup);
    return std::vector{idOf(TRY(call(context, "copyMessage", std::move(parameters), usually, {}, wait)))};
  }
  parameters["message_ids"] = json::value_from(messages);
  const json::value copied = TRY(call(context, "copyMessages", std::move(parameters), usually, {}, wait));
  std::vector<std::int64_t> ids;
  if (const json::array* const list = copied.if_array())
    for (const json::value& message : *list) ids.push_back(idOf(message));
  return ids;
}

// ---- changing

json::object BotApi::edit(std::int64_t chat, std::int64_t message, const ButtonRows& buttons) const {
  json::object parameters{{"chat_id", chat}, {"message_id", message}};
  if (json::value markup = toJson(buttons); !markup.is_null()) parameters["reply_markup"] = std::move(markup);
  return parameters;
}

Result<void> BotApi::EditText(const Context& context, std::int64_t chat, std::int64_t message,
                              const Html& text, const ButtonRows& buttons) const {
  json::object parameters = edit(chat, message, buttons);
  addText(parameters, "text", text);
  TRY(call(context, "editMessageText", std::move(parameters), usually));
  return {};
}

Result<Message> BotApi::EditPhoto(const Context& context, std::int64_t chat, std::int64_t message,
                                  const Upload& photo, const Html& caption, const ButtonRows& buttons) const {
  json::object parameters = edit(chat, message, buttons);
  json::object media{{"type", "photo"}};
  addText(media, "caption", caption);
  Files files;
  media["media"] = addUpload(files, photo);
  parameters["media"] = std::move(media);
  return ParseMessage(TRY(call(context, "editMessageMedia", std::move(parameters), usually, files)));
}

Result<void> BotApi::EditButtons(const Context& context, std::int64_t chat, std::int64_t message,
                                 const ButtonRows& buttons) const {
  TRY(call(context, "editMessageReplyMarkup", edit(chat, message, buttons), usually));
  return {};
}

Result<void> BotApi::Delete(const Context& context, std::int64_t chat, std::int64_t message) const {
  TRY(call(context, "deleteMessage", {{"chat_id", chat}, {"message_id", message}}, briefly));
  return {};
}

// ---- answering

Result<void> BotApi::AnswerCallback(const Context& context, const std::string& query,
                                    const std::string& text) const {
  json::object parameters{{"callback_query_id", query}};
  if (!text.empty()) parameters["text"] = CutText(text, LongestPopup);
  TRY(call(context, "answerCallbackQuery", std::move(parameters), briefly));
  return {};
}

Result<void> BotApi::AnswerInline(const Context& context, const std::string& query,
                                  const std::vector<InlineResult>& results, const std::string& next) const {
  json::array list;
  for (const InlineResult& result : results)
    list.push_back({{"type", "article"},
                    {"id", result.Id},
                    {"title", result.Title},
                    {"description", result.Description},
                    {"input_message_content", {{"message_text", result.Text}}}});
  TRY(call(context, "answerInlineQuery",
           {{"inline_query_id", query},
            {"results", std::move(list)},
            {"cache_time", 0},
            {"is_personal", true},
            {"next_offset", next}},
           forSearches));
  return {};
}

// ---- the wire

Result<json::value> BotApi::call(const Context& context, std::string_view method, json::object parameters,
                                 std::chrono::seconds time, const Files& files, const Wait& wait) const {
  for (int number = 1;; ++number) {
    Demand demand;
    auto answer = attempt(context, makeRequest(method, parameters, time, files), demand);
    const bool mayRepeat = demand.Wait.count() > 0 || demand.Chat != 0;
    if (answer || !mayRepeat || number == mostFloodAttempts) return answer;
    if (demand.Chat != 0) {
      logger::Warning("telegram: group {} has become {}; enter that in the bot's settings",
                      IntegerOf(At(parameters, "chat_id")), demand.Chat);
      parameters["chat_id"] = demand.Chat;
      continue;
    }
    if (!wait && demand.Wait > context.Remaining()) return answer;
    logger::Warning("telegram: {} has to wait {} s", method, demand.Wait.count());
    if (!(wait ? wait(demand.Wait) : Pause(context, demand.Wait))) return answer;
  }
}

net::Request BotApi::makeRequest(std::string_view method, const json::object& parameters,
                                 std::chrono::seconds time, const Files& files) const {
  net::Request request{.Method = "POST",
                       .Url = fmt::format("{}/bot{}/{}", options_.Server, options_.Token, method),
                       .Redirects = 0,
                       .Time = time};
  if (files.empty()) {
    request.Headers = {{"Content-Type", "application/json"}};
    request.Body = CompactJson(parameters);
    return request;
  }
  request.Form = makeForm(parameters);
  request.Form.insert(request.Form.end(), files.begin(), files.end());
  return request;
}

// Sets `demand` if the same call may succeed afterwards.
Result<json::value> BotApi::attempt(const Context& context, const net::Request& request,
                                    Demand& demand) const {
  const net::Response response = TRY(exchange(context, request));
  const JsonAllowance allowance(mostBesideAnswer);
  auto parsed = ParseJson(response.Body);
  const json::value answer = parsed ? std::move(*parsed) : json::value();
  if (At(answer, "ok") == json::value(true)) return At(answer, "result");

  const std::string text = withoutToken(std::string(FindText(answer, "description")));
  if (text.empty()) return FailAs(NoAnswer, "unexpected answer with status {}", response.Status);
  switch (const std::int64_t code = IntegerOf(At(answer, "error_code"))) {
    case 401:
    case 404: return FailAs(TokenRefused, "{}", text);
    case 403: return FailAs(UserUnreachable, "{}", text);
    case 409: return FailAs(AnotherPoller, "{}", text);
    case 429: {
      const std::int64_t wait = IntegerOf(At(At(answer, "parameters"), "retry_after"));
      demand.Wait = std::chrono::seconds(std::clamp<std::int64_t>(wait, 1, longestFloodWait));
      return FailAs(MustWait, "{}", text);
    }
    default:
      if (code >= 500) return FailAs(NoAnswer, "{}", text);
      if (text.contains("not modified") || text.contains("No fields to modify"))
        return FailAs(NothingModified, "{}", text);
      if (text.contains("chat not found")) return FailAs(UserUnreachable, "{}", text);
      if (text.contains("file identifier")) return FailAs(FileForgotten, "{}", text);
      demand.Chat = IntegerOf(At(At(answer, "parameters"), "migrate_to_chat_id"));
      return Fail("{}", text);
  }
}

Result<net::Response> BotApi::exchange(const Context& context, const net::Request& request) const {
  const Context life = context.WithTimeout(request.Time);
  for (int number = 1;; ++number) {
    net::Request copy = request;
    copy.Proxy = options_.Proxy.empty() ? sources_.Egress() : options_.Proxy;
    if (!copy.Proxy.empty() && options_.Server != sources_.Telegram)
      if (const auto allowed = checkServer(life, options_.Server); !allowed)
        return FailAs(NoAnswer, "{}", allowed.error().Text);
    auto response = sources_.Send(life, std::move(copy));
    if (response) return response;
    TRY(context.Check());
    if (number < mostTries && !life.Ended()) continue;
    return FailAs(NoAnswer, "{}", withoutToken(response.error().Text));
  }
}

std::string BotApi::withoutToken(std::string text) const {
  for (std::size_t i; (i = text.find(options_.Token)) != text.npos;)
    text.replace(i, options_.Token.size(), "***");
  return text;
}

}  // namespace notify::telegram
