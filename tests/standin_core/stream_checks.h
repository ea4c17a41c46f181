// The core's rules for transport and security, which inbounds and outbounds share.
#pragma once

#include "standin_core/document.h"

namespace standin {

// Validates a "streamSettings" object. Reads the certificate files that it names.
Result<void> LoadStream(const json::object& stream);

}  // namespace standin
