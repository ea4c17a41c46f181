#include "core/config/aliases.h"

#include "base/maps.h"

namespace core {

std::string InOneWord(std::string text) {
  std::ranges::replace_if(
      text, [](unsigned char letter) { return letter <= ' '; }, '_');
  return text;
}

std::string Aliases::NameOf(const std::string& today) const { return ValueIn(names_, today).value_or(today); }
std::string Aliases::TodayOf(const std::string& name) const { return ValueIn(today_, name).value_or(name); }

void Aliases::Note(const std::string& name, const std::string& today) {
  const std::string former = NameOf(today);
  if (former != name && TodayOf(former) == today) today_[former] = "";
  if (name == today) {
    names_.erase(today);
    today_.erase(name);
  } else {
    names_[today] = name;
    today_[name] = today;
  }
}

}  // namespace core
