// The core's rules for routing and DNS.
//
// Lists such as "geosite:cn" are looked up in the files in the folder XRAY_LOCATION_ASSET. So that tests need
// no such files, a few common lists are taken to exist where geoip.dat or geosite.dat is missing.
#pragma once

#include "standin_core/document.h"

namespace standin {

// Fails for what the core's loader refuses in the section "routing".
Result<void> LoadRouting(const json::object& routing);

// Fails for what the core's loader refuses in the section "dns".
Result<void> LoadDns(const json::object& dns);

// Fails for what the core refuses when it creates the router of a loaded configuration.
Result<void> CreateRouting(const json::object& document);

}  // namespace standin
