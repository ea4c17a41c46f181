// The texts that describe a subscription in its headers and on its page. Operators may personalize them with
// {{EMAIL}}, {{ID}}, {{SHORT_ID}}, {{TELEGRAM_ID}} and {{SUB_ID}}.
#pragma once

#include "model/clients/client.h"

namespace subscription {

struct Metadata {
  std::string Title;
  std::string SupportUrl;
  std::string ProfileUrl;
  std::string Announce;
};

// Replaces the placeholders, in URLs with escaped values. Other variables stay as they are.
Metadata RenderSubPlaceholders(const Metadata& templates, const Client& client);

}  // namespace subscription
