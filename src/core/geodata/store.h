// Reads the geodata files in the core's asset folder, for browsing and for validating routing rules.
//
// A file's index is cached until its size or modification time changes, and every result comes from a single
// version of the file. Thread-safe.
#pragma once

#include <memory>

#include "base/threads/guarded.h"
#include "base/threads/ranked_mutex.h"
#include "base/time/time.h"
#include "core/geodata/reader.h"

namespace core {

inline constexpr ErrorKind InvalidGeodataName;  // not a regular .dat file inside the folder
inline constexpr ErrorKind UnknownGeoCategory;

struct GeoFile {
  std::string Name;
  std::string Kind;  // "site" or "ip"; "" if the file can't be read
  std::int64_t Size = 0;
  UnixMs ModifiedAt = 0;
  std::int64_t Categories = 0;
  std::string Error;

  static std::span<const Field> Fields();
};

struct GeoCategoryPage {
  std::int64_t Total = 0;  // categories that match the filter, on all pages
  std::vector<GeoCategory> Items;

  static std::span<const Field> Fields();
};

class GeodataStore {
 public:
  explicit GeodataStore(std::string folder) : folder_(std::move(folder)) {}

  // Returns the .dat files sorted by name, scanning those that aren't cached. A file that can't be read is
  // listed with its Error.
  Result<std::vector<GeoFile>> ListFiles();

  // Returns a page of the categories whose code contains `filter`: at most 500, or all from `offset` on if
  // `limit` is 0 or negative.
  Result<GeoCategoryPage> Categories(const std::string& file, const std::string& filter, std::int64_t offset,
                                     std::int64_t limit);

  // Returns a page of the category's entries that contain `search`: at most 500, which is also what a `limit`
  // of 0 or less means. Fails with UnknownGeoCategory if there is no such category.
  Result<GeoEntryPage> Entries(const std::string& file, const std::string& category,
                               const std::string& search, std::int64_t offset, std::int64_t limit);

  // Fails with UnknownGeoCategory if the file has no such category.
  Result<GeoCategory> Lookup(const std::string& file, const std::string& code);

 private:
  class File;
  using Version = std::pair<std::int64_t, std::int64_t>;  // size, and modification time in nanoseconds
  using Index = std::shared_ptr<const GeoIndex>;

  Result<Index> indexOf(const std::string& name);
  Result<Index> indexOf(const File& file);
  std::optional<Result<Index>> cachedIndex(const File& file);

  struct Scanned {
    Version Of;
    Result<Index> Found;
  };

  // The category that was read last, cached for its next page.
  struct Records {
    std::string File;
    Version Of;
    std::string Code;
    std::vector<std::string> Bytes;
  };

  const std::string folder_;
  Guarded<std::map<std::string, Scanned>> scanned_;  // by file name
  Guarded<Records, RankedMutex<LockRank::GeodataScan>> last_;  // held while a file is read
};

}  // namespace core
