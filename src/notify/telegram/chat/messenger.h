// What the bot says outside its screens: messages, notices with a "hide" button, files, answers to presses.
//
// Thread-safe. Calls wait for Telegram as long as the occasion is worth it, see Patience, and end with
// `life`. Unless they return an error, they log it.
#pragma once

#include "base/threads/guarded.h"
#include "notify/telegram/chat/actor.h"
#include "notify/telegram/chat/bot_api.h"
#include "notify/telegram/chat/texts.h"

namespace notify::telegram {

// The notices that repeat. Outlives the bot's restarts.
class LiveNotices {
 public:
  struct Notice {
    std::int64_t Message = 0;
    std::int64_t Count = 1;
    UnixMs At = 0;  // of the last repetition
  };

  // Returns nullopt if there was none within half an hour.
  std::optional<Notice> Find(std::int64_t chat, const std::string& kind, UnixMs now) const;
  void Store(std::int64_t chat, const std::string& kind, Notice notice);

  // The next notice of that kind is a new message.
  void Forget(std::int64_t chat, std::int64_t message);
  void Clear() { notices_.Set({}); }

 private:
  Guarded<std::map<std::pair<std::int64_t, std::string>, Notice>> notices_;
};

class Messenger {
 public:
  struct Sources {
    const BotApi& Api;
    const telegram::Texts& Texts;
    LiveNotices& Notices;
    ::Clock Clock;
  };
  Messenger(Context life, Sources sources) : life_(std::move(life)), sources_(std::move(sources)) {}

  // Sends a text of any length, in pages. The keyboard stands below the last. Returns that one's id, or 0 if
  // nothing was sent.
  std::int64_t Send(const Recipient& to, const Html& text, const Keyboard& keyboard = {}) const;

  // Like Send, with a "hide" button below each page.
  void Notice(const Recipient& to, const Html& text) const;

  // Like Notice, but fails if nothing was sent. Once a page has arrived, the others follow, however long that
  // takes.
  Result<std::int64_t> Deliver(const Recipient& to, const Html& text) const;

  // A notice that takes a UserPicker away and has no button.
  void ClosePicker(const Recipient& to, const Html& text) const;

  // Takes a UserPicker away without a word.
  void DropPicker(const Recipient& to) const;

  // Posts an event. If one of this kind was posted within half an hour, changes that message instead, which
  // then tells how often it happened. After a failure the event may have arrived all the same.
  Result<void> LiveNotice(const Recipient& to, const std::string& kind, const Html& text) const;

  // Returns whether the file was sent. If not, a notice with the reason and the caption takes its place. A
  // caption that is too long is cut.
  bool Document(const Recipient& to, const Upload& document, const Html& caption) const;

  // Answers a press with a short text over the chat, or without one. Each press needs one answer, for which
  // nobody waits longer than ten seconds.
  void Answer(const CallbackQuery& query, const std::string& text = "") const;

  // Like Answer, for a search. With `next`, Telegram asks for more results from that offset.
  void Answer(const InlineQuery& query, const std::vector<InlineResult>& results,
              const std::string& next = "") const;

  // Does nothing for the id 0. Returns false if Telegram refuses, as it does after two days.
  bool Delete(const Recipient& to, std::int64_t message) const;

  // Like Delete, for a message that may be a LiveNotice; the next of that kind is then a new message.
  bool DeleteNotice(const Recipient& to, std::int64_t message) const;

  ButtonRows HideButton() const;

  // The bot's own name, without "@".
  Result<std::string> BotName(const Recipient& asking) const;

  // Returns the context for one call of BotApi, which ends when the patience with this chat does.
  Context CallLife(const Recipient& to) const;

  // Returns false if the bot has ended first.
  bool Pause(std::chrono::milliseconds time) const { return sources_.Api.Pause(life_, time); }

 private:
  template <class Call>
  auto insist(const Recipient& to, const Call& call, int most = std::numeric_limits<int>::max()) const
      -> decltype(call(Context()));
  Result<std::int64_t> sendPages(const Recipient& to, const Recipient& after, const Html& text,
                                 const Keyboard& below, const Keyboard& last) const;
  Result<void> repeat(const Recipient& to, const std::string& kind, const Html& text,
                      LiveNotices::Notice notice) const;

  const Context life_;
  const Sources sources_;
};

}  // namespace notify::telegram
