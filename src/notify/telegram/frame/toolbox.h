// Owns what the Tools of one bot refer to.
//
//   Toolbox box(life, {.Api = api, .Admins = admins, .Language = "en-US", ...});
//   ShowHome(box.Tools, actor);
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

class Toolbox {
 public:
  struct Sources {
    std::shared_ptr<const BotApi> Api;
    AdminChats Admins;
    std::string Language;
    const web::Languages& Languages;
    const PanelServices& Panel;
    BotMemory& Memory;
  };
  Toolbox(const Context& life, Sources sources);

 private:
  const std::shared_ptr<const BotApi> api_;
  const AdminChats admins_;
  const Texts texts_;
  const Messenger messenger_;
  const Messenger briefMessenger_;
  Screens screens_;
  AwaitedInputs inputs_;
  ClientDrafts drafts_;
  BroadcastDrafts broadcasts_;
  ChatQueues alerts_;

 public:
  const telegram::Tools Tools;
};

}  // namespace notify::telegram
