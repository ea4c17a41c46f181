// Steps over the outbounds of the core's configuration. Each leaves alone what is no list.
#pragma once

#include "core/program/loader.h"

namespace core {

// Older forms of transport and mask settings become the current ones.
void HealOutboundStreams(json::value& outbounds);

// One refused outbound would stop the whole core. Only XDRIVE settings are that fragile.
void DropXDriveOutboundsRefusedByCore(json::value& outbounds, Loader& loader);

// What the enabled outbound subscriptions add to the operator's own.
struct SubscriptionOutbounds {
  std::vector<json::value> First;
  std::vector<json::value> Last;
};

// An outbound whose tag is taken already stays out, as the core starts with no tag twice.
void MergeSubscriptionOutbounds(json::value& outbounds, const SubscriptionOutbounds& subscriptions);

}  // namespace core
