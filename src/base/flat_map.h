// A hash map for what each packet looks up. Its entries lie side by side, so that a lookup waits once for the
// memory, where that of std::unordered_map waits three times. An insertion moves the entries.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>

template <class Key, class Value, class Hash = boost::hash<Key>>
using FlatMap = boost::unordered_flat_map<Key, Value, Hash>;
