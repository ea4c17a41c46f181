// Reads single files out of a ZIP archive. For one thread.
#pragma once

#include <memory>
#include <string>

#include "base/result.h"

struct zip;

namespace host {

// The entry unpacks to more bytes than allowed.
inline constexpr ErrorKind EntryTooLarge;

class ZipArchive {
 public:
  static Result<ZipArchive> Open(const std::string& path);

  bool Has(const std::string& name) const;

  // Unpacks the entry of exactly that name into the file `path`, which gets the entry's time. The file
  // appears only when it is complete. Fails with EntryTooLarge above `limit` bytes.
  Result<void> Extract(const std::string& name, const std::string& path, std::size_t limit) const;

 private:
  explicit ZipArchive(zip* archive);

  std::unique_ptr<zip, void (*)(zip*)> archive_;
};

}  // namespace host
