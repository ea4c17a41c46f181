// The API as an OpenAPI document, for programs and for the panel's page about it.
#pragma once

#include "api/frame/route.h"

namespace api {

// The document's paths are relative to `basePath`, which it lists as its server unless that is "/".
json::object DescribeApi(const std::vector<std::span<const Route>>& tables, std::string_view basePath);

}  // namespace api
