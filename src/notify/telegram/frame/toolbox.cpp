#include "notify/telegram/frame/toolbox.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::seconds brief(10);
constexpr std::chrono::seconds patience(30);  // with clients, who share a few threads
constexpr std::size_t mostAlerts = 64;  // that wait for one chat

}  // namespace

Toolbox::Toolbox(const Context& life, Sources sources)
    : api_(std::move(sources.Api)),
      admins_(std::move(sources.Admins)),
      texts_(sources.Languages, std::move(sources.Language)),
      messenger_(life, {.Api = *api_,
                        .Texts = texts_,
                        .Notices = sources.Memory.Notices,
                        .Clock = sources.Panel.Now,
                        .Patience = patience,
                        .PatientWith = admins_.Ids}),
      briefMessenger_(life, {.Api = *api_,
                             .Texts = texts_,
                             .Notices = sources.Memory.Notices,
                             .Clock = sources.Panel.Now,
                             .Patience = brief}),
      screens_(life, {.Api = *api_,
                      .Texts = texts_,
                      .Messenger = messenger_,
                      .Memory = sources.Memory.Screens,
                      .Clock = sources.Panel.Now}),
      inputs_(sources.Panel.Now),
      alerts_({.Threads = std::max<std::size_t>(admins_.Ids.size(), 1), .Longest = mostAlerts}),
      Tools{.Life = life,
            .Api = *api_,
            .SharedApi = api_,
            .Texts = texts_,
            .Messenger = messenger_,
            .BriefMessenger = briefMessenger_,
            .Screens = screens_,
            .Inputs = inputs_,
            .Drafts = drafts_,
            .Broadcasts = broadcasts_,
            .Admins = admins_,
            .Alerts = alerts_,
            .Panel = sources.Panel,
            .Memory = sources.Memory} {}

}  // namespace notify::telegram
