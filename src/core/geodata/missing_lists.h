// Lets the core start while files with lists of addresses or domains are still to be downloaded.
#pragma once

#include "core/config/document.h"

namespace core {

// Returns the configuration with an empty list for each whose file isn't in the folder. All rules keep all
// their conditions. What lies outside such a list, as with "geoip:!ir", is everywhere; but a rule leads only
// public addresses there, unless it blocks them.
//
// The result has no template, as there is none that says the same.
Config WithEmptyLists(Config config, const std::string& folder);

}  // namespace core
