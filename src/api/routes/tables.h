// The tables of routes, one for each file of handlers. A new one is declared here and listed in tables.cpp.
#pragma once

#include "api/frame/route.h"

namespace api {

std::vector<std::span<const Route>> AllTables();

std::span<const Route> GeneralRoutes();
std::span<const Route> SettingRoutes();
std::span<const Route> NotifierTestRoutes();
std::span<const Route> CoreSettingRoutes();
std::span<const Route> InboundRoutes();
std::span<const Route> HostRoutes();
std::span<const Route> SubBalancerRoutes();
std::span<const Route> ClientRoutes();
std::span<const Route> BulkClientRoutes();
std::span<const Route> GroupRoutes();
std::span<const Route> NodeRoutes();
std::span<const Route> ServerStatusRoutes();
std::span<const Route> ServerRoutes();
std::span<const Route> ServerKeyRoutes();
std::span<const Route> ServerUpkeepRoutes();
std::span<const Route> OutboundSubRoutes();
std::span<const Route> ProviderRoutes();
std::span<const Route> OutboundTrialRoutes();

}  // namespace api
