// Where a panel runs, so that a copy of its database notices that it runs elsewhere.
#pragma once

#include <string>

namespace runtime {

// Names the panel's folder, and the physical network cards of this machine. Virtual ones don't count, as a
// container gets new ones at each start.
std::string HomeIn(const std::string& folder);

// Whether the folder is another one, or none of the known cards is there. Never if no home is known.
bool IsAwayFrom(const std::string& home, const std::string& here);

}  // namespace runtime
