// The API as an OpenAPI document, for programs and for the panel's page about it.
#pragma once

#include "api/frame/route.h"

namespace api {

// Paths begin at the base path, which the document names unless it is "/".
json::object DescribeApi(const std::vector<std::span<const Route>>& tables, std::string_view basePath);

}  // namespace api
