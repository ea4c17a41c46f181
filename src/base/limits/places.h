// Bounds how many do the same thing at once, altogether and for each source. Thread-safe.
//
//   const Places::Place place = places.Take(address);
//   if (!place) return Fail("too many at once");
#pragma once

#include <memory>
#include <string>

class Places {
 public:
  // Occupied until its last copy is destroyed, which may be after the end of the Places.
  using Place = std::shared_ptr<const void>;

  Places(std::size_t most, std::size_t mostOfEach);

  // Returns null if no place is free for this source.
  Place Take(const std::string& source) const;

 private:
  struct State;
  const std::shared_ptr<State> state_;
};
