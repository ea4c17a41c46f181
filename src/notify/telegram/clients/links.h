// The screens with a client's subscription, share links and QR codes, which its owner may open too.
#pragma once

#include <span>

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

struct LinkScreen {
  std::string_view Code;  // of its button, which may name a client

  // Shows a notice in place of the screen if that client has no such links.
  void (*Show)(const LinkTools& tools, const Actor& actor, const NamedClient& client);
};
std::span<const LinkScreen> LinkScreens();

std::vector<Action> LinkActions(const LinkTools& tools);

}  // namespace notify::telegram
