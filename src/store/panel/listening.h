// Whether one of the panel's HTTP servers could listen at an address.
#pragma once

#include <functional>

#include "db/handle.h"
#include "store/panel/settings.h"

namespace store {

struct WantedListener {
  const char* Server;  // for errors
  std::string Listen;
  std::int64_t Port = 0;
  std::vector<SettingMember> Settings;  // that say so: first the port, then the address
};

// Returns where the panel's HTTP servers listen with these settings. `panelPort` is that of the pages, which
// may differ from WebPort.
std::vector<WantedListener> ListenersOf(const AllSetting& settings, std::int64_t panelPort);

// Fails, naming the holder and blaming one of the settings, if the core or another server of the panel takes
// the port whenever it runs, or if another program has it now. `holdsPort` tells whether the panel's own HTTP
// servers have a port, which they give back before they listen anew; it may be empty.
Result<void> CheckListener(db::Handle& handle, const Settings& settings, const WantedListener& wanted,
                           const std::function<bool(std::int64_t port)>& holdsPort);

}  // namespace store
