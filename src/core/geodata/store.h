// The data files in the core's asset folder, to browse them and to check what routing rules name of them.
//
// A file is scanned once for each of its versions, and every answer comes from one version. Any thread may
// use it.
#pragma once

#include <memory>
#include <mutex>

#include "base/time.h"
#include "core/geodata/reader.h"

namespace core {

inline constexpr ErrorKind InvalidGeodataName;
inline constexpr ErrorKind GeodataTooLarge;
inline constexpr ErrorKind UnknownGeoCategory;

struct GeoFile {
  std::string Name;
  std::string Kind;  // "" when it can't be read
  std::int64_t Size = 0;
  UnixMs ModifiedAt = 0;
  std::int64_t Categories = 0;
  std::string Error;

  static std::span<const Field> Fields();
};

struct GeoCategoryPage {
  std::int64_t Total = 0;  // that match the filter
  std::vector<GeoCategory> Items;

  static std::span<const Field> Fields();
};

class GeodataStore {
 public:
  explicit GeodataStore(std::string folder) : folder_(std::move(folder)) {}

  Result<std::vector<GeoFile>> ListFiles();

  // At most 500 of them, or all from the offset on when the limit is 0 or below.
  Result<GeoCategoryPage> Categories(const std::string& file, const std::string& filter, std::int64_t offset,
                                     std::int64_t limit);

  // At most 500 of them, whatever the limit.
  Result<GeoEntryPage> Entries(const std::string& file, const std::string& category,
                               const std::string& search, std::int64_t offset, std::int64_t limit);

  Result<GeoCategory> Lookup(const std::string& file, const std::string& code);

 private:
  class File;
  using Version = std::pair<std::int64_t, std::int64_t>;  // size and nanoseconds of the last change
  using Index = std::shared_ptr<const GeoIndex>;

  Result<Index> indexOf(const std::string& name);
  Result<Index> indexOf(const File& file);
  std::optional<Result<Index>> cachedIndex(const File& file);

  const std::string folder_;
  std::mutex scan_;  // one at a time reads a file; guards last_
  std::mutex mutex_;  // guards scanned_, so that what is known waits for no scan

  struct Scanned {
    Version Of;
    Result<Index> Found;
  };
  std::map<std::string, Scanned> scanned_;  // by file name

  // The category that was read last, for the next page.
  struct Records {
    std::string File;
    Version Of;
    std::string Code;
    std::vector<std::string> Bytes;
  } last_;
};

}  // namespace core
