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
      Handlers{{texts_, messenger_, sources.Panel.Database, sources.Panel.Xray, sources.Panel.Hindrances,
                sources.Panel.Now},
               screens_,
               sources.Memory.Cards},
      Clients{Handlers, sources.Panel.Directory, sources.Panel.ClientResets},
      Links{Handlers, sources.Panel.Settings, sources.Panel.Links},
      Reports{Handlers, sources.Panel.Settings, sources.Panel.Monitor},
      Wizard{Handlers, sources.Panel.Directory, inputs_, drafts_},
      Invites{Handlers, sources.Panel.Directory, admins_, alerts_, sources.Memory.Invites},
      Maintenance{Handlers,
                  sources.Panel.Environment,
                  sources.Panel.ClientResets,
                  api_,
                  sources.Memory.Notices,
                  sources.Memory.IsResettingTraffic,
                  sources.Memory.Background},
      Broadcast{Handlers, admins_, inputs_, broadcasts_, sources.Memory.Broadcast, life, api_},
      News{
          {Handlers, sources.Panel.Environment, sources.Panel.Settings, sources.Panel.Backups, admins_, life},
          sources.Panel.Monitor,
          sources.Memory.Reports},
      Routing{.Texts = texts_,
              .Messenger = messenger_,
              .Screens = screens_,
              .Inputs = inputs_,
              .Drafts = drafts_,
              .Admins = admins_,
              .Inbox = sources.Memory.Inbox,
              .Cards = sources.Memory.Cards} {}

}  // namespace notify::telegram
