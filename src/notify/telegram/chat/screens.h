// Each chat has one screen: a message with a picture, a text and buttons that every step of a menu changes in
// place.
//
//   screens.Show(chat, {.Kind = ScreenKind::Links, .Text = Bold(email), .Rows = rows});
//
// A text that doesn't fit gets pages and a row of buttons to turn them, and a screen without a way back to
// the home screen a button for that. Thread-safe: the steps of one chat follow each other.
#pragma once

#include "base/threads/guarded.h"
#include "base/threads/ranked_mutex.h"
#include "base/threads/tasks.h"
#include "notify/telegram/chat/messenger.h"

namespace notify::telegram {

// Picks the heading.
enum class ScreenKind {
  Main,
  Status,
  Inbounds,
  Clients,
  Client,
  Links,
  Qr,
  Wizard,
  Reports,
  Backup,
  Onlines,
  Deplete,
  Commands,
  Broadcast,
};

struct Screen {
  ScreenKind Kind = ScreenKind::Main;
  Html Text;
  ButtonRows Rows;
  std::string Picture;  // a PNG file; "" for the picture that all screens share
  bool IsHome = false;  // gets no button to the home screen, and loses any it has
};

// The data of the buttons that screens add by themselves.
inline constexpr std::string_view HomeData = "home";
inline constexpr std::string_view PreviousPageData = "pg:prev";
inline constexpr std::string_view NextPageData = "pg:next";
inline constexpr std::string_view NoData = "pg:none";  // a label without effect

// The screens and their shared picture, which outlive the bot's restarts.
class ScreenMemory {
 public:
  // Forgets the screens, but not the picture.
  void Clear();

 private:
  friend class Screens;

  struct Shown {
    std::int64_t message = 0;
    Screen screen;  // only its kind, if it has a single page
    std::string photoId;  // of the screen's own picture
    std::size_t page = 0;
  };
  using Chat = Guarded<Shown, RankedMutex<LockRank::BotScreen>>;

  // The file that Telegram has of the picture that all screens share.
  struct Art {
    std::int64_t bot = 0;
    std::string fileId;
    bool isAvatar = false;
    std::optional<bool> supportsInline = {};  // of the bot, looked up with its avatar
    UnixMs resolved = 0;
  };

  std::shared_ptr<Chat> at(std::int64_t chat);

  Guarded<std::map<std::int64_t, std::shared_ptr<Chat>>> chats_;
  Guarded<Art> art_;
};

class Screens {
 public:
  struct Sources {
    const BotApi& Api;
    const telegram::Texts& Texts;
    const telegram::Messenger& Messenger;
    ScreenMemory& Memory;
    ::Clock Clock;
  };
  Screens(const Context& life, Sources sources);

  // Changes the chat's screen, or sends a new one and deletes the old if that can't be changed.
  void Show(const Recipient& to, Screen screen);

  // Shows the next page for 1 and the previous one for -1, if there is one. Returns false if the screen's
  // text is forgotten, as after a restart of the panel.
  bool TurnPage(const Recipient& to, int step);

  // Makes a message of the bot the chat's screen, unless it has one.
  void Adopt(std::int64_t chat, std::int64_t message);

  // Whether the chat's screen is of this kind, as far as this process has shown it.
  bool IsShown(std::int64_t chat, ScreenKind kind) const;

  // Deletes the chat's screen.
  void Close(const Recipient& to);

  // Deletes the message with the pressed button, be it a screen, a notice or another, and answers the press.
  // An old message stays and only loses its buttons.
  void Hide(const Recipient& to, const CallbackQuery& query);

  // Looks up the bot's avatar, which becomes the picture of all screens. Show does the same in the background
  // from time to time.
  void ResolveArt();

  // Takes over what a call of BotApi::GetMe has told.
  void Learn(const BotIdentity& bot);

  // Whether the bot takes searches, as ResolveArt has found. Waits for that only if it never has.
  bool SupportsInline();

 private:
  using Shown = ScreenMemory::Shown;

  // What a message consists of.
  struct View {
    Html caption;
    ButtonRows rows;
    std::size_t pages = 1;  // of the whole screen
  };

  std::optional<bool> knownInline() const;
  View makeView(Shown& shown) const;
  void render(const Recipient& to, Shown& old, Shown shown);
  Html heading(ScreenKind kind) const;
  std::size_t pageSize(ScreenKind kind) const;
  Result<Message> withPicture(Shown& shown, const std::function<Result<Message>(const Upload&)>& call);
  std::string artId() const;
  void keepTile(const std::string& fileId);
  void refreshArt();
  void resolveArt(const Context& context);

  const Sources sources_;
  std::atomic<bool> resolving_ = false;
  Tasks tasks_;
};

}  // namespace notify::telegram
