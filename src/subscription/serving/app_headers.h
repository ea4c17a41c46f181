// The response headers from which the apps Happ and Incy configure themselves. A setting that is empty or
// invalid yields no header.
#pragma once

#include "model/panel/all_setting.h"
#include "web/http.h"

namespace subscription {

std::vector<web::Header> HappHeaders(const AllSetting& settings);
std::vector<web::Header> IncyHeaders(const AllSetting& settings);

}  // namespace subscription
