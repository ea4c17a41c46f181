// The accounts of "mixed" and "socks" inbounds.
#pragma once

#include "base/json/json.h"

// Whether the inbound asks for a password but has no account. The core then refuses SOCKS, and serves HTTP to
// anybody.
bool LacksSocksAccounts(std::string_view protocol, const json::value& settings);
