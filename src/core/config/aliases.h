// What those are called today who have another name in the core. See names.h.
#pragma once

#include <string>
#include <unordered_map>

namespace core {

// Returns what the core can call a client or an inbound so that its access log tells it from what stands
// around it there: "DE_->_NL" for "DE -> NL".
std::string InOneWord(std::string text);

class Aliases {
 public:
  // The owner of the name is called `today` from now on.
  void Note(const std::string& name, const std::string& today);

  // Returns the name of whoever is called so, or was called so last.
  std::string NameOf(const std::string& today) const;

  // Returns what the owner of the name is called today, or "" if he is gone and another is called so.
  std::string TodayOf(const std::string& name) const;

  using Map = std::unordered_map<std::string, std::string>;

  // Returns TodayOf, by name, for all whose name is another.
  const Map& ByName() const { return today_; }

  // Returns NameOf for all whose name is another, by what they are or were called.
  const Map& ByToday() const { return names_; }

 private:
  Map names_;
  Map today_;
};

}  // namespace core
