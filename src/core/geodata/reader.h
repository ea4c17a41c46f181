// What the core's data files hold: lists of domains or addresses by category, as protobuf messages.
//
// One pass over a file finds its categories and where they stand. The entries of one are read from there
// later.
#pragma once

#include <map>

#include "base/fields.h"

namespace core {

inline constexpr ErrorKind NotGeodata;  // "file is not a geosite or geoip database"

struct GeoCategory {
  std::string Code;  // lower case
  std::int64_t Entries = 0;
  std::vector<std::string> Attributes;  // of its domains, sorted

  static std::span<const Field> Fields();
};

struct GeoEntry {
  std::string Kind;  // "domain", "full", "keyword", "regexp" or "cidr"
  std::string Value;

  static std::span<const Field> Fields();
};

struct GeoEntryPage {
  std::int64_t Total = 0;  // that match the search
  std::vector<GeoEntry> Items;

  static std::span<const Field> Fields();
};

struct ByteSpan {
  std::size_t Offset = 0;
  std::size_t Length = 0;
};

struct GeoIndex {
  std::string Kind;  // "site" or "ip"
  std::vector<GeoCategory> Categories;  // by code
  std::map<std::string, std::vector<ByteSpan>, std::less<>> Spans;  // by code; a file may repeat one

  const GeoCategory* Find(std::string_view code) const;
};

// The name tells which kind is tried first.
Result<GeoIndex> ScanGeodata(std::string_view file, std::string_view name);

// A page of one category, from the bytes at its spans. The search is in lower case, "" for all.
Result<GeoEntryPage> ReadGeoEntries(const std::vector<std::string>& records, std::string_view kind,
                                    std::string_view search, std::int64_t offset, std::int64_t limit);

}  // namespace core
