/*
 * Plays a bot server on localhost and the users who write to it, over one state behind one mutex.
 * What a person does changes a chat or opens a query and queues an update, which getUpdates hands
 * to the bot. The bot's requests pass through talk, respond and run to a method that works on the
 * same chats and queries. A call of change then wakes tests that wait in Until and a poll that
 * waits for updates. Helpers such as receive, queue, ask, press and waitFor expect the mutex to be
 * held, while public methods lock it themselves, so a caller must release it first.
 */
#include "standin_telegram/telegram.h"

#include <gtest/gtest.h>

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "support/form.h"

namespace test {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds patience(60);
constexpr std::size_t mostInASecond = 30;
constexpr std::chrono::seconds tooMuch(3);  // the wait for whoever sends more

// These parameters may also come as JSON in a text.
void parseNested(json::object& parameters) {
  // Form fields arrive as plain strings, so a keyboard sent in a form is text until it is parsed
  // here. Text that does not parse stays a string, for the method itself to judge.
  for (const char* name : {"reply_markup", "media", "commands", "results", "message_ids"})
    if (const std::string_view text = FindText(parameters, name); !text.empty())
      if (auto parsed = ParseJson(text)) parameters[name] = std::move(*parsed);
}

}  // namespace

const json::value& Telegram::Call::operator[](std::string_view name) const { return At(Parameters, name); }
std::int64_t Telegram::Call::Number(std::string_view name) const { return IntegerOf((*this)[name]); }
std::string Telegram::Call::Text(std::string_view name) const {
  return std::string(FindText(Parameters, name));
}

// ---- people

std::int64_t Person::Say(const std::string& text, const std::string& album) {
  // Starting, unblocking, storing the message and queueing its update happen under one lock, so
  // the bot cannot see the message while the person still counts as blocked.
  std::unique_lock lock(telegram_.mutex_);
  started_ = true;
  blocked_ = false;
  const auto id = telegram_.receive(Id, *this, {.Content = {.Text = text}, .Album = album});
  telegram_.change(lock);
  return id;
}

std::string Person::Press(const std::string& label) {
  std::optional<TelegramButton> button;
  std::int64_t message = 0;
  // Until calls the condition without the mutex, which Posts needs to lock. The loops don't stop
  // at the first match: posts run from old to new, so with the same label in messages 101 and 105,
  // the press goes to 105.
  telegram_.Until([&] {
    for (const TelegramPost& post : Posts())
      for (const auto& row : post.Keyboard.Buttons)
        for (const TelegramButton& candidate : row)
          if (candidate.Label == label) button = candidate, message = post.Id;
    return button.has_value();
  });
  if (!button) {
    ADD_FAILURE() << "no button " << label << " in:\n" << Read();
    return {};
  }
  // A search button sends no callback query. Its text runs as an inline search, and the titles
  // come back one per line.
  if (button->Search) {
    std::string titles;
    for (const TelegramResult& result : Search(*button->Search)) titles += result.Title + "\n";
    return titles;
  }
  std::unique_lock lock(telegram_.mutex_);
  const std::string query = telegram_.press(*this, message, button->Data);
  telegram_.change(lock);
  // The mutex is not recursive, and Until and AnswerTo both lock it, so waiting with it held would
  // deadlock.
  lock.unlock();
  telegram_.Until([&] { return telegram_.AnswerTo(query).has_value(); });
  const auto answer = telegram_.AnswerTo(query);
  if (!answer) ADD_FAILURE() << "no answer to " << label;
  // The placeholder keeps a missing answer apart from "", which is an answer without text.
  return answer.value_or("(no answer)");
}

std::string Person::SendPress(const std::string& data) {
  std::unique_lock lock(telegram_.mutex_);
  // Stays 0 if the bot has written nothing; press then describes a message with only an id and a
  // chat.
  std::int64_t message = 0;
  for (const TelegramPost& post : telegram_.chats_[Id].posts)
    if (post.IsFromBot) message = post.Id;
  std::string query = telegram_.press(*this, message, data);
  telegram_.change(lock);
  return query;
}

// Searches the output of Read, so "[Refresh]" matches a button, and the person's own messages
// match too.
void Person::WaitFor(const std::string& text) {
  if (!telegram_.Until([&] { return Read().contains(text); }))
    ADD_FAILURE() << "no " << text << " in:\n" << Read();
}

std::vector<TelegramPost> Person::Posts() const { return telegram_.PostsIn(Id); }

// A "/start" answered by "Main menu" with two buttons in a row reads "> /start", "Main menu" and
// "[Refresh][Stop]", each on its own line.
std::string Person::Read() const {
  std::string chat;
  for (const TelegramPost& post : Posts()) {
    chat += fmt::format("{}{}{}{}\n", post.IsFromBot ? "" : "> ", post.PhotoId.empty() ? "" : "(picture) ",
                        post.Document ? "(" + post.Document->Name + ") " : "", post.Content.Text);
    for (const auto& row : post.Keyboard.Buttons) {
      for (const TelegramButton& button : row) chat += "[" + button.Label + "]";
      chat += "\n";
    }
  }
  return chat;
}

std::string Person::Picture() const {
  std::string id;
  for (const TelegramPost& post : Posts())
    if (!post.PhotoId.empty()) id = post.PhotoId;
  // Locked only now because Posts takes the same mutex. The bytes may be gone although the post
  // still has its id, as after ForgetFiles; the result is then "".
  const std::lock_guard lock(telegram_.mutex_);
  const auto file = telegram_.files_.find(id);
  return file == telegram_.files_.end() ? "" : file->second;
}

std::vector<TelegramResult> Person::Search(const std::string& text, const std::string& offset) {
  std::unique_lock lock(telegram_.mutex_);
  const std::string query =
      telegram_.ask("inline_query", *this, {{"chat_type", "sender"}, {"query", text}, {"offset", offset}});
  telegram_.change(lock);
  lock.unlock();
  if (!telegram_.Until([&] { return telegram_.AnswerTo(query).has_value(); }))
    ADD_FAILURE() << "no answer to the search for " << text;
  lock.lock();
  // The entry exists since ask made it, so after a timeout this returns an empty list besides the
  // reported failure.
  return telegram_.queries_[query].results;
}

void Person::Pick(std::int64_t user) {
  std::unique_lock lock(telegram_.mutex_);
  for (const TelegramPost& post : telegram_.chats_[Id].posts)
    for (const json::value& row : Elements(post.Keyboard.Reply, "keyboard"))
      for (const json::value& button : row.as_array())
        if (const json::value& request = At(button, "request_users"); request.is_object()) {
          // Everything the update needs is copied out of the button first. receive appends to the
          // very posts these loops walk over and may move them in memory, so the function has to
          // return right after it.
          const json::array users{json::object{{"user_id", user}}};
          const json::object shared{{"request_id", At(request, "request_id")}, {"users", users}};
          telegram_.receive(Id, *this, {}, {{"users_shared", shared}});
          return telegram_.change(lock);
        }
  ADD_FAILURE() << "no keyboard asks for a user";
}

// No update is queued, so the bot is not told that the message is gone.
void Person::Delete(std::int64_t message) {
  std::unique_lock lock(telegram_.mutex_);
  std::erase_if(telegram_.chats_[Id].posts, [&](const TelegramPost& post) { return post.Id == message; });
  telegram_.change(lock);
}

void Person::Block() {
  const std::lock_guard lock(telegram_.mutex_);
  blocked_ = true;
}

// ---- what tests do

Telegram::Telegram() = default;

// Wakes a poll that would otherwise wait out its whole timeout. server_ is declared last and so
// destroyed first, while the mutex and the state that its handlers use still exist.
Telegram::~Telegram() {
  std::unique_lock lock(mutex_);
  closing_ = true;
  change(lock);
}

std::string Telegram::Url() const { return fmt::format("http://127.0.0.1:{}", server_.Port()); }

Person& Telegram::Meet(std::int64_t id, const std::string& name) {
  const std::lock_guard lock(mutex_);
  // A second call with the same id returns the first person, under the first name. The pointer
  // keeps the reference valid while the map grows, and plain new is needed because the constructor
  // is private.
  return *people_.emplace(id, std::unique_ptr<Person>(new Person(*this, id, name))).first->second;
}

void Telegram::MakeGroup(std::int64_t id, std::set<std::int64_t> topics) {
  const std::lock_guard lock(mutex_);
  // Replaces a chat that already has this id, along with its posts.
  chats_[id] = {.posts = {}, .topics = std::move(topics), .isGroup = true};
}

std::vector<TelegramPost> Telegram::PostsIn(std::int64_t chat) const {
  const std::lock_guard lock(mutex_);
  const auto found = chats_.find(chat);
  return found == chats_.end() ? std::vector<TelegramPost>() : found->second.posts;
}

void Telegram::SayInGroup(std::int64_t group, const Person& person, const std::string& text) {
  std::unique_lock lock(mutex_);
  receive(group, person, {.Content = {.Text = text}});
  change(lock);
}

void Telegram::Flood(std::chrono::seconds time, std::int64_t chat) {
  const std::lock_guard lock(mutex_);
  floodedChat_ = chat;
  // Measured with now(), so Skip can end a flood early: after Flood(30s), a Skip of 30 s is
  // enough.
  floodEnd_ = now() + time;
}

int Telegram::ImpatientCalls() const {
  const std::lock_guard lock(mutex_);
  return impatient_;
}

// Shifts only what is measured with now(): floods, the sending limit and the time of messages. The
// timeouts of polls and of Until run on in real time.
void Telegram::Skip(std::chrono::milliseconds time) {
  const std::lock_guard lock(mutex_);
  skipped_ += time;
}

void Telegram::Garble(const std::string& answer, int calls) {
  std::unique_lock lock(mutex_);
  garbled_ = answer;
  garbledCalls_ = calls;
  // The poll ends with a conflict, which respond then swaps for the garbled bytes. That uses up
  // one of the calls: with 1, a waiting poll takes it and the next request gets a normal answer.
  ++poll_;  // ends the poll under way
  change(lock);
}

void Telegram::Queue(json::object update) {
  std::unique_lock lock(mutex_);
  queue(std::move(update));
  change(lock);
}

void Telegram::SetAvatar(const std::string& fileId) {
  const std::lock_guard lock(mutex_);
  avatar_ = fileId;
  if (!fileId.empty()) files_[fileId] = "avatar";
}

void Telegram::SetInline(bool isOn) {
  const std::lock_guard lock(mutex_);
  isInline_ = isOn;
}

void Telegram::SetWebhook(const std::string& url) {
  std::unique_lock lock(mutex_);
  webhook_ = url;
  ++poll_;  // ends the poll under way
  change(lock);
}

void Telegram::ForgetFiles() {
  const std::lock_guard lock(mutex_);
  files_.clear();
}

std::optional<std::string> Telegram::AnswerTo(const std::string& query) const {
  const std::lock_guard lock(mutex_);
  const auto found = queries_.find(query);
  return found == queries_.end() ? std::nullopt : found->second.answer;
}

std::vector<std::string> Telegram::Refusals() const {
  const std::lock_guard lock(mutex_);
  return refusals_;
}

int Telegram::Calls(const std::string& method) const {
  const std::lock_guard lock(mutex_);
  const auto found = calls_.find(method);
  return found == calls_.end() ? 0 : found->second;
}

bool Telegram::Until(const std::function<bool()>& condition) const {
  const auto deadline = std::chrono::steady_clock::now() + patience;
  std::unique_lock lock(mutex_);
  while (true) {
    // The count is read before the condition runs without the lock. If it is 7 here and a change
    // makes it 8 during the check, the wait below ends at once instead of missing that change. The
    // deadline covers all rounds together.
    const std::uint64_t seen = changes_;
    lock.unlock();
    if (condition()) return true;
    lock.lock();
    if (!changed_.wait_until(lock, deadline, [&] { return changes_ != seen; })) return false;
  }
}

// Needs the lock held and returns with it held, but lets go of it in between. Other threads may
// alter the state meanwhile, so references into it must not be relied on across this call.
void Telegram::change(std::unique_lock<std::mutex>& lock) {
  ++changes_;
  lock.unlock();
  changed_.notify_all();
  lock.lock();
}

std::chrono::milliseconds Telegram::now() const {
  return std::chrono::duration_cast<std::chrono::milliseconds>(
             std::chrono::system_clock::now().time_since_epoch()) +
         skipped_;
}

// ---- updates

void Telegram::queue(json::object update) {
  // emplace leaves an existing update_id alone, so an id given to Queue wins. The counter moves on
  // either way.
  const auto id = update.emplace("update_id", ++lastId_).first->value().to_number<std::int64_t>();
  updates_.emplace_back(id, std::move(update));
}

std::int64_t Telegram::receive(std::int64_t chat, const Person& person, TelegramPost post,
                               json::object extra) {
  // Messages and updates share the counter: in a fresh Telegram the first message gets 101 and its
  // update 102.
  post.Id = ++lastId_;
  post.SentAt = std::chrono::duration_cast<std::chrono::seconds>(now());
  json::object message = describe(post, chat);
  message["from"] = describe(person);
  // Comes last, so extra fields replace described ones of the same name.
  for (const auto& [key, value] : extra) message[key] = value;
  chats_[chat].posts.push_back(post);
  queue({{"message", std::move(message)}});
  return post.Id;
}

std::string Telegram::ask(const std::string& kind, const Person& person, json::object query) {
  const std::string id = std::to_string(++lastId_);
  // Recorded without an answer before the update goes out, so the bot's answer finds its query and
  // AnswerTo returns nullopt until then.
  queries_[id] = {.person = person.Id, .answer = {}, .results = {}};
  query["id"] = id;
  query["from"] = describe(person);
  queue({{kind, std::move(query)}});
  return id;
}

std::string Telegram::press(const Person& person, std::int64_t message, const std::string& data) {
  // Stands in when the chat no longer holds the message, for instance after Delete.
  json::object source{{"message_id", message},
                      {"chat", json::object{{"id", person.Id}, {"type", "private"}}}};
  for (const TelegramPost& post : chats_[person.Id].posts)
    if (post.Id == message) source = describe(post, person.Id);
  return ask("callback_query", person, {{"message", std::move(source)}, {"data", data}});
}

// ---- the server

void Telegram::talk(Peer& peer) {
  while (const auto request = peer.ReadRequest()) {
    const std::string answer = respond(*request);
    if (answer.empty()) return;
    peer.Write(answer);
  }
}

std::string Telegram::respond(const std::string& request) {
  // Counts on a complete head with its blank line. The 4 skips that line's characters, so the body
  // begins right behind it.
  const std::size_t headEnd = request.find("\r\n\r\n") + 4;
  const std::string_view head = std::string_view(request).substr(0, headEnd);
  const std::string_view body = std::string_view(request).substr(headEnd);
  // The second word of the request line: "POST /bot1:x/getMe HTTP/1.1" gives "/bot1:x/getMe".
  const std::string target = Split(head.substr(0, head.find('\r')), ' ').at(1);

  Call call;
  for (auto& [name, field] : ReadForm(request))
    if (field.FileName.empty()) call.Parameters[name] = field.Value;
    else call.Files[name] = {field.FileName, std::move(field.Value)};
  // A JSON body replaces the form's parameters as a whole. Nested texts are parsed after this,
  // since either kind of body may hold them.
  if (auto parsed = ParseJsonObject(body)) call.Parameters = std::move(*parsed);
  parseNested(call.Parameters);

  // A call garbled here never reaches its method, so it changes nothing and isn't counted. The
  // second check, after run, catches calls that were already running when Garble came, above all a
  // waiting poll.
  if (const auto garbled = takeGarbled()) return *garbled;
  const Answer answer = run(target, call);
  if (const auto garbled = takeGarbled()) return *garbled;
  if (answer) return HttpAnswer(CompactJson({{"ok", true}, {"result", *answer}}));

  const Refusal& refusal = answer.error();
  json::object told{{"ok", false}, {"error_code", refusal.code}, {"description", refusal.text}};
  if (refusal.code == 429) {
    // The wait is the last word of the text that run made: "retry after 3" gives 3.
    const std::string wait = refusal.text.substr(refusal.text.rfind(' ') + 1);
    told["parameters"] = {{"retry_after", ParseInteger(wait).value_or(1)}};
  }
  return HttpAnswer(CompactJson(told), fmt::format("{} Refused", refusal.code));
}

std::optional<std::string> Telegram::takeGarbled() {
  const std::lock_guard lock(mutex_);
  if (garbledCalls_ == 0) return {};
  --garbledCalls_;
  return garbled_;
}

Telegram::Answer Telegram::run(const std::string& target, const Call& call) {
  static const std::map<std::string_view, Method> methods = {
      {"getUpdates", &Telegram::getUpdates},
      {"getMe", &Telegram::getMe},
      {"getWebhookInfo", &Telegram::getWebhookInfo},
      {"getUserProfilePhotos", &Telegram::getUserProfilePhotos},
      {"setMyCommands", &Telegram::setMyCommands},
      {"sendMessage", &Telegram::sendMessage},
      {"sendPhoto", &Telegram::sendPhoto},
      {"sendDocument", &Telegram::sendDocument},
      {"editMessageText", &Telegram::editMessageText},
      {"editMessageMedia", &Telegram::editMessageMedia},
      {"editMessageReplyMarkup", &Telegram::editMessageReplyMarkup},
      {"copyMessage", &Telegram::copyMessage},
      {"copyMessages", &Telegram::copyMessages},
      {"deleteMessage", &Telegram::deleteMessage},
      {"answerCallbackQuery", &Telegram::answerCallbackQuery},
      {"answerInlineQuery", &Telegram::answerInlineQuery},
  };
  const std::string own = "/bot" + Token + "/";
  if (!target.starts_with(own)) {
    // "/bot1:x/getMe" has a colon before its last slash and gets 401. "/bot/getMe" has none, so
    // find returns npos, which is larger than any position, and the answer is 404.
    const bool isToken = target.starts_with("/bot") && target.find(':') < target.rfind('/');
    return tl::unexpected(isToken ? Refusal{401, "Unauthorized"} : Refusal{404, "Not Found"});
  }
  const std::string name = target.substr(own.size());
  const auto method = methods.find(name);
  if (method == methods.end()) return tl::unexpected(Refusal{404, "Not Found: method not found"});
  // Goes around the lock below, because getUpdates locks the mutex itself and releases it while it
  // waits.
  if (name == "getUpdates") return getUpdates(call);

  std::unique_lock lock(mutex_);
  // Counted before the flood check, so Calls includes calls refused for a flood, while Refusals
  // does not.
  ++calls_[name];
  if (const auto wait = waitFor(name, call.Number("chat_id")); wait > 0s)
    return tl::unexpected(Refusal{429, fmt::format("Too Many Requests: retry after {}", wait.count())});
  Answer answer = (this->*method->second)(call);
  if (!answer) refusals_.push_back(name + ": " + answer.error().text);
  change(lock);
  return answer;
}

// Returns 0 if the call comes at the right time.
std::chrono::seconds Telegram::waitFor(const std::string& method, std::int64_t chat) {
  const std::chrono::milliseconds moment = now();
  const bool isMeant = floodedChat_ == 0 || floodedChat_ == chat;
  int& refused = calls_[method + " in a flood"];  // several threads may each meet it once
  if (isMeant && floodEnd_ > moment) {
    // The first refusal of each method is free. Three sendMessage calls during one flood raise
    // impatient_ by 2.
    if (refused++ > 0) ++impatient_;
    // Rounded up: with 2.1 s left the bot hears 3. Rounding down would call it back too early, and
    // turn the last part of a second into 0, which means no wait.
    return std::chrono::ceil<std::chrono::seconds>(floodEnd_ - moment);
  }
  refused = 0;
  if (!method.starts_with("send") && !method.starts_with("copy")) return 0s;
  while (!sent_.empty() && moment - sent_.front() >= 1s) sent_.pop_front();
  // sent_ now holds only sends accepted within the last second. A refused one isn't added, so
  // retrying does not prolong the wait.
  if (sent_.size() >= mostInASecond) return tooMuch;
  sent_.push_back(moment);
  return 0s;
}

Telegram::Answer Telegram::getUpdates(const Call& call) {
  std::unique_lock lock(mutex_);
  ++calls_["getUpdates"];
  // Each poll takes a number. A newer poll, Garble or SetWebhook raises poll_, and the older one
  // sees the difference when change wakes it.
  const int poll = ++poll_;
  change(lock);
  if (!webhook_.empty())
    return tl::unexpected(Refusal{409,
                                  "Conflict: can't use getUpdates method while webhook is active; use "
                                  "deleteWebhook to delete the webhook first"});
  // An offset that is far from where it counts has no meaning for Telegram.
  const auto isConfirmed = [offset = call.Number("offset")](const auto& update) {
    // Offset 5000 confirms ids 4000 to 4999; 3999 and 5000 stay in the queue.
    return update.first < offset && update.first >= offset - 1000;
  };
  // Has to come before the wait, which would otherwise end at once because of updates the bot has
  // already handled.
  std::erase_if(updates_, isConfirmed);
  changed_.wait_for(lock, std::chrono::seconds(call.Number("timeout")),
                    [&] { return closing_ || !updates_.empty() || poll_ != poll; });
  if (poll_ != poll)
    return tl::unexpected(Refusal{409,
                                  "Conflict: terminated by other getUpdates request; make sure that only one "
                                  "bot instance is running"});
  // Updates are copied, not removed, so they come again until a later offset confirms them. After
  // a timeout the list is empty.
  json::array list;
  for (const auto& [id, update] : updates_) list.push_back(update);
  return list;
}

}  // namespace test
