// Finds the inbounds that keep a configuration from starting. The core names only the first, and not always
// that, so it is asked about halves of the list: the number of processes grows with the refused inbounds.
#pragma once

#include "core/api/client.h"
#include "core/config/document.h"
#include "core/program/loader.h"
#include "core/program/process.h"

namespace core {

struct RefusedInbound {
  std::string Tag;
  std::string Reason;

  bool operator==(const RefusedInbound&) const = default;
  static std::span<const Field> Fields();
};
using RefusedInbounds = std::vector<RefusedInbound>;

// Returns the inbounds that fail TryBind. Starts no process.
RefusedInbounds FindUnbindableInbounds(std::span<const InboundConfig> inbounds);

// Returns the inbounds that the loader refuses even when they stand alone. Of `config`, only the variables
// are used.
RefusedInbounds FindRefusedInbounds(Loader& loader, const Config& config,
                                    std::span<const InboundConfig> inbounds);

// Returns the inbounds with which a core exits while it starts, for a reason that the loader can't see.
// Returns none if it exits without any inbound too. Starts real cores, so no other may be running.
RefusedInbounds FindUnstartableInbounds(const Environment& environment, const Config& config);

// Removes the refused inbounds from a list.
void Omit(std::vector<InboundConfig>& inbounds, const RefusedInbounds& refused);

// Waits until a core that was just started answers on its API or exits, but no longer than `patience`.
void AwaitAnswer(const Process& process, CoreApi& api, std::chrono::milliseconds patience);

}  // namespace core
