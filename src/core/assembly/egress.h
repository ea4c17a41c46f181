// The ways through the core for traffic that is not its clients': a SOCKS inbound on loopback for each, and a
// rule in front of the others that leads to the outbound or balancer that the operator chose.
//
// A bridge that can't be made is left out with a warning; its traffic leaves directly then.
#pragma once

#include "core/assembly/draft.h"
#include "store/views/core_data.h"

namespace core {

void InjectPanelEgress(Draft& draft, const std::string& target);  // "" for none
void InjectNodeEgresses(Draft& draft, std::span<const store::NodeEgress> nodes);
void InjectMtprotoEgress(Draft& draft, std::span<const Inbound> inbounds);  // enabled ones of this panel

}  // namespace core
