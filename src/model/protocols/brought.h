// Inbounds as people bring them, in the panel's own form or in that of the core's configurations, which its
// documentation and its community publish. Here they are translated into the panel's form, the only one that
// everything else knows.
//
// So a BroughtInbound hasn't been translated yet, and an Inbound never needs to be. What masters and nodes
// send and what is stored is an Inbound from the beginning, and stays as it is.
#pragma once

#include "model/inbounds/inbound.h"

struct BroughtInbound : Inbound {
  BroughtInbound() { Enable = true; }

  // The core knows no inbound that is switched off, so whoever says nothing of it has written it for the
  // core.
  bool IsCores = true;

  // Also takes a port in quotes, and the core's other names for protocols.
  static std::span<const Field> Fields();
};

// Reads one inbound, which may have comments. Fails for a whole configuration.
Result<BroughtInbound> ReadBroughtInbound(std::string_view text);

// Translates a new inbound with its users. Fails for what the panel can't keep, and names it.
Result<Inbound> TranslateNew(BroughtInbound brought);

// Translates an inbound that replaces a stored one, whose clients stay whatever the new one says of them.
Result<Inbound> TranslateEdited(BroughtInbound brought);
