/*
 * Takes the updates from Telegram, queues them by chat and handles them on the threads of four
 * queues. Take picks the queue by sender, so that strangers don't use up the threads of admins.
 * The handlers then look up the sender's level and go by the kind of update: a command, a text, a
 * search or a pressed button. The set of pressed buttons is shared between Take and the handlers
 * and needs its lock; with it, a second press during the first is answered but not carried out.
 */
#include "notify/telegram/frame/router.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/threads/errand.h"
#include "base/threads/tasks.h"

namespace notify::telegram {
namespace {

constexpr ChatQueues::Limits forOthers{.Threads = 6, .Longest = 5};

// The bot waits for an admin as long as Telegram demands, so none uses the threads of another.
ChatQueues::Limits forAdmins(const AdminChats& admins, std::size_t threadsForEach) {
  // Without admins there is still one share of threads, not an empty pool. Two admins with three
  // threads each give six in all, of which one chat can use three.
  return {.Threads = std::max<std::size_t>(admins.Ids.size(), 1) * threadsForEach,
          .ForEachChat = threadsForEach};
}

// An empty type counts as private too.
bool isPrivate(std::string_view chatType) { return chatType.empty() || chatType == "private"; }
bool isCommand(const Message& message) { return message.Text.starts_with('/'); }

bool isTyped(const Update& update) {
  const auto* const message = std::get_if<Message>(&update);
  return message && !isCommand(*message);
}

// Whoever presses these twice wants to go two pages further.
bool turnsPage(const CallbackQuery& press) {
  return press.Data == PreviousPageData || press.Data == NextPageData;
}

// User decides about rights, Chat about the place in a queue.
struct Sender {
  std::int64_t User;
  std::int64_t Chat;
  bool IsPrivate = true;
};
// One overload for each kind of update, for std::visit. A new kind without an overload here does
// not compile.
constexpr struct {
  Sender operator()(const Message& message) const {
    return {message.From.Id, message.Chat, isPrivate(message.ChatType)};
  }
  Sender operator()(const CallbackQuery& query) const {
    return {query.From.Id, query.Source.Chat, isPrivate(query.Source.ChatType)};
  }
  // A search has no chat of its own, so the user's id stands in, which is also the id of his
  // private chat. IsPrivate stays true even if he types in a group; the handler for searches looks
  // at the chat type itself.
  Sender operator()(const InlineQuery& query) const { return {query.From.Id, query.From.Id}; }
} senderOf;

}  // namespace

// Members are initialised in the order of their declaration, so sources_ must be declared before
// the queues, which count its admins. Each admin has one thread for texts, which are thus handled
// one at a time, and three for the rest.
Router::Router(Context life, Sources sources, Hooks hooks, std::vector<Command> commands,
               std::vector<Action> actions)
    : life_(std::move(life)),
      sources_(std::move(sources)),
      hooks_(std::move(hooks)),
      commands_(std::move(commands)),
      actions_(std::move(actions)),
      texts_(forAdmins(sources_.Admins, 1)),
      handlers_(forAdmins(sources_.Admins, 3)),
      strangers_(forOthers),
      clients_(forOthers) {}

bool Router::isAdmin(std::int64_t user) const {
  return std::ranges::find(sources_.Admins.Ids, user) != sources_.Admins.Ids.end();
}

Level Router::levelOf(std::int64_t user) const {
  if (isAdmin(user)) return Level::Admin;
  // Ids of users are positive, so others are guests without a lookup.
  return user > 0 && hooks_.IsClient(user) ? Level::Client : Level::Guest;
}

// ---- taking turns

void Router::Take(Update update) {
  const Sender sender = std::visit(senderOf, update);
  if (!sender.IsPrivate && isTyped(update)) return;  // what people say to each other
  // Comes before the check for admins: what they do in a group waits among the strangers too.
  if (!sender.IsPrivate) return post(strangers_, std::move(update), &Router::handle);
  // Telling clients from guests takes a lookup, which is left to a thread of the queue instead of
  // holding up the caller.
  if (!isAdmin(sender.User)) return post(clients_, std::move(update), &Router::sort);
  // The press is marked before it is queued, so that a second one is recognised even while the
  // first still waits.
  if (auto* const press = std::get_if<CallbackQuery>(&update)) begin(*press);
  ChatQueues& queues = isTyped(update) ? texts_ : handlers_;
  post(queues, std::move(update), &Router::handle);
}

// What has not begun when the bot ends is for the next one.
void Router::post(ChatQueues& queues, Update update, void (Router::*take)(Update& update)) {
  // Must be read before the update is moved into the lambda below.
  const std::int64_t chat = std::visit(senderOf, update).Chat;
  const bool isTaken = queues.Post(chat, [this, take, update = std::move(update)]() mutable {
    if (life_.Ended()) return sources_.Inbox.Leave(std::move(update));
    const Errand errand(hooks_.UntilReplaced());
    (this->*take)(update);
  });
  if (!isTaken) logger::Debug("telegram: chat {} sends too much, dropped an update", chat);
}

// Runs on a thread of clients_. Clients are handled right there, while guests move on to the
// strangers' queue and so cost the clients no more than the lookup.
void Router::sort(Update& update) {
  if (levelOf(std::visit(senderOf, update).User) != Level::Guest) return handle(update);
  post(strangers_, std::move(update), &Router::handle);
}

void Router::begin(CallbackQuery& press) {
  if (press.IsRepeated || turnsPage(press)) return;
  const auto pressed = pressed_.Lock();
  // The insertion fails if the same button is already in the set, and that makes this press a
  // repeated one.
  press.IsRepeated = !pressed->insert(buttonOf(press)).second;
}

void Router::end(const CallbackQuery& press) {
  // A repeated press must not take away the mark of the first, which may still be running.
  if (press.IsRepeated) return;
  const auto pressed = pressed_.Lock();
  pressed->erase(buttonOf(press));
}

void Router::handle(Update& update) {
  RunGuarded("Telegram bot handler", [&] { std::visit([this](const auto& each) { handle(each); }, update); });
  // The mark goes only when the handler is done. Presses that Take never marked come by here as
  // well, and erasing them does nothing.
  if (const auto* const press = std::get_if<CallbackQuery>(&update)) end(*press);
}

void Router::refuseGroup(std::int64_t chat) const {
  sources_.Messenger.ClosePicker({chat, Patience::Stranger}, sources_.Texts("tgbot.messages.privateOnly"));
}

// ---- messages

void Router::handle(const Message& message) {
  if (!isCommand(message)) return takeText(message);
  if (!isForThisBot(message)) return;
  if (isPrivate(message.ChatType)) runCommand(message);
  else refuseGroup(message.Chat);
}

// "/start@PanelBot" names the bot that is meant.
bool Router::isForThisBot(const Message& message) const {
  // Only the first word counts, so the "@" in "/usage @anna" names no bot.
  const std::string command = message.Text.substr(0, message.Text.find_first_of(" \r\n\t"));
  const auto suffix = command.find('@');
  if (suffix == command.npos) return true;
  const auto name = sources_.Messenger.BotName({message.Chat, Patience::Stranger});
  // If the bot's own name can't be found out, the command counts as meant for it. Telegram's user
  // names ignore case.
  return !name || EqualIgnoringCase(std::string_view(command).substr(suffix + 1), *name);
}

void Router::runCommand(const Message& message) {
  std::vector<std::string> words;
  // Words may be parted by blanks or line breaks, and empty ones are dropped, so extra blanks
  // don't shift the arguments.
  for (const std::string& line : Split(message.Text, '\n'))
    for (const std::string& word : Split(line, ' '))
      if (std::string meant = AsMeant(word); !meant.empty()) words.push_back(std::move(meant));
  // In "/Usage@PanelBot" the "@" is at 6, so five letters are taken and give "usage". Without an
  // "@", npos less one is still far past the end, and substr takes the whole rest.
  const std::string name = LowerAscii(words[0].substr(1, words[0].find('@') - 1));
  words.erase(words.begin());

  const Actor by = ActorOf(message, levelOf(message.From.Id));
  // A command, even an unknown one, ends the wait for an input that the bot had asked for.
  sources_.Inputs.Clear(by);
  const auto command = std::ranges::find(commands_, name, &Command::Name);
  // Whoever lacks the level gets the same reply as for an unknown command, and so doesn't learn
  // that it exists. A guest gets no reply at all.
  if (command != commands_.end() && by.Level >= command->Least)
    RunGuarded("Telegram bot command", [&] { command->Run({message, by, std::move(words)}); });
  else if (by.Level != Level::Guest) sources_.Messenger.Notice(by, sources_.Texts("tgbot.commands.unknown"));
  // The typed command leaves the chat whether it was known or not.
  sources_.Messenger.Delete(by, message.Id);
}

void Router::takeText(const Message& message) {
  const Actor by = ActorOf(message, levelOf(message.From.Id));
  if (hooks_.TakeMarker(message, by)) return sources_.Inputs.Clear(by);
  // A key of a Telegram reply keyboard sends its label as an ordinary text, so it can be told only
  // by comparing that text. This must come before the awaited input, which would otherwise swallow
  // the label.
  if (message.Text == sources_.Texts.Plain("tgbot.buttons.closeKeyboard")) {
    sources_.Inputs.Clear(by);
    sources_.Messenger.Delete(by, message.Id);
    sources_.Screens.Close(by);
    if (by.IsAdmin()) sources_.Messenger.DropPicker(by);
    return;
  }
  sources_.Inputs.Prune();
  const Awaited input = sources_.Inputs.Get(by);
  // A text that nobody waits for is ignored, unless something was picked with it.
  if (input != Awaited::Nothing || message.Picked) hooks_.TakeInput(message, by, input);
}

// ---- searches

void Router::handle(const InlineQuery& query) {
  // The chosen result of an inline search is posted where it was typed. Outside private chats the
  // list is therefore empty, whoever asks.
  if (isPrivate(query.ChatType) || query.ChatType == "sender") hooks_.Search(query, levelOf(query.From.Id));
  else sources_.Messenger.Answer(query, {});
}

// ---- buttons

void Router::handle(const CallbackQuery& query) {
  // Even a press that does nothing needs an answer, or the button goes on looking busy.
  if (query.IsRepeated) return sources_.Messenger.Answer(query);
  if (isPrivate(query.Source.ChatType)) return runPress(query);
  sources_.Messenger.Answer(query);
  refuseGroup(query.Source.Chat);
}

void Router::runPress(const CallbackQuery& query) {
  const Actor by = ActorOf(query, levelOf(query.From.Id));
  // Pressing a button also ends the wait for a typed input.
  sources_.Inputs.Clear(by);
  ActionChoice choice = ChooseAction(actions_, query.Data, by.Level);
  if (!choice.Chosen) return sources_.Messenger.Answer(query, refusal(by));

  // A screen of an earlier process goes on, instead of staying there beside a new one.
  if (!query.Source.PhotoId.empty()) sources_.Screens.Adopt(query.Source.Chat, query.Source.Id);

  Press press{.Query = query, .By = by, .Arguments = std::move(choice.Arguments)};
  // Must come before change, which takes its subject from the client found here.
  if (choice.Chosen->NamesClient && !findClient(press))
    return sources_.Messenger.Answer(query, sources_.Texts.Plain("tgbot.noQuery"));
  // An action with a Change has no Run, and calling an empty std::function throws, so this is
  // checked first.
  if (choice.Chosen->Change) return change(*choice.Chosen, press, choice.State);
  if (!choice.Chosen->UsesDraft) return choice.Chosen->Run(press);
  // Kept in a local variable because the press holds a bare pointer into it, which must stay valid
  // until Run returns.
  const auto draft = sources_.Drafts.Take(press.By);
  press.Draft = &*draft;
  choice.Chosen->Run(press);
}

void Router::change(const Action& action, const Press& press, const std::string& state) const {
  // Built before the change and used for both Begin and Undo, so it keeps the client's old values.
  // An action without a client is known by its code alone.
  const Subject subject = action.NamesClient ? press.Client.AsSubject() : Subject{std::string(action.Code)};
  const auto answer = [&](const std::string& text) { sources_.Messenger.Answer(press.Query, text); };
  // If the state no longer fits, the change is left out and the user sees the card as it is now.
  if (!sources_.Cards.Begin(subject, state)) {
    answer(sources_.Texts.Plain("tgbot.answers.outdatedCard"));
    return action.Show(press);
  }
  const auto changed = action.Change(press);
  if (!changed) {
    // Gives the state back, so that the same button can be tried again.
    sources_.Cards.Undo(subject, state);
    logger::Warning("Telegram bot: {}: {}", action.Code, Trim(changed.error().Text));
    return answer(sources_.Texts.Plain("tgbot.answers.errorOperation"));
  }
  answer(*changed);
  action.Show(press);
}

// A guest may have been a client when he got the button.
std::string Router::refusal(const Actor& by) const {
  if (by.Level != Level::Guest) return sources_.Texts.Plain("tgbot.answers.errorOperation");
  return sources_.Texts.Plain("tgbot.answers.askToAddUserId", {{"TgUserID", std::to_string(by.User)}});
}

// Takes the client's word out of the arguments.
bool Router::findClient(Press& press) const {
  // ChooseAction has made sure that there is a first argument. A word without a slash gives no id
  // and finds nobody.
  const auto id = IdInClientWord(press.Arguments.front());
  auto client = id ? hooks_.FindClient(press.By, *id) : std::nullopt;
  if (!client) return false;
  press.Client = *std::move(client);
  // The action then sees just its own arguments: "/7 3" has become "3".
  press.Arguments.erase(press.Arguments.begin());
  return true;
}

}  // namespace notify::telegram
