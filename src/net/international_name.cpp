#include "net/international_name.h"

#include <idn2.h>

#include "base/c_library.h"

namespace net {

std::string AsciiName(std::string_view name) {
  const std::string typed(name);
  if (std::ranges::all_of(typed, [](unsigned char c) { return c < 128; })) return typed;
  // Some characters stand for "/", "@" and the like, which would lead elsewhere.
  const auto isStray = [&](unsigned char c) {
    return !std::isalnum(c) && c != '.' && c != '-' && !typed.contains(static_cast<char>(c));
  };
  // The present standard has no names with emoji, but some are registered under the one before.
  for (const idn2_flags standard : {IDN2_NONTRANSITIONAL, IDN2_TRANSITIONAL}) {
    char* found = nullptr;
    if (idn2_to_ascii_8z(typed.c_str(), &found, standard) != IDN2_OK) continue;
    const Owned<char, idn2_free> ascii(found);
    if (std::ranges::none_of(std::string_view(found), isStray)) return found;
  }
  return typed;
}

}  // namespace net
