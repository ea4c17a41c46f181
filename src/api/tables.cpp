/*
 * Lists the settings routes as the sole table of routes.
 */
#include "api/tables.h"

namespace api {

std::vector<std::span<const Route>> AllTables() { return {SettingRoutes()}; }

}  // namespace api
