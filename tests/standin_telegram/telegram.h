// Telegram for tests: a server for one bot, and the people who write to it.
//
//   test::Telegram telegram;                       // hand telegram.Url() and telegram.Token to the bot
//   test::Person& anna = telegram.Meet(42, "Anna");
//   anna.Say("/start");
//   anna.WaitFor("Main menu");
//   EXPECT_EQ(anna.Press("Refresh"), "Done");
//
// It refuses what Telegram refuses, with the same codes and texts, and keeps all refusals. That includes more
// than 30 messages a second. Waiting calls give up after 20 s and then fail the test.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <set>

#include "standin_telegram/rules.h"
#include "support/small_server.h"

namespace test {

struct TelegramFile {
  std::string Name;
  std::string Bytes;

  bool operator==(const TelegramFile&) const = default;
};

// A message as it stands in a chat.
struct TelegramPost {
  std::int64_t Id = 0;
  bool IsFromBot = false;
  std::int64_t Topic = 0;
  TelegramText Content;  // the text, or the caption of a file
  std::string PhotoId;
  std::optional<TelegramFile> Document;
  TelegramKeyboard Keyboard;
  std::string Album;
  std::chrono::seconds SentAt{0};
};

struct TelegramResult {
  std::string Title;
  std::string Description;
  std::string Text;
};

class Telegram;

// A Telegram user in the private chat with the bot. Thread-safe.
class Person {
 public:
  const std::int64_t Id;

  // Sends a text, which also starts or unblocks the bot. Returns the message's id.
  std::int64_t Say(const std::string& text, const std::string& album = "");

  // Presses the newest button with this label, once it is there. Returns what the bot answers, which is ""
  // for an answer without text. For a button that starts a search, returns the results' titles.
  std::string Press(const std::string& label);

  // Sends this data as if the bot's newest message had a button with it. Returns the query's id at once, for
  // Telegram::AnswerTo.
  std::string SendPress(const std::string& data);

  // Waits until a message or button shows this text.
  void WaitFor(const std::string& text);

  // The chat from top to bottom, with buttons in brackets.
  std::string Read() const;
  std::vector<TelegramPost> Posts() const;

  // The picture of the newest message that has one.
  std::string Picture() const;

  // Types behind the bot's name. Returns the first results.
  std::vector<TelegramResult> Search(const std::string& text, const std::string& offset = "");

  // Answers a keyboard that asks for a user.
  void Pick(std::int64_t user);

  void Delete(std::int64_t message);
  void Block();

 private:
  friend class Telegram;
  Person(Telegram& telegram, std::int64_t id, std::string name)
      : Id(id), telegram_(telegram), name_(std::move(name)) {}

  Telegram& telegram_;
  const std::string name_;
  bool started_ = false;
  bool blocked_ = false;
};

class Telegram {
 public:
  const std::string Token = "1234567:AAtest-token_of-35-characters-12345";
  static constexpr std::int64_t BotId = 1234567;

  Telegram();
  ~Telegram();

  std::string Url() const;

  // Makes a person whom the bot doesn't know yet.
  Person& Meet(std::int64_t id, const std::string& name);

  // Makes a group with the bot in it. With topics, messages may name one of them.
  void MakeGroup(std::int64_t id, std::set<std::int64_t> topics = {});
  std::vector<TelegramPost> PostsIn(std::int64_t chat) const;

  // Somebody writes in a group.
  void SayInGroup(std::int64_t group, const Person& person, const std::string& text);

  // Refuses to send anything for that time, or only to that chat, and counts attempts before its end.
  void Flood(std::chrono::seconds time, std::int64_t chat = 0);
  int ImpatientCalls() const;

  // Lets time pass for Telegram.
  void Skip(std::chrono::milliseconds time);

  // Answers the next calls, and the poll under way, with these bytes instead. "" closes the connection.
  void Garble(const std::string& answer, int calls);

  // Puts an update into the queue as it is. It gets an id unless it has one.
  void Queue(json::object update);

  void SetAvatar(const std::string& fileId);
  void SetInline(bool isOn);
  void SetWebhook(const std::string& url);  // "" deletes it

  // No file id is valid any more, as if the bot were another.
  void ForgetFiles();

  // What the bot answered to a press; nullopt if it has not.
  std::optional<std::string> AnswerTo(const std::string& query) const;

  // The refusals so far, as "method: text", without those of Flood.
  std::vector<std::string> Refusals() const;

  // How often a method was called.
  int Calls(const std::string& method) const;

  // Waits until the condition holds; it is checked after each call and each update.
  bool Until(const std::function<bool()>& condition) const;

 private:
  friend class Person;

  struct Refusal {
    int code;
    std::string text;
  };
  static Refusal asRefusal(Refusal refusal) { return refusal; }
  static Refusal asRefusal(const Error& violation) { return {400, violation.Text}; }

  // The parameters of a request.
  struct Call {
    json::object Parameters;
    std::map<std::string, TelegramFile> Files;

    const json::value& operator[](std::string_view name) const;
    std::int64_t Number(std::string_view name) const;
    std::string Text(std::string_view name) const;

    // Returns null unless `given` names an uploaded file, or a file came under the parameter's own name.
    const TelegramFile* Upload(const std::string& given, const std::string& name) const;
  };
  struct Query {
    std::int64_t person;
    std::optional<std::string> answer;
    std::vector<TelegramResult> results;
  };
  struct Chat {
    std::vector<TelegramPost> posts;
    std::set<std::int64_t> topics;
    bool isGroup = false;
  };
  using Answer = tl::expected<json::value, Refusal>;
  using Method = Answer (Telegram::*)(const Call& call);

  void talk(Peer& peer);
  std::string respond(const std::string& request);
  std::optional<std::string> takeGarbled();
  Answer run(const std::string& target, const Call& call);
  Answer getUpdates(const Call& call);
  Answer getMe(const Call& call);
  Answer getWebhookInfo(const Call& call);
  Answer getUserProfilePhotos(const Call& call);
  Answer setMyCommands(const Call& call);
  Answer sendMessage(const Call& call);
  Answer sendPhoto(const Call& call);
  Answer sendDocument(const Call& call);
  Answer editMessageText(const Call& call);
  Answer editMessageMedia(const Call& call);
  Answer editMessageReplyMarkup(const Call& call);
  Answer copyMessage(const Call& call);
  Answer copyMessages(const Call& call);
  Answer deleteMessage(const Call& call);
  Answer answerCallbackQuery(const Call& call);
  Answer answerInlineQuery(const Call& call);

  tl::expected<Chat*, Refusal> findChat(const Call& call);
  tl::expected<TelegramPost*, Refusal> findOwnPost(const Call& call);
  tl::expected<std::string, Refusal> takePhoto(const Call& call, const std::string& given);
  Answer post(const Call& call, TelegramPost post);
  Answer replace(const Call& call, TelegramPost& old, TelegramPost changed);
  Answer copy(const Call& call, const std::vector<std::int64_t>& messages);
  json::object describe(const TelegramPost& post, std::int64_t chat) const;
  json::object describe(const Person& person) const;
  json::array sizesOf(const std::string& fileId) const;
  std::int64_t receive(std::int64_t chat, const Person& person, TelegramPost post, json::object extra = {});
  void queue(json::object update);
  std::string ask(const std::string& kind, const Person& person, json::object query);
  std::string press(const Person& person, std::int64_t message, const std::string& data);
  std::chrono::milliseconds now() const;

  std::chrono::seconds waitFor(const std::string& method, std::int64_t chat);

  void change(std::unique_lock<std::mutex>& lock);

  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  std::uint64_t changes_ = 0;
  bool closing_ = false;
  std::map<std::int64_t, std::unique_ptr<Person>> people_;
  std::map<std::int64_t, Chat> chats_;
  std::map<std::string, std::string> files_;
  std::map<std::string, Query> queries_;
  std::vector<std::pair<std::int64_t, json::object>> updates_;
  std::int64_t lastId_ = 100;  // of updates, messages, files and queries
  int poll_ = 0;  // the newest
  std::chrono::milliseconds skipped_{0};
  std::chrono::milliseconds floodEnd_{0};
  std::int64_t floodedChat_ = 0;  // 0 for all
  int impatient_ = 0;
  std::deque<std::chrono::milliseconds> sent_;  // the moments of the latest messages
  std::string garbled_;
  int garbledCalls_ = 0;
  std::string avatar_;
  bool isInline_ = true;
  std::string webhook_;
  std::vector<std::string> refusals_;
  std::map<std::string, int> calls_;
  SmallServer server_{[this](Peer& peer) { talk(peer); }};
};

}  // namespace test
