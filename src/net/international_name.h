// Host names with letters beyond ASCII, such as "пример.рф", in the form in which name servers and TLS know
// them.
#pragma once

#include <string>
#include <string_view>

namespace net {

// Returns "xn--e1afmkfd.xn--p1ai" for "Пример.рф", also with the full stop of a Chinese keyboard. ASCII
// names, addresses, and what can be no name stay as they are.
std::string AsciiName(std::string_view name);

}  // namespace net
