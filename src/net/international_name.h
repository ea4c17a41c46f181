// Host names with letters beyond ASCII, such as "пример.рф", in the form in which name servers and TLS know
// them.
#pragma once

#include <string>
#include <string_view>

namespace net {

// Returns "xn--e1afmkfd.xn--p1ai" for "Пример.рф". ASCII labels, addresses and invalid UTF-8 stay as they
// are.
std::string AsciiName(std::string_view name);

}  // namespace net
