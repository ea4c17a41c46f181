// Whole documents as YAML. The panel writes only members of a map and elements of a list.
#pragma once

#include "base/json/json.h"

namespace test {

std::string WriteYaml(const json::value& document);

}  // namespace test
