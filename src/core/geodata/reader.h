// Parses the core's geodata files: protobuf lists of domains or IP prefixes, grouped by category.
//
// ScanGeodata indexes a file in one pass. ReadGeoEntries later decodes a single category from its byte spans.
#pragma once

#include <map>

#include "base/json/fields.h"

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
  std::int64_t Total = 0;  // entries that match the search, on all pages
  std::vector<GeoEntry> Items;

  static std::span<const Field> Fields();
};

struct ByteSpan {
  std::size_t Offset = 0;
  std::size_t Length = 0;
};

struct GeoIndex {
  std::string Kind;  // "site" or "ip"
  std::vector<GeoCategory> Categories;  // sorted by code
  std::map<std::string, std::vector<ByteSpan>, std::less<>> Spans;  // by code, which a file may repeat

  // Returns null for an unknown code. The code must be in lower case.
  const GeoCategory* Find(std::string_view code) const;
};

// Indexes the contents of a file, or fails with NotGeodata. `name` only decides whether the file is tried as
// geoip or as geosite first.
Result<GeoIndex> ScanGeodata(std::string_view file, std::string_view name);

// Returns one page of a category. `records` are the bytes at its spans, and `kind` is GeoIndex::Kind.
// `search` is a substring in lower case; "" matches everything.
Result<GeoEntryPage> ReadGeoEntries(const std::vector<std::string>& records, std::string_view kind,
                                    std::string_view search, std::int64_t offset, std::int64_t limit);

}  // namespace core
