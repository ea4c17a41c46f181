// The names of inbounds that the panel adds to the core's configuration.
#pragma once

#include <string>

#include <fmt/format.h>

inline constexpr const char* PanelEgressTag = "panel-egress";
inline std::string NodeEgressInboundTag(std::int64_t nodeId) { return fmt::format("node-egress-{}", nodeId); }
