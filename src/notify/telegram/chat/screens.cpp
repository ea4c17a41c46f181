#include "notify/telegram/chat/screens.h"

#include "base/logging/logger.h"
#include "notify/telegram/chat/limits.h"
#include "notify/telegram/chat/pictures.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::seconds patience(15);
constexpr UnixMs avatarLife = 10 * 60 * 1000;
constexpr UnixMs tileLife = 60 * 1000;

std::string_view nameOf(ScreenKind kind) {
  switch (kind) {
    case ScreenKind::Main: return "main";
    case ScreenKind::Status: return "status";
    case ScreenKind::Inbounds: return "inbounds";
    case ScreenKind::Clients: return "clients";
    case ScreenKind::Client: return "client";
    case ScreenKind::Links: return "links";
    case ScreenKind::Qr: return "qr";
    case ScreenKind::Wizard: return "wizard";
    case ScreenKind::Reports: return "reports";
    case ScreenKind::Backup: return "backup";
    case ScreenKind::Onlines: return "onlines";
    case ScreenKind::Deplete: return "deplete";
    case ScreenKind::Commands: return "commands";
    case ScreenKind::Broadcast: return "broadcast";
  }
  return "";
}

// The home screen and its categories.
bool leadsOut(const Button& button) {
  constexpr std::string_view ways[] = {HomeData, "cat:server", "cat:clients", "cat:traffic",
                                       "cat:maintenance"};
  return std::ranges::find(ways, button.Data) != std::end(ways);
}

void dropHomeButtons(ButtonRows& rows) {
  for (ButtonRow& row : rows)
    std::erase_if(row, [](const Button& button) { return button.Data == HomeData; });
  std::erase_if(rows, [](const ButtonRow& row) { return row.empty(); });
}

ButtonRow pager(const Texts& texts, std::size_t page, std::size_t pages) {
  const auto turn = [](bool possible, const char* label, std::string_view data) {
    return possible ? Button{.Label = label, .Data = std::string(data)}
                    : Button{.Label = "·", .Data = std::string(NoData)};
  };
  const std::string place = texts.Plain(
      "tgbot.buttons.page", {{"Page", std::to_string(page + 1)}, {"Pages", std::to_string(pages)}});
  return {turn(page > 0, "‹", PreviousPageData),
          {.Label = place, .Data = std::string(NoData)},
          turn(page + 1 < pages, "›", NextPageData)};
}

}  // namespace

// A chat's screen is the message `message`, or 0 while it has none. Who changes it holds the lock of that
// chat, even while Telegram makes him wait, so the steps follow each other. The shared picture is the bot's
// avatar, or the dark tile of a bot without one; `fileId` is "" until Telegram has that tile.

std::shared_ptr<ScreenMemory::Chat> ScreenMemory::at(std::int64_t chat) {
  const auto chats = chats_.Lock();
  auto& found = (*chats)[chat];
  if (!found) found = std::make_shared<Chat>();
  return found;
}

void ScreenMemory::Clear() { chats_.Set({}); }

Screens::Screens(const Context& life, Sources sources) : sources_(std::move(sources)), tasks_(life) {
  // The operator may have turned the inline mode on or off, or given the panel another bot.
  const auto art = sources_.Memory.art_.Lock();
  art->supportsInline.reset();
}

void Screens::Show(const Recipient& to, Screen screen) {
  if (screen.IsHome) dropHomeButtons(screen.Rows);
  else if (!std::ranges::any_of(screen.Rows,
                                [](const auto& row) { return std::ranges::any_of(row, leadsOut); }))
    screen.Rows.push_back({sources_.Texts.MakeButton("tgbot.buttons.back", std::string(HomeData))});

  const auto place = sources_.Memory.at(to.Chat);
  const auto shown = place->Lock();
  render(to, *shown, {.screen = std::move(screen)});
}

bool Screens::TurnPage(const Recipient& to, int step) {
  const auto place = sources_.Memory.at(to.Chat);
  const auto old = place->Lock();
  Shown shown = *old;
  if (shown.screen.Text.IsEmpty()) return false;
  if (step < 0 && shown.page == 0) return true;
  const std::size_t wanted = step < 0 ? shown.page - 1 : shown.page + 1;
  shown.page = wanted;
  (void)makeView(shown);
  if (shown.page == wanted) render(to, *old, std::move(shown));
  return true;
}

void Screens::Adopt(std::int64_t chat, std::int64_t message) {
  const auto place = sources_.Memory.at(chat);
  const auto shown = place->Lock();
  if (shown->message == 0) shown->message = message;
}

bool Screens::IsShown(std::int64_t chat, ScreenKind kind) const {
  const auto place = sources_.Memory.at(chat);
  const auto shown = place->Lock();
  return shown->message != 0 && shown->screen.Kind == kind;
}

void Screens::Close(const Recipient& to) {
  const auto place = sources_.Memory.at(to.Chat);
  const auto shown = place->Lock();
  sources_.Messenger.Delete(to, std::exchange(*shown, {}).message);
}

void Screens::Hide(const Recipient& to, const CallbackQuery& query) {
  const std::int64_t message = query.Source.Id;
  if (!sources_.Messenger.DeleteNotice(to, message))
    (void)sources_.Api.EditButtons(sources_.Messenger.CallLife(to), to.Chat, message, {});
  const auto place = sources_.Memory.at(to.Chat);
  if (const auto shown = place->Lock(); shown->message == message) *shown = {};
  sources_.Messenger.Answer(query);
}

// ---- building

Html Screens::heading(ScreenKind kind) const {
  const std::string name = sources_.Texts.Plain(fmt::format("tgbot.screens.{}", nameOf(kind)));
  if (name.empty()) return {};
  return Bold(sources_.Texts.Plain("tgbot.screens.panel") + " › " + name) + Html("\r\n");
}

std::size_t Screens::pageSize(ScreenKind kind) const { return LongestCaption - VisibleLength(heading(kind)); }

// A page beyond the last becomes the last.
Screens::View Screens::makeView(Shown& shown) const {
  const std::vector<Html> pages = Pages(shown.screen.Text, pageSize(shown.screen.Kind));
  shown.page = std::min(shown.page, pages.size() - 1);
  View view{.caption = heading(shown.screen.Kind) + pages[shown.page],
            .rows = shown.screen.Rows,
            .pages = pages.size()};
  if (pages.size() > 1) view.rows.push_back(pager(sources_.Texts, shown.page, pages.size()));
  return view;
}

// ---- showing

// `old` is what the chat shows, and then what it shows afterwards.
void Screens::render(const Recipient& to, Shown& old, Shown shown) {
  refreshArt();
  const View view = makeView(shown);
  const auto keep = [&](std::int64_t message) {
    // A single page is never drawn again.
    old = view.pages > 1 ? std::move(shown) : Shown{.screen = {.Kind = shown.screen.Kind}};
    old.message = message;
  };
  if (old.message != 0) {
    const auto edited = withPicture(shown, [&](const Upload& photo) {
      return sources_.Api.EditPhoto(sources_.Messenger.CallLife(to), to.Chat, old.message, photo,
                                    view.caption, view.rows);
    });
    if (edited || edited.error().Is(NothingModified)) return keep(old.message);
    if (tasks_.Life().Ended()) return;
    logger::Debug("Screen not editable, replacing: {}", edited.error().Text);
  }

  const auto sent = withPicture(shown, [&](const Upload& photo) {
    return sources_.Api.SendPhoto(sources_.Messenger.CallLife(to), to.Chat, photo, view.caption, view.rows);
  });
  if (logger::WarnIfFailed(sent, "Failed to send a screen")) return;
  sources_.Messenger.Delete(to, old.message);
  keep(sent->Id);
}

// ---- the picture

// Uploads the picture if Telegram has no file of it, or has lost it, as after a change of the bot's token.
Result<Message> Screens::withPicture(Shown& shown,
                                     const std::function<Result<Message>(const Upload&)>& call) {
  const bool isShared = shown.photoId.empty() && shown.screen.Picture.empty();
  if (const std::string fileId = isShared ? artId() : shown.photoId; !fileId.empty()) {
    auto answer = call({.FileId = fileId});
    if (answer || !answer.error().Is(FileForgotten)) return answer;
  }
  const std::string& own = shown.screen.Picture;
  auto answer = call({.Name = "screen.png", .Bytes = own.empty() ? DarkTile() : own});
  if (!answer) return answer;
  if (isShared) {
    keepTile(answer->PhotoId);
  } else {
    shown.photoId = answer->PhotoId;
    shown.screen.Picture.clear();
  }
  return answer;
}

std::string Screens::artId() const { return sources_.Memory.art_.Get().fileId; }

void Screens::keepTile(const std::string& fileId) {
  const auto art = sources_.Memory.art_.Lock();
  if (!art->isAvatar) art->fileId = fileId;
}

void Screens::refreshArt() {
  const auto art = sources_.Memory.art_.Get();
  if (sources_.Clock() - art.resolved <= (art.isAvatar ? avatarLife : tileLife)) return;
  if (resolving_.exchange(true)) return;
  tasks_.Start("telegram screen art", [this](const Context& context) {
    RunGuarded("telegram screen art", [&] { resolveArt(context); });
    resolving_ = false;
  });
}

void Screens::ResolveArt() { resolveArt(tasks_.Life()); }

void Screens::resolveArt(const Context& context) {
  const Context limited = context.WithTimeout(patience);
  const std::optional<bool> known = knownInline();
  const auto bot = sources_.Api.GetMe(limited);
  if (!bot) {
    if (!context.Ended())
      logger::Warning("Failed to read the bot identity for screen art: {}", bot.error().Text);
    return;
  }
  {
    const auto art = sources_.Memory.art_.Lock();
    if (art->supportsInline == known) art->supportsInline = bot->SupportsInline;
    // else a later question was answered sooner
  }
  const auto avatar = sources_.Api.GetAvatar(limited, bot->Id);
  if (!avatar) {
    logger::Debug("Failed to read the bot's profile photos for screen art: {}", avatar.error().Text);
    return;
  }
  if (avatar->empty()) logger::Debug("Bot has no avatar; screens will use the black fallback");

  const auto art = sources_.Memory.art_.Lock();
  const bool isAvatar = !avatar->empty();
  if (isAvatar || art->isAvatar || art->bot != bot->Id) art->fileId = *avatar;
  art->bot = bot->Id;
  art->isAvatar = isAvatar;
  art->resolved = sources_.Clock();
}

void Screens::Learn(const BotIdentity& bot) {
  const auto art = sources_.Memory.art_.Lock();
  art->supportsInline = bot.SupportsInline;
}

std::optional<bool> Screens::knownInline() const { return sources_.Memory.art_.Get().supportsInline; }

bool Screens::SupportsInline() {
  if (!knownInline()) ResolveArt();
  return knownInline().value_or(false);
}

}  // namespace notify::telegram
