/*
 * Gathers the route tables of the handler files into one vector in a fixed order. The spans own
 * nothing, so the tables must outlive the list.
 */
#include "api/routes/tables.h"

namespace api {

std::vector<std::span<const Route>> AllTables() {
  return {GeneralRoutes(),    SettingRoutes(),      NotifierTestRoutes(), CoreSettingRoutes(),
          InboundRoutes(),    HostRoutes(),         SubBalancerRoutes(),  ClientRoutes(),
          BulkClientRoutes(), GroupRoutes(),        NodeRoutes(),         ServerStatusRoutes(),
          ServerRoutes(),     ServerKeyRoutes(),    ServerUpkeepRoutes(), OutboundSubRoutes(),
          ProviderRoutes(),   OutboundTrialRoutes()};
}

}  // namespace api
