#include "notify/telegram/frame/toolbox.h"

namespace notify::telegram {
namespace {

constexpr std::size_t mostAlerts = 64;  // that wait for one chat

}  // namespace

Toolbox::Toolbox(const Context& life, Sources sources)
    : api_(std::move(sources.Api)),
      admins_(std::move(sources.Admins)),
      texts_(sources.Languages, std::move(sources.Language), sources.Zone),
      messenger_(
          life,
          {.Api = *api_, .Texts = texts_, .Notices = sources.Memory.Notices, .Clock = sources.Panel.Now}),
      screens_(life, {.Api = *api_,
                      .Texts = texts_,
                      .Messenger = messenger_,
                      .Memory = sources.Memory.Screens,
                      .Clock = sources.Panel.Now}),
      inputs_(sources.Panel.Now),
      alerts_({.Threads = std::max<std::size_t>(admins_.Ids.size(), 1), .Longest = mostAlerts}),
      Handlers{{texts_, messenger_, sources.Panel}, screens_},
      Wizard{Handlers, inputs_, drafts_},
      Broadcast{Handlers, admins_, inputs_, broadcasts_, sources.Memory.Broadcast, life, api_},
      Invites{Handlers, admins_, alerts_, sources.Memory.Invites},
      Resets{Handlers, api_, sources.Memory.Notices, sources.Memory.IsResettingTraffic,
             sources.Memory.Background},
      News{{texts_, messenger_, sources.Panel}, admins_, alerts_, sources.Memory.Reports, life},
      Routing{.Texts = texts_,
              .Messenger = messenger_,
              .Screens = screens_,
              .Inputs = inputs_,
              .Drafts = drafts_,
              .Admins = admins_,
              .Inbox = sources.Memory.Inbox} {}

}  // namespace notify::telegram
