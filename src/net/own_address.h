// The address that this machine sends from, for showing where its panel is.
#pragma once

#include <string>

namespace net {

std::string OwnAddress();  // "" without a way to the internet

}  // namespace net
