#include "notify/telegram/frame/router.h"

#include "base/logger.h"
#include "base/tasks.h"
#include "base/text.h"

namespace notify::telegram {
namespace {

constexpr std::size_t handlersAtOnce = 10;
constexpr std::size_t textsAtOnce = 2;
constexpr std::size_t othersAtOnce = 6;
constexpr int mostPending = 5;

bool isPrivate(std::string_view chatType) { return chatType.empty() || chatType == "private"; }

}  // namespace

Router::Router(Context life, Sources sources, Hooks hooks, std::vector<Command> commands,
               std::vector<Action> actions)
    : life_(std::move(life)),
      sources_(std::move(sources)),
      hooks_(std::move(hooks)),
      commands_(std::move(commands)),
      actions_(std::move(actions)),
      texts_(textsAtOnce),
      handlers_(handlersAtOnce),
      forOthers_(othersAtOnce) {}

bool Router::isAdmin(std::int64_t user) const {
  return std::ranges::find(sources_.Admins.Ids, user) != sources_.Admins.Ids.end();
}

Level Router::LevelOf(std::int64_t user) const {
  if (isAdmin(user)) return Level::Admin;
  return user > 0 && hooks_.IsClient(user) ? Level::Client : Level::Guest;
}

void Router::Take(Update update) {
  std::visit([this](auto& each) { take(std::move(each)); }, update);
}

void Router::post(WorkerPool& pool, const User& from, std::int64_t chat, std::function<void()> work) {
  const auto run = [this, work = std::move(work)] {
    if (!life_.Ended()) RunGuarded("Telegram bot handler", work);
  };
  if (isAdmin(from.Id)) return pool.Post(run);
  if (!admit(chat)) return logger::Debug("telegram: chat {} sends too much, dropped an update", chat);
  forOthers_.Post([this, chat, run] {
    run();
    leave(chat);
  });
}

bool Router::admit(std::int64_t chat) {
  const std::lock_guard lock(mutex_);
  int& pending = pending_[chat];
  if (pending == mostPending) return false;
  ++pending;
  return true;
}

void Router::leave(std::int64_t chat) {
  const std::lock_guard lock(mutex_);
  if (--pending_[chat] == 0) pending_.erase(chat);
}

// ---- messages

void Router::take(Message message) {
  const bool isCommand = isPrivate(message.ChatType) && message.Text.starts_with('/');
  const User from = message.From;
  const std::int64_t chat = message.Chat;
  post(isCommand ? handlers_ : texts_, from, chat, [this, message = std::move(message), isCommand] {
    if (!isPrivate(message.ChatType))
      sources_.Messenger.ClosePicker(message.Chat, sources_.Texts("tgbot.messages.privateOnly"));
    else if (isCommand) runCommand(message);
    else takeText(message);
  });
}

void Router::runCommand(const Message& message) {
  std::vector<std::string> words;
  for (const std::string& line : Split(message.Text, '\n'))
    for (const std::string& word : Split(line, ' '))
      if (!Trim(word).empty()) words.push_back(Trim(word));
  const auto suffix = words[0].find('@');
  if (suffix != std::string::npos && !isForThisBot(std::string_view(words[0]).substr(suffix + 1))) return;
  const std::string name = words[0].substr(1, suffix - 1);
  words.erase(words.begin());

  sources_.Inputs.Clear(ActorOf(message));
  const Level level = LevelOf(message.From.Id);
  const auto command = std::ranges::find(commands_, name, &Command::Name);
  if (command != commands_.end() && level >= command->Least)
    RunGuarded("Telegram bot command", [&] { command->Run({message, level, std::move(words)}); });
  else if (level != Level::Guest)
    sources_.Messenger.Notice(message.Chat, sources_.Texts("tgbot.commands.unknown"));
  sources_.Messenger.Delete(message.Chat, message.Id);
}

bool Router::isForThisBot(std::string_view name) const {
  const auto bot = sources_.Api.GetMe(life_);
  return !bot || EqualIgnoringCase(name, bot->UserName);
}

void Router::takeText(const Message& message) {
  const Actor actor = ActorOf(message);
  const Level level = LevelOf(actor.User);
  if (hooks_.TakeMarker(message, level)) return;
  if (message.Text == sources_.Texts.Plain("tgbot.buttons.closeKeyboard")) {
    sources_.Inputs.Clear(actor);
    sources_.Messenger.Delete(message.Chat, message.Id);
    sources_.Screens.Close(message.Chat);
    return;
  }
  sources_.Inputs.Prune();
  const Awaited input = sources_.Inputs.Get(actor);
  if (input != Awaited::Nothing || message.Picked) hooks_.TakeInput(message, input, level);
}

// ---- searches

void Router::take(InlineQuery query) {
  const User from = query.From;
  post(handlers_, from, from.Id, [this, query = std::move(query)] {
    if (isPrivate(query.ChatType) || query.ChatType == "sender") hooks_.Search(query, LevelOf(query.From.Id));
    else if (const auto answered = sources_.Api.AnswerInline(life_, query.Id, {}, ""); !answered)
      logger::Debug("answerInlineQuery failed: {}", answered.error().Text);
  });
}

// ---- buttons

void Router::take(CallbackQuery query) {
  const User from = query.From;
  const std::int64_t chat = query.Source.Chat;
  post(handlers_, from, chat, [this, query = std::move(query)] {
    if (isPrivate(query.Source.ChatType)) return runPress(query);
    sources_.Messenger.Answer(query);
    sources_.Messenger.ClosePicker(query.Source.Chat, sources_.Texts("tgbot.messages.privateOnly"));
  });
}

void Router::runPress(const CallbackQuery& query) {
  sources_.Inputs.Clear(ActorOf(query));
  const Level level = LevelOf(query.From.Id);
  if (level == Level::Guest) return sources_.Messenger.Answer(query);
  if (!query.Data) {
    if (level != Level::Admin) return;
    sources_.Messenger.Answer(query, sources_.Texts.Plain("tgbot.noQuery"));
    sources_.Messenger.Notice(query.Source.Chat, sources_.Texts("tgbot.noQuery"));
    return;
  }

  const auto owns = [&](const std::string& email) { return hooks_.OwnsClient(query.From.Id, email); };
  const ActionChoice choice = ChooseAction(actions_, *query.Data, level, owns);
  if (choice.Verdict == ActionChoice::Run) run(choice, query, level == Level::Admin);
  if (choice.Verdict == ActionChoice::Refuse)
    sources_.Messenger.Answer(query, sources_.Texts.Plain("tgbot.answers.errorOperation"));
}

void Router::run(const ActionChoice& choice, const CallbackQuery& query, bool isAdmin) {
  Press press{.Query = query,
              .By = ActorOf(query),
              .IsAdmin = isAdmin,
              .Arguments = choice.Arguments,
              .Email = choice.Email};
  if (!choice.Chosen->UsesDraft) return choice.Chosen->Run(press);
  const auto draft = sources_.Drafts.Take(press.By);
  press.Draft = &*draft;
  choice.Chosen->Run(press);
}

}  // namespace notify::telegram
