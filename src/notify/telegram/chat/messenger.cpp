/*
 * Sends the bot's messages, files, notices and answers through BotApi, and decides how long to
 * wait, what to repeat and what to log. Paged messages and uploads go through insist, which
 * repeats calls that got no answer; live notices, deletions and answers to queries are tried once.
 * Send, Notice and Deliver share sendPages and differ in keyboards, patience and whether the
 * caller gets the error. LiveNotice remembers its message in LiveNotices, so that a repeated event
 * edits it, until half an hour passes without one or DeleteNotice forgets it.
 */
#include "notify/telegram/chat/messenger.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/time/time.h"
#include "notify/telegram/chat/limits.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::minutes repeatTime(30);
// Also the number of attempts that insist logs, so that a long series for Patience::News does not
// fill the log.
constexpr int mostAttempts = 3;
constexpr int mostUploads = 10;  // of one file, as a slow line may never bring it through
constexpr std::chrono::seconds longestPause(60);
constexpr std::chrono::seconds forAnswers(10);
constexpr std::chrono::milliseconds betweenPages(100);

constexpr std::size_t longestLiveNotice = LongestMessage - 200;  // which leaves room for the repetitions

void logFailure(const Error& error) { logger::Warning("Error sending telegram message: {}", error.Text); }

}  // namespace

// Treats an outdated entry as absent but leaves it in the map, where the next Store for that chat
// removes it.
std::optional<LiveNotices::Notice> LiveNotices::Find(std::int64_t chat, const std::string& kind,
                                                     UnixMs now) const {
  const auto notices = notices_.Lock();
  const auto found = notices->find({chat, kind});
  if (found == notices->end() || !IsRecent(now, found->second.At, repeatTime)) return {};
  return found->second;
}

// Measures age from the new notice's time and drops the outdated entries of this chat, whatever
// their kind, before it adds or replaces the one for this kind.
void LiveNotices::Store(std::int64_t chat, const std::string& kind, Notice notice) {
  const auto notices = notices_.Lock();
  // The other chats may be far ahead, or far behind.
  std::erase_if(*notices, [&](const auto& entry) {
    return entry.first.first == chat && !IsRecent(notice.At, entry.second.At, repeatTime);
  });
  (*notices)[{chat, kind}] = notice;
}

// Searches by message, as whoever deletes a message does not know its kind.
void LiveNotices::Forget(std::int64_t chat, std::int64_t message) {
  const auto notices = notices_.Lock();
  std::erase_if(*notices, [&](const auto& entry) {
    return entry.first.first == chat && entry.second.Message == message;
  });
}

// ---- messages

Context Messenger::CallLife(const Recipient& to) const {
  // Admin and News get no timeout of their own here: their calls may last as long as the bot does.
  switch (to.Patience) {
    case Patience::Stranger: return life_.WithTimeout(std::chrono::seconds(10));
    case Patience::Client: return life_.WithTimeout(std::chrono::seconds(30));
    case Patience::Admin:
    case Patience::News: return life_;
  }
  std::unreachable();
}

// Repeats a call of BotApi that gets no answer. `most` limits the attempts with Patience::News.
template <class Call>
auto Messenger::insist(const Recipient& to, const Call& call, int most) const -> decltype(call(Context())) {
  // A caller's `most` counts for News alone; the others get three attempts.
  if (to.Patience != Patience::News) most = mostAttempts;
  std::chrono::seconds pause(1);
  for (int number = 1;; ++number) {
    // Each attempt gets a new context, as a timeout used up by the last one would end the next at
    // once.
    auto answer = call(CallLife(to));
    // Errors other than NoAnswer are final and returned at once, as Telegram has then decided
    // about the call.
    if (answer || !answer.error().Is(NoAnswer) || number == most || life_.Ended()) return answer;
    if (number <= mostAttempts)
      logger::Warning("Connection error sending telegram message (attempt {}), retrying in {}s: {}", number,
                      pause.count(), answer.error().Text);
    Pause(pause);
    // The pauses grow as 1, 2, 4, 8, 16 and 32 seconds, then stay at 60.
    pause = std::min(pause * 2, longestPause);
  }
}

// Fails if not even the first page was sent. `after` is the recipient of the others.
Result<std::int64_t> Messenger::sendPages(const Recipient& to, const Recipient& after, const Html& text,
                                          const Keyboard& below, const Keyboard& last) const {
  // An empty text counts as success with the id 0, so Deliver reports no error for it.
  if (Trim(PlainText(text)).empty()) {
    logger::Info("[tgbot] message is empty!");
    return 0;
  }
  const std::vector<Html> pages = Pages(text, LongestMessage);
  std::int64_t id = 0;
  for (std::size_t i = 0; i < pages.size(); ++i) {
    // Each page is repeated on its own, so that a lost connection does not send the earlier ones
    // again.
    const auto sent = insist(i == 0 ? to : after, [&](const Context& life) {
      return sources_.Api.SendMessage(life, to.Chat, pages[i], i + 1 < pages.size() ? below : last);
    });
    if (!sent && i == 0) return sent;
    // The earlier pages are already in the chat, so this is no error for the caller, who gets the
    // id of the last page that arrived.
    if (!sent) {
      logFailure(sent.error());
      break;
    }
    id = *sent;
    if (i + 1 < pages.size() && !Pause(betweenPages)) break;
  }
  return id;
}

std::int64_t Messenger::Send(const Recipient& to, const Html& text, const Keyboard& keyboard) const {
  const auto sent = sendPages(to, to, text, {}, keyboard);
  // Once the bot has ended, failures are expected and not worth a warning.
  if (!sent && !life_.Ended()) logFailure(sent.error());
  return sent.value_or(0);
}

void Messenger::Notice(const Recipient& to, const Html& text) const {
  const ButtonRows hide = HideButton();
  const auto sent = sendPages(to, to, text, hide, hide);
  if (!sent && !life_.Ended()) logFailure(sent.error());
}

Result<std::int64_t> Messenger::Deliver(const Recipient& to, const Html& text) const {
  const ButtonRows hide = HideButton();
  // The first page has the caller's patience, so that a failure is reported soon. The others get
  // News, which goes on until they arrive, are refused or the bot ends.
  return sendPages(to, {to.Chat, Patience::News}, text, hide, hide);
}

void Messenger::ClosePicker(const Recipient& to, const Html& text) const { Send(to, text, NoKeyboard()); }

// Only a message takes a keyboard away, and it does so even if it is deleted before anybody sees it.
void Messenger::DropPicker(const Recipient& to) const {
  const auto id = sources_.Api.SendMessage(CallLife(to), to.Chat, Html("❌"), NoKeyboard());
  if (id) Delete(to, *id);
  else logger::Debug("Cannot take a keyboard away: {}", id.error().Text);
}

bool Messenger::Document(const Recipient& to, const Upload& document, const Html& caption) const {
  // Without any content there is nothing to upload, and no notice is sent either.
  if (document.Bytes.empty() && document.Path.empty() && document.FileId.empty()) return false;
  const Html shown = TrimCaption(caption, LongestCaption);
  const auto upload = [&](const Context& life) {
    return sources_.Api.SendDocument(life, to.Chat, document, shown, HideButton());
  };
  // Ten attempts apply to Patience::News; insist lowers them to three for the others.
  const auto sent = insist(to, upload, mostUploads);
  if (sent) return true;
  logger::Warning("Failed to upload a file with a caption: {}", sent.error().Text);
  // Repeats the caption, so that its text reaches the chat without the file.
  Notice(to, sources_.Texts("tgbot.messages.fileNotSent",
                            {{"Name", document.Name}, {"Reason", sent.error().Text}}) +
                 Html("\r\n\r\n") + shown);
  return false;
}

// ---- events

Result<void> Messenger::LiveNotice(const Recipient& to, const std::string& kind, const Html& text) const {
  const UnixMs now = sources_.Clock();
  const Html shown = TrimCaption(text, longestLiveNotice);
  if (const auto notice = sources_.Notices.Find(to.Chat, kind, now)) {
    const auto repeated = repeat(to, kind, shown, {notice->Message, notice->Count + 1, now});
    // Without an answer the edit may have arrived, and a new message could then show the event
    // twice. Other errors, such as for a deleted message, lead to a new one.
    if (repeated || repeated.error().Is(NoAnswer)) return repeated;
    logger::Debug("Notice not editable, posting a new one: {}", repeated.error().Text);
  }
  // TRY returns an error from here, so a notice is stored only once its message id is known. Its
  // count starts at 1, and the first repetition shows 2.
  const std::int64_t id = TRY(sources_.Api.SendMessage(CallLife(to), to.Chat, shown, HideButton()));
  sources_.Notices.Store(to.Chat, kind, {.Message = id, .At = now});
  return {};
}

Result<void> Messenger::repeat(const Recipient& to, const std::string& kind, const Html& text,
                               LiveNotices::Notice notice) const {
  // Leaves out the first 11 characters of the formatted time; substr throws if there are fewer.
  const std::string time = sources_.Texts.Time(notice.At).substr(11);
  const Html counted = text + sources_.Texts("tgbot.notices.repeat",
                                             {{"Count", std::to_string(notice.Count)}, {"Time", time}});
  const auto edited = sources_.Api.EditText(CallLife(to), to.Chat, notice.Message, counted, HideButton());
  // NothingModified means that the message already shows this very text, which is as good as an
  // edit. Storing the notice lets the count go on and its half hour start anew.
  if (!edited && !edited.error().Is(NothingModified)) return edited;
  sources_.Notices.Store(to.Chat, kind, notice);
  return {};
}

// ---- answers and deletions

void Messenger::Answer(const CallbackQuery& query, const std::string& text) const {
  const auto answered = sources_.Api.AnswerCallback(life_.WithTimeout(forAnswers), query.Id, text);
  if (answered) return;
  // Without a text the user misses nothing, so the failure is logged at a lower level.
  if (text.empty()) logger::Debug("Answer callback query failed: {}", answered.error().Text);
  else logger::Warning("Answer callback query failed: {}", answered.error().Text);
}

void Messenger::Answer(const InlineQuery& query, const std::vector<InlineResult>& results,
                       const std::string& next) const {
  const auto answered = sources_.Api.AnswerInline(life_.WithTimeout(forAnswers), query.Id, results, next);
  if (!answered) logger::Debug("answerInlineQuery failed: {}", answered.error().Text);
}

bool Messenger::Delete(const Recipient& to, std::int64_t message) const {
  // Send returns 0 if nothing was sent, so its result can be passed on unchecked.
  if (message == 0) return true;
  const auto deleted = sources_.Api.Delete(CallLife(to), to.Chat, message);
  if (!deleted) logger::Debug("Cannot delete a message: {}", deleted.error().Text);
  return deleted.has_value();
}

bool Messenger::DeleteNotice(const Recipient& to, std::int64_t message) const {
  // Forgets first, and even if the deletion then fails, so that a LiveNotice does not try to edit
  // a message that is going away.
  sources_.Notices.Forget(to.Chat, message);
  return Delete(to, message);
}

Result<std::string> Messenger::BotName(const Recipient& asking) const {
  return TRY(sources_.Api.GetMe(CallLife(asking))).UserName;
}

ButtonRows Messenger::HideButton() const {
  Button button = sources_.Texts.MakeButton("tgbot.buttons.hide", "hide");
  // Telegram refuses a button without a label, and with it the whole message, so a blank text gets
  // a fixed one.
  if (Trim(button.Label).empty()) button.Label = "🙈 Hide";
  return {{std::move(button)}};
}

}  // namespace notify::telegram
