/*
 * Writes down where a panel runs as lines of text, the absolute folder first and then one address
 * for each hardware network card, and compares two such texts.
 */
#include "runtime/node/home.h"

#include <filesystem>

#include "base/files/files.h"
#include "base/text/text.h"

namespace runtime {

std::string HomeIn(const std::string& folder) {
  std::string home = std::filesystem::absolute(folder).lexically_normal();
  std::error_code none;
  for (const auto& card : std::filesystem::directory_iterator("/sys/class/net", none)) {
    const std::string path = card.path();
    if (Exists(path + "/device")) home += '\n' + Trim(ReadFile(path + "/address").value_or(""));
  }
  return home;
}

bool IsAwayFrom(const std::string& home, const std::string& here) {
  if (home.empty()) return false;
  const std::vector<std::string> known = Split(home, '\n'), present = Split(here, '\n');
  const auto isPresent = [&](const std::string& card) { return std::ranges::count(present, card) > 0; };
  // One shared card is enough: a home with cards A and B still matches a machine with B and C. A
  // home without cards is judged by its folder alone.
  return known[0] != present[0] ||
         (known.size() > 1 && std::none_of(known.begin() + 1, known.end(), isPresent));
}

}  // namespace runtime
