#include "notify/telegram/chat/messenger.h"

#include "base/due.h"
#include "base/logger.h"
#include "base/text.h"
#include "base/time_zone.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::minutes repeatTime(30);
constexpr int mostAttempts = 3;
constexpr std::chrono::milliseconds betweenPages(100);

// Leaves room for the line that counts repetitions.
constexpr std::size_t longestLiveNotice = LongestMessage - 200;

}  // namespace

std::optional<LiveNotices::Notice> LiveNotices::Find(std::int64_t chat, const std::string& kind,
                                                     UnixMs now) const {
  const std::lock_guard lock(mutex_);
  const auto found = notices_.find({chat, kind});
  if (found == notices_.end() || !IsRecent(now, found->second.At, repeatTime)) return {};
  return found->second;
}

void LiveNotices::Store(std::int64_t chat, const std::string& kind, Notice notice) {
  const std::lock_guard lock(mutex_);
  std::erase_if(notices_,
                [&](const auto& entry) { return !IsRecent(notice.At, entry.second.At, repeatTime); });
  notices_[{chat, kind}] = notice;
}

void LiveNotices::Forget(std::int64_t chat, std::int64_t message) {
  const std::lock_guard lock(mutex_);
  std::erase_if(notices_, [&](const auto& entry) {
    return entry.first.first == chat && entry.second.Message == message;
  });
}

void LiveNotices::Clear() {
  const std::lock_guard lock(mutex_);
  notices_.clear();
}

std::int64_t Messenger::Send(std::int64_t chat, const Html& text, const Keyboard& keyboard) const {
  return sendPages(chat, text, {}, keyboard);
}

std::int64_t Messenger::Notice(std::int64_t chat, const Html& text) const {
  const ButtonRows hide = HideButton();
  return sendPages(chat, text, hide, hide);
}

void Messenger::ClosePicker(std::int64_t chat, const Html& text) const {
  sendPages(chat, text, {}, NoKeyboard());
}

// Only a message can do that, and it does so even if nobody gets to see it.
void Messenger::DropPicker(std::int64_t chat) const {
  const auto id = sources_.Api.SendMessage(CallLife(chat), chat, Html("❌"), NoKeyboard());
  if (id) Delete(chat, *id);
  else logger::Debug("Cannot take a keyboard away: {}", id.error().Text);
}

Context Messenger::CallLife(std::int64_t chat) const {
  const auto& exempt = sources_.PatientWith;
  const bool isLimited = sources_.Patience != std::chrono::milliseconds::max() &&
                         std::ranges::find(exempt, chat) == exempt.end();
  return isLimited ? life_.WithTimeout(sources_.Patience) : life_;
}

std::int64_t Messenger::sendPages(std::int64_t chat, const Html& text, const Keyboard& below,
                                  const Keyboard& last) const {
  if (Trim(PlainText(text)).empty()) {
    logger::Info("[tgbot] message is empty!");
    return 0;
  }
  const std::vector<Html> pages = Pages(text, MessagePage);
  std::int64_t id = 0;
  for (std::size_t i = 0; i < pages.size() && !life_.Ended(); ++i) {
    if (i > 0) sources_.Api.Pause(life_, betweenPages);
    if (const std::int64_t sent = sendPage(chat, pages[i], i + 1 < pages.size() ? below : last)) id = sent;
  }
  return id;
}

std::int64_t Messenger::sendPage(std::int64_t chat, const Html& page, const Keyboard& keyboard) const {
  for (int number = 1;; ++number) {
    const auto id = sources_.Api.SendMessage(CallLife(chat), chat, page, keyboard);
    if (id) return *id;
    if (life_.Ended()) return 0;
    if (!id.error().Is(NoAnswer) || number == mostAttempts) {
      logger::Warning("Error sending telegram message: {}", id.error().Text);
      return 0;
    }
    const std::chrono::seconds pause(1 << (number - 1));
    logger::Warning("Connection error sending telegram message (attempt {}/{}), retrying in {}s: {}", number,
                    mostAttempts, pause.count(), id.error().Text);
    sources_.Api.Pause(life_, pause);
  }
}

void Messenger::LiveNotice(std::int64_t chat, const std::string& kind, const Html& text,
                           std::chrono::seconds longestPause) const {
  const UnixMs now = sources_.Clock();
  const Html shown = TrimCaption(text, longestLiveNotice);
  for (std::chrono::seconds pause(1);; pause *= 2) {
    const Result<void> posted = post(chat, kind, shown, now);
    if (posted) return;
    if (!posted.error().Is(NoAnswer) || pause > longestPause)
      return logger::Warning("Failed to send a notice: {}", posted.error().Text);
    logger::Info("Telegram can't be reached, a notice is sent again in {}s: {}", pause.count(),
                 posted.error().Text);
    sources_.Api.Pause(life_, pause);
  }
}

// Fails with NoAnswer if the same call can do no harm.
Result<void> Messenger::post(std::int64_t chat, const std::string& kind, const Html& text, UnixMs now) const {
  if (const auto notice = sources_.Notices.Find(chat, kind, now)) {
    const auto repeated = repeat(chat, kind, text, {notice->Message, notice->Count + 1, now});
    if (repeated || repeated.error().Is(NoAnswer)) return repeated;
    logger::Debug("Notice not editable, posting a new one: {}", repeated.error().Text);
  }
  const std::int64_t id = TRY(sources_.Api.SendMessageOnce(CallLife(chat), chat, text, HideButton()));
  sources_.Notices.Store(chat, kind, {.Message = id, .At = now});
  return {};
}

Result<void> Messenger::repeat(std::int64_t chat, const std::string& kind, const Html& text,
                               LiveNotices::Notice notice) const {
  const std::string time = FormatTime(notice.At, TimeZone()).substr(11);
  const Html counted = text + sources_.Texts("tgbot.notices.repeat",
                                             {{"Count", std::to_string(notice.Count)}, {"Time", time}});
  const auto edited = sources_.Api.EditText(CallLife(chat), chat, notice.Message, counted, HideButton());
  if (!edited && !edited.error().Is(NothingModified)) return edited;
  sources_.Notices.Store(chat, kind, notice);
  return {};
}

bool Messenger::Document(std::int64_t chat, const Upload& document, const Html& caption) const {
  if (document.Bytes.empty() && document.Path.empty() && document.FileId.empty()) return false;
  const Html shown = TrimCaption(caption, LongestCaption);
  const auto sent = sources_.Api.SendDocument(CallLife(chat), chat, document, shown, HideButton());
  if (sent) return true;
  logger::Warning("Failed to upload a file with a caption: {}", sent.error().Text);
  Notice(chat, sources_.Texts("tgbot.messages.fileNotSent",
                              {{"Name", document.Name}, {"Reason", sent.error().Text}}) +
                   Html("\r\n\r\n") + shown);
  return false;
}

void Messenger::Answer(const CallbackQuery& query, const std::string& text) const {
  const auto answered = sources_.Api.AnswerCallback(CallLife(query.Source.Chat), query.Id, text);
  if (answered) return;
  if (text.empty()) logger::Debug("Answer callback query failed: {}", answered.error().Text);
  else logger::Warning("Answer callback query failed: {}", answered.error().Text);
}

bool Messenger::Delete(std::int64_t chat, std::int64_t message) const {
  if (message == 0) return true;
  const auto deleted = sources_.Api.Delete(CallLife(chat), chat, message);
  if (!deleted) logger::Debug("Cannot delete a message: {}", deleted.error().Text);
  return deleted.has_value();
}

bool Messenger::DeleteNotice(std::int64_t chat, std::int64_t message) const {
  sources_.Notices.Forget(chat, message);
  return Delete(chat, message);
}

ButtonRows Messenger::HideButton() const {
  Button button = sources_.Texts.MakeButton("tgbot.buttons.hide", "hide");
  if (Trim(button.Label).empty()) button.Label = "🙈 Hide";
  return {{std::move(button)}};
}

}  // namespace notify::telegram
