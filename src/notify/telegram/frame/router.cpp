#include "notify/telegram/frame/router.h"

#include "base/errand.h"
#include "base/logger.h"
#include "base/tasks.h"
#include "base/text.h"

namespace notify::telegram {
namespace {

constexpr ChatQueues::Limits forOthers{.Threads = 6, .Longest = 5};

// The bot waits for an admin as long as Telegram demands, so none uses the threads of another.
ChatQueues::Limits forAdmins(const AdminChats& admins, std::size_t threadsForEach) {
  return {.Threads = std::max<std::size_t>(admins.Ids.size(), 1) * threadsForEach,
          .ForEachChat = threadsForEach};
}

bool isPrivate(std::string_view chatType) { return chatType.empty() || chatType == "private"; }
bool isCommand(const Message& message) {
  return isPrivate(message.ChatType) && message.Text.starts_with('/');
}

bool isTyped(const Update& update) {
  const auto* const message = std::get_if<Message>(&update);
  return message && !isCommand(*message);
}

// Whoever presses these twice wants to go two pages further.
bool turnsPage(const CallbackQuery& press) {
  return press.Data == PreviousPageData || press.Data == NextPageData;
}

struct Sender {
  std::int64_t User;
  std::int64_t Chat;
};
constexpr struct {
  Sender operator()(const Message& message) const { return {message.From.Id, message.Chat}; }
  Sender operator()(const CallbackQuery& query) const { return {query.From.Id, query.Source.Chat}; }
  Sender operator()(const InlineQuery& query) const { return {query.From.Id, query.From.Id}; }
} senderOf;

}  // namespace

Router::Router(Context life, Sources sources, Hooks hooks, std::vector<Command> commands,
               std::vector<Action> actions)
    : life_(std::move(life)),
      sources_(std::move(sources)),
      hooks_(std::move(hooks)),
      commands_(std::move(commands)),
      actions_(std::move(actions)),
      texts_(forAdmins(sources_.Admins, 1)),
      handlers_(forAdmins(sources_.Admins, 3)),
      forOthers_(forOthers) {}

bool Router::isAdmin(std::int64_t user) const {
  return std::ranges::find(sources_.Admins.Ids, user) != sources_.Admins.Ids.end();
}

Level Router::LevelOf(std::int64_t user) const {
  if (isAdmin(user)) return Level::Admin;
  return user > 0 && hooks_.IsClient(user) ? Level::Client : Level::Guest;
}

// ---- taking turns

void Router::Take(Update update) {
  const auto [from, chat] = std::visit(senderOf, update);
  const bool byAdmin = isAdmin(from);
  if (auto* const press = std::get_if<CallbackQuery>(&update); press && byAdmin) begin(*press);
  ChatQueues& queues = !byAdmin ? forOthers_ : isTyped(update) ? texts_ : handlers_;
  if (!queues.Post(chat, [this, update = std::move(update)] { handle(update); }))
    logger::Debug("telegram: chat {} sends too much, dropped an update", chat);
}

void Router::begin(CallbackQuery& press) {
  if (press.IsRepeated || turnsPage(press)) return;
  const std::lock_guard lock(mutex_);
  press.IsRepeated = !pressed_.insert(buttonOf(press)).second;
}

void Router::end(const CallbackQuery& press) {
  if (press.IsRepeated) return;
  const std::lock_guard lock(mutex_);
  pressed_.erase(buttonOf(press));
}

void Router::handle(const Update& update) {
  if (life_.Ended()) return sources_.Inbox.Leave(update);
  const Errand errand(hooks_.UntilReplaced());
  RunGuarded("Telegram bot handler", [&] { std::visit([this](const auto& each) { handle(each); }, update); });
  if (const auto* const press = std::get_if<CallbackQuery>(&update)) end(*press);
}

void Router::refuseGroup(std::int64_t chat) const {
  sources_.BriefMessenger.ClosePicker(chat, sources_.Texts("tgbot.messages.privateOnly"));
}

// ---- messages

void Router::handle(const Message& message) {
  if (!isPrivate(message.ChatType)) refuseGroup(message.Chat);
  else if (isCommand(message)) runCommand(message);
  else takeText(message);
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
  (level == Level::Guest ? sources_.BriefMessenger : sources_.Messenger).Delete(message.Chat, message.Id);
}

bool Router::isForThisBot(std::string_view name) const {
  const auto bot = sources_.Api.GetMe(life_);
  return !bot || EqualIgnoringCase(name, bot->UserName);
}

void Router::takeText(const Message& message) {
  const Actor actor = ActorOf(message);
  const Level level = LevelOf(actor.User);
  if (hooks_.TakeMarker(message, level)) return sources_.Inputs.Clear(actor);
  if (message.Text == sources_.Texts.Plain("tgbot.buttons.closeKeyboard")) {
    sources_.Inputs.Clear(actor);
    sources_.Messenger.Delete(message.Chat, message.Id);
    sources_.Screens.Close(message.Chat);
    if (level == Level::Admin) sources_.Messenger.DropPicker(message.Chat);
    return;
  }
  sources_.Inputs.Prune();
  const Awaited input = sources_.Inputs.Get(actor);
  if (input != Awaited::Nothing || message.Picked) hooks_.TakeInput(message, input, level);
}

// ---- searches

void Router::handle(const InlineQuery& query) {
  if (isPrivate(query.ChatType) || query.ChatType == "sender")
    return hooks_.Search(query, LevelOf(query.From.Id));
  if (const auto answered = sources_.Api.AnswerInline(life_, query.Id, {}, ""); !answered)
    logger::Debug("answerInlineQuery failed: {}", answered.error().Text);
}

// ---- buttons

void Router::handle(const CallbackQuery& query) {
  if (query.IsRepeated) return sources_.BriefMessenger.Answer(query);
  if (isPrivate(query.Source.ChatType)) return runPress(query);
  sources_.BriefMessenger.Answer(query);
  refuseGroup(query.Source.Chat);
}

void Router::runPress(const CallbackQuery& query) {
  sources_.Inputs.Clear(ActorOf(query));
  const Level level = LevelOf(query.From.Id);
  if (level == Level::Guest) return sources_.BriefMessenger.Answer(query);
  if (!query.Data) {
    if (level != Level::Admin) return;
    sources_.Messenger.Answer(query, sources_.Texts.Plain("tgbot.noQuery"));
    sources_.Messenger.Notice(query.Source.Chat, sources_.Texts("tgbot.noQuery"));
    return;
  }

  // A screen of an earlier process goes on, instead of staying there beside a new one.
  if (!query.Source.PhotoId.empty()) sources_.Screens.Adopt(query.Source.Chat, query.Source.Id);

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
