// Updates the geofiles, the lists of addresses and sites that routing rules name, from the latest releases of
// the repositories that publish them. Thread-safe.
#pragma once

#include "base/json/fields.h"
#include "host/upkeep/downloads.h"
#include "host/upkeep/installed_core.h"

namespace host {

struct GeodataSource {
  std::string URL;  // of the latest release's file
  std::string File;  // the installed file's name

  static std::span<const Field> Fields();
};

class Geofiles {
 public:
  Geofiles(const Downloads& downloads, InstalledCore& core) : downloads_(downloads), core_(core) {}

  // Returns the known files, sorted by name.
  std::vector<GeodataSource> StandardGeodataSources() const;

  // Downloads one of the known files if it has changed, or with "" all of them. The files of one repository
  // are verified and installed together or not at all. Restarts the core if a file was replaced. If it ran
  // with the stored configuration and doesn't start with the new files, the old ones are put back. The error
  // has a line for each failure. The context ends only the downloads.
  Result<void> UpdateGeofile(const Context& context, const std::string& fileName);

  // Downloads a known file that isn't there, and has the core try what is stored again. A stopped core stays
  // stopped. Fails only if the file is still missing.
  Result<void> FetchMissing(const Context& context, const std::string& fileName);

  // Undoes the unfinished update of a panel that was killed. Call it before the first UpdateGeofile.
  void RemoveLeftovers() const;

 private:
  const Downloads& downloads_;
  InstalledCore& core_;
};

// Whether this is the plain name of a ".dat" file, without any path.
bool IsValidGeofileName(std::string_view name);

// Returns which of the known files the core asks for in these words and is not in its folder, or "".
std::string MissingGeofile(const std::string& folder, std::string_view complaint);

// Returns the digest that the output of sha256sum gives for the file `asset`, in lower case.
Result<std::string> ParseGeofileDigest(std::string_view text, std::string_view asset);

}  // namespace host
