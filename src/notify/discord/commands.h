// The commands that admins type into the Discord channel, such as "!status". Everything else that is written
// there stays without an answer. Thread-safe.
#pragma once

#include "notify/discord/gateway.h"
#include "notify/discord/report.h"

namespace notify {

class DiscordCommands {
 public:
  explicit DiscordCommands(DiscordSources panel) : panel_(std::move(panel)) {}

  // Whether it is a known command of an admin in the panel's channel.
  bool IsCommand(const DiscordMessage& message) const;

  // Executes the command and answers in the channel. A failed answer is dropped.
  void Answer(const Context& context, const DiscordMessage& message) const;

 private:
  const DiscordSources panel_;
};

}  // namespace notify
