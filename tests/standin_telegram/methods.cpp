// The methods of the Bot API. Each runs with the server's mutex.
#include "base/json/json_members.h"
#include "base/text/text.h"
#include "standin_telegram/telegram.h"

namespace test {
namespace {

constexpr std::size_t longestText = 4096;
constexpr std::size_t longestCaption = 1024;
constexpr std::size_t longestPopup = 200;
constexpr std::size_t largestFile = 50 << 20;
constexpr std::size_t largestPhoto = 10 << 20;
constexpr std::size_t mostResults = 50;
constexpr std::size_t mostCopies = 100;
constexpr std::size_t longestResultId = 64;
constexpr std::chrono::hours deletable(48);

constexpr const char* staleQuery =
    "Bad Request: query is too old and response timeout expired or query ID is invalid";

}  // namespace

// Evaluates to the value, or returns the refusal or the violation of a rule from the enclosing method.
#define ASK(expression)                                            \
  ({                                                               \
    auto asked_ = (expression);                                    \
    if (!asked_) return tl::unexpected(asRefusal(asked_.error())); \
    *std::move(asked_);                                            \
  })

#define REFUSE(code, ...) return tl::unexpected(Refusal{code, fmt::format(__VA_ARGS__)})

const TelegramFile* Telegram::Call::Upload(const std::string& given, const std::string& name) const {
  const auto file = Files.find(given.starts_with("attach://") ? given.substr(9) : given.empty() ? name : "");
  return file == Files.end() ? nullptr : &file->second;
}

// ---- chats and messages

tl::expected<Telegram::Chat*, Telegram::Refusal> Telegram::findChat(const Call& call) {
  const std::int64_t id = call.Number("chat_id");
  const auto person = people_.find(id);
  if (person != people_.end()) {
    if (person->second->blocked_) REFUSE(403, "Forbidden: bot was blocked by the user");
    if (!person->second->started_) REFUSE(403, "Forbidden: bot can't initiate conversation with a user");
  } else if (!chats_.contains(id)) {
    REFUSE(400, "Bad Request: chat not found");
  }
  Chat& chat = chats_[id];
  if (const auto topic = call.Number("message_thread_id"); topic != 0 && !chat.topics.contains(topic))
    REFUSE(400, "Bad Request: message thread not found");
  return &chat;
}

tl::expected<TelegramPost*, Telegram::Refusal> Telegram::findOwnPost(const Call& call) {
  Chat& chat = *ASK(findChat(call));
  const auto post = std::ranges::find(chat.posts, call.Number("message_id"), &TelegramPost::Id);
  if (post == chat.posts.end()) REFUSE(400, "Bad Request: message to edit not found");
  if (!post->IsFromBot) REFUSE(400, "Bad Request: message can't be edited");
  return &*post;
}

json::array Telegram::sizesOf(const std::string& fileId) const {
  json::array sizes;
  for (const auto& [prefix, size] : {std::pair("small-", 90), std::pair("", 320)})
    sizes.push_back({{"file_id", prefix + fileId},
                     {"file_unique_id", "unique-" + (prefix + fileId)},
                     {"width", size},
                     {"height", size}});
  return sizes;
}

json::object Telegram::describe(const Person& person) const {
  return {{"id", person.Id}, {"is_bot", false}, {"first_name", person.name_}, {"language_code", "en"}};
}

json::object Telegram::describe(const TelegramPost& post, std::int64_t chat) const {
  const bool isGroup = chat < 0;
  json::object message{{"message_id", post.Id},
                       {"date", post.SentAt.count()},
                       {"chat", json::object{{"id", chat}, {"type", isGroup ? "supergroup" : "private"}}}};
  if (!post.PhotoId.empty()) message["photo"] = sizesOf(post.PhotoId);
  if (post.Document)
    message["document"] = {
        {"file_id", "document"}, {"file_unique_id", "d"}, {"file_name", post.Document->Name}};
  const bool hasFile = !post.PhotoId.empty() || post.Document;
  if (!post.Content.Text.empty()) message[hasFile ? "caption" : "text"] = post.Content.Text;
  if (!post.Album.empty()) message["media_group_id"] = post.Album;
  if (post.Content.Text.starts_with('/')) {
    const auto length = std::min(post.Content.Text.find(' '), post.Content.Text.size());
    message["entities"] = json::array{{{"type", "bot_command"}, {"offset", 0}, {"length", length}}};
  }
  return message;
}

Telegram::Answer Telegram::post(const Call& call, TelegramPost post) {
  Chat& chat = *ASK(findChat(call));
  post.Keyboard = ASK(ReadTelegramKeyboard(call["reply_markup"]));
  for (const auto& row : post.Keyboard.Buttons)
    for (const TelegramButton& button : row)
      if (button.Search && !isInline_) REFUSE(400, "Bad Request: BOT_INLINE_DISABLED");
  post.Id = ++lastId_;
  post.IsFromBot = true;
  post.Topic = call.Number("message_thread_id");
  post.SentAt = std::chrono::duration_cast<std::chrono::seconds>(now());
  chat.posts.push_back(post);
  return describe(post, call.Number("chat_id"));
}

Telegram::Answer Telegram::replace(const Call& call, TelegramPost& old, TelegramPost changed) {
  changed.Keyboard = ASK(ReadTelegramKeyboard(call["reply_markup"]));
  if (changed.Content == old.Content && changed.Keyboard == old.Keyboard && changed.PhotoId == old.PhotoId)
    REFUSE(400,
           "Bad Request: message is not modified: specified new message content and reply markup are exactly "
           "the "
           "same as a current content and reply markup of the message");
  old = std::move(changed);
  return describe(old, call.Number("chat_id"));
}

// Returns the id of a photo that is there already or comes with the call.
tl::expected<std::string, Telegram::Refusal> Telegram::takePhoto(const Call& call, const std::string& given) {
  if (files_.contains(given)) return given;
  const TelegramFile* const upload = call.Upload(given, "photo");
  if (!upload) REFUSE(400, "Bad Request: wrong file identifier/HTTP URL specified");
  if (upload->Bytes.empty()) REFUSE(400, "Bad Request: file must be non-empty");
  if (upload->Bytes.size() > largestPhoto) REFUSE(413, "Request Entity Too Large");
  if (const auto photo = CheckTelegramPhoto(upload->Bytes); !photo)
    return tl::unexpected(asRefusal(photo.error()));
  std::string id = fmt::format("photo-{}", ++lastId_);
  files_[id] = upload->Bytes;
  return id;
}

// ---- the bot

Telegram::Answer Telegram::getMe(const Call&) {
  return json::object{{"id", BotId},
                      {"is_bot", true},
                      {"first_name", "Panel"},
                      {"username", "PanelTestBot"},
                      {"can_join_groups", true},
                      {"can_read_all_group_messages", false},
                      {"supports_inline_queries", isInline_}};
}

Telegram::Answer Telegram::getWebhookInfo(const Call&) {
  return json::object{
      {"url", webhook_}, {"has_custom_certificate", false}, {"pending_update_count", updates_.size()}};
}

Telegram::Answer Telegram::getUserProfilePhotos(const Call& call) {
  if (call.Number("user_id") != BotId) REFUSE(400, "Bad Request: user not found");
  json::array photos;
  if (!avatar_.empty()) photos.push_back(sizesOf(avatar_));
  return json::object{{"total_count", photos.size()}, {"photos", photos}};
}

Telegram::Answer Telegram::setMyCommands(const Call& call) {
  for (const json::value& command : Elements(call.Parameters, "commands")) {
    const std::string_view name = FindText(command, "command");
    if (name.empty() || name.size() > 32 ||
        name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_") != name.npos)
      REFUSE(400, "Bad Request: BOT_COMMAND_INVALID");
    const std::size_t length = Utf16Length(FindText(command, "description"));
    if (length < 1 || length > 256) REFUSE(400, "Bad Request: BOT_COMMAND_DESCRIPTION_INVALID");
  }
  return true;
}

// ---- sending

Telegram::Answer Telegram::sendMessage(const Call& call) {
  const std::string text = call.Text("text");
  if (text.empty()) REFUSE(400, "Bad Request: message text is empty");
  TelegramText content = ASK(ReadTelegramText(text, call.Text("parse_mode") == "HTML", longestText));
  if (content.Text.empty()) REFUSE(400, "Bad Request: text must be non-empty");
  return post(call, {.Content = std::move(content)});
}

Telegram::Answer Telegram::sendPhoto(const Call& call) {
  ASK(findChat(call));
  TelegramText caption =
      ASK(ReadTelegramText(call.Text("caption"), call.Text("parse_mode") == "HTML", longestCaption));
  std::string photo = ASK(takePhoto(call, call.Text("photo")));
  return post(call, {.Content = std::move(caption), .PhotoId = std::move(photo)});
}

Telegram::Answer Telegram::sendDocument(const Call& call) {
  const TelegramFile* const upload = call.Upload(call.Text("document"), "document");
  if (!upload) REFUSE(400, "Bad Request: wrong file identifier/HTTP URL specified");
  if (upload->Bytes.empty()) REFUSE(400, "Bad Request: file must be non-empty");
  if (upload->Bytes.size() > largestFile) REFUSE(413, "Request Entity Too Large");
  TelegramText caption =
      ASK(ReadTelegramText(call.Text("caption"), call.Text("parse_mode") == "HTML", longestCaption));
  return post(call, {.Content = std::move(caption), .Document = *upload});
}

Telegram::Answer Telegram::copyMessage(const Call& call) {
  const json::value copied = ASK(copy(call, {call.Number("message_id")}));
  return copied.get_array().front();
}

Telegram::Answer Telegram::copyMessages(const Call& call) {
  std::vector<std::int64_t> messages;
  for (const json::value& id : Elements(call.Parameters, "message_ids")) messages.push_back(IntegerOf(id));
  if (messages.empty() || messages.size() > mostCopies) REFUSE(400, "Bad Request: wrong number of messages");
  if (std::ranges::adjacent_find(messages, std::greater_equal()) != messages.end())
    REFUSE(400, "Bad Request: message identifiers must be in a strictly increasing order");
  return copy(call, messages);
}

Telegram::Answer Telegram::copy(const Call& call, const std::vector<std::int64_t>& messages) {
  Chat& target = *ASK(findChat(call));
  json::array copies;
  for (const std::int64_t id : messages) {
    const std::vector<TelegramPost>& source = chats_[call.Number("from_chat_id")].posts;
    const auto found = std::ranges::find(source, id, &TelegramPost::Id);
    if (found == source.end()) continue;
    TelegramPost copied = *found;
    copied.Id = ++lastId_;
    copied.IsFromBot = true;
    copied.Keyboard = ASK(ReadTelegramKeyboard(call["reply_markup"]));
    copied.SentAt = std::chrono::duration_cast<std::chrono::seconds>(now());
    copies.push_back(json::object{{"message_id", copied.Id}});
    target.posts.push_back(std::move(copied));
  }
  if (copies.empty()) REFUSE(400, "Bad Request: message to copy not found");
  return copies;
}

// ---- changing

Telegram::Answer Telegram::editMessageText(const Call& call) {
  TelegramPost& old = *ASK(findOwnPost(call));
  if (!old.PhotoId.empty() || old.Document)
    REFUSE(400, "Bad Request: there is no text in the message to edit");
  TelegramPost changed = old;
  changed.Content = ASK(ReadTelegramText(call.Text("text"), call.Text("parse_mode") == "HTML", longestText));
  if (changed.Content.Text.empty()) REFUSE(400, "Bad Request: message text is empty");
  return replace(call, old, std::move(changed));
}

Telegram::Answer Telegram::editMessageMedia(const Call& call) {
  TelegramPost& old = *ASK(findOwnPost(call));
  const json::value& media = call["media"];
  if (FindText(media, "type") != "photo") REFUSE(400, "Bad Request: media type is not expected here");
  TelegramPost changed = old;
  changed.Document.reset();
  changed.Content = ASK(
      ReadTelegramText(FindText(media, "caption"), FindText(media, "parse_mode") == "HTML", longestCaption));
  changed.PhotoId = ASK(takePhoto(call, std::string(FindText(media, "media"))));
  return replace(call, old, std::move(changed));
}

Telegram::Answer Telegram::editMessageReplyMarkup(const Call& call) {
  TelegramPost& old = *ASK(findOwnPost(call));
  return replace(call, old, old);
}

Telegram::Answer Telegram::deleteMessage(const Call& call) {
  Chat& chat = *ASK(findChat(call));
  const auto post = std::ranges::find(chat.posts, call.Number("message_id"), &TelegramPost::Id);
  if (post == chat.posts.end()) REFUSE(400, "Bad Request: message to delete not found");
  if (now() - post->SentAt > deletable) REFUSE(400, "Bad Request: message can't be deleted for everyone");
  chat.posts.erase(post);
  return true;
}

// ---- answering

Telegram::Answer Telegram::answerCallbackQuery(const Call& call) {
  const auto query = queries_.find(call.Text("callback_query_id"));
  if (query == queries_.end() || query->second.answer) REFUSE(400, "{}", staleQuery);
  const std::string text = call.Text("text");
  if (Utf16Length(text) > longestPopup) REFUSE(400, "Bad Request: MESSAGE_TOO_LONG");
  query->second.answer = text;
  return true;
}

Telegram::Answer Telegram::answerInlineQuery(const Call& call) {
  const auto query = queries_.find(call.Text("inline_query_id"));
  if (query == queries_.end() || query->second.answer) REFUSE(400, "{}", staleQuery);
  const auto results = Elements(call.Parameters, "results");
  if (results.size() > mostResults) REFUSE(400, "Bad Request: RESULTS_TOO_MUCH");
  if (call.Text("next_offset").size() > longestResultId) REFUSE(400, "Bad Request: NEXT_OFFSET_INVALID");
  std::set<std::string_view> ids;
  std::vector<TelegramResult> read;
  for (const json::value& result : results) {
    const std::string_view id = FindText(result, "id");
    if (id.empty() || id.size() > longestResultId) REFUSE(400, "Bad Request: RESULT_ID_INVALID");
    if (!ids.insert(id).second) REFUSE(400, "Bad Request: RESULT_ID_DUPLICATE");
    const json::value& content = At(result, "input_message_content");
    const TelegramText text = ASK(ReadTelegramText(FindText(content, "message_text"), false, longestText));
    if (text.Text.empty()) REFUSE(400, "Bad Request: MESSAGE_EMPTY");
    if (FindText(result, "title").empty()) REFUSE(400, "Bad Request: ARTICLE_TITLE_EMPTY");
    read.push_back({.Title = std::string(FindText(result, "title")),
                    .Description = std::string(FindText(result, "description")),
                    .Text = text.Text});
  }
  query->second.results = std::move(read);
  query->second.answer = call.Text("next_offset");
  return true;
}

}  // namespace test
