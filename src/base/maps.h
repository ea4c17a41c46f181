// What the maps of the standard library don't say in one expression.
#pragma once

#include <optional>
#include <vector>

template <class Map>
std::optional<typename Map::mapped_type> ValueIn(const Map& map, const auto& key) {
  const auto found = map.find(key);
  return found == map.end() ? std::nullopt : std::optional(found->second);
}

template <class Map>
std::vector<typename Map::key_type> KeysOf(const Map& map) {
  std::vector<typename Map::key_type> keys;
  for (const auto& [key, value] : map) keys.push_back(key);
  return keys;
}
