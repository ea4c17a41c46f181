#include "core/config/aliases.h"

namespace core {
namespace {

std::string aliasIn(const Aliases::Map& aliases, const std::string& key) {
  const auto alias = aliases.find(key);
  return alias == aliases.end() ? key : alias->second;
}

}  // namespace

std::string InOneWord(std::string text) {
  std::ranges::replace_if(
      text, [](unsigned char letter) { return letter <= ' '; }, '_');
  return text;
}

std::string Aliases::NameOf(const std::string& today) const { return aliasIn(names_, today); }
std::string Aliases::TodayOf(const std::string& name) const { return aliasIn(today_, name); }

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
