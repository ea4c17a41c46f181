// What the bot says outside its screens: messages, notices with a "hide" button, files, answers to presses.
//
// Thread-safe. Calls wait for Telegram until `life` ends, and log their failures.
#pragma once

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
  void Clear();

 private:
  mutable std::mutex mutex_;
  std::map<std::pair<std::int64_t, std::string>, Notice> notices_;
};

class Messenger {
 public:
  struct Sources {
    const BotApi& Api;
    const telegram::Texts& Texts;
    LiveNotices& Notices;
    ::Clock Clock;

    // For each call. A longer wait that Telegram demands is not begun.
    std::chrono::milliseconds Patience = std::chrono::milliseconds::max();
    std::vector<std::int64_t> PatientWith = {};  // the chats for which there is no such limit
  };
  Messenger(Context life, Sources sources) : life_(std::move(life)), sources_(std::move(sources)) {}

  // Sends a text of any length, in pages. The keyboard stands below the last. Returns that one's id, or 0 if
  // nothing was sent.
  std::int64_t Send(std::int64_t chat, const Html& text, const Keyboard& keyboard = {}) const;

  // Like Send, with a "hide" button below each page.
  std::int64_t Notice(std::int64_t chat, const Html& text) const;

  // A notice that takes a UserPicker away and has no button.
  void ClosePicker(std::int64_t chat, const Html& text) const;

  // Takes a UserPicker away without a word.
  void DropPicker(std::int64_t chat) const;

  // Posts an event. If one of this kind was posted within half an hour, changes that message instead, which
  // then tells how often it happened. While Telegram can't be reached, goes on trying with growing pauses.
  // Only after an error of a gateway in between may an event arrive twice.
  void LiveNotice(std::int64_t chat, const std::string& kind, const Html& text,
                  std::chrono::seconds longestPause = std::chrono::seconds(128)) const;

  // Returns whether the file was sent. If not, a notice with the reason and the caption takes its place. A
  // caption that is too long is cut.
  bool Document(std::int64_t chat, const Upload& document, const Html& caption) const;

  // Answers a press with a short text over the chat, or without one. Each press needs one answer.
  void Answer(const CallbackQuery& query, const std::string& text = "") const;

  // Does nothing for the id 0. Returns false if Telegram refuses, as it does after two days.
  bool Delete(std::int64_t chat, std::int64_t message) const;

  // Like Delete, for a message that may be a LiveNotice; the next of that kind is then a new message.
  bool DeleteNotice(std::int64_t chat, std::int64_t message) const;

  ButtonRows HideButton() const;

  // Returns the context for one call of BotApi, which ends when the patience with this chat does.
  Context CallLife(std::int64_t chat) const;

 private:
  std::int64_t sendPage(std::int64_t chat, const Html& page, const Keyboard& keyboard) const;
  std::int64_t sendPages(std::int64_t chat, const Html& text, const Keyboard& below,
                         const Keyboard& last) const;
  Result<void> post(std::int64_t chat, const std::string& kind, const Html& text, UnixMs now) const;
  Result<void> repeat(std::int64_t chat, const std::string& kind, const Html& text,
                      LiveNotices::Notice notice) const;

  const Context life_;
  const Sources sources_;
};

}  // namespace notify::telegram
