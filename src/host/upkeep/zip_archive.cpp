#include "host/upkeep/zip_archive.h"

#include <utime.h>
#include <zip.h>

#include "base/files/files.h"

namespace host {
namespace {

constexpr std::size_t pieceSize = 256 << 10;

}  // namespace

ZipArchive::ZipArchive(zip* archive) : archive_(archive, zip_discard) {}

Result<ZipArchive> ZipArchive::Open(const std::string& path) {
  int code = 0;
  if (zip* archive = zip_open(path.c_str(), ZIP_RDONLY, &code)) return ZipArchive(archive);
  zip_error_t error;
  zip_error_init_with_code(&error, code);
  const std::string text = zip_error_strerror(&error);
  zip_error_fini(&error);
  return Fail("zip: {}", text);
}

bool ZipArchive::Has(const std::string& name) const {
  return zip_name_locate(archive_.get(), name.c_str(), 0) >= 0;
}

Result<void> ZipArchive::Extract(const std::string& name, const std::string& path, std::size_t limit) const {
  const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> entry(zip_fopen(archive_.get(), name.c_str(), 0),
                                                                zip_fclose);
  if (!entry) return Fail("zip: open {}: {}", name, zip_strerror(archive_.get()));
  const auto file = TRY(NewFile::Create(path));
  std::string piece(pieceSize, '\0');
  // The size that the archive declares is not trusted.
  for (std::size_t size = 0;;) {
    const zip_int64_t count = zip_fread(entry.get(), piece.data(), piece.size());
    if (count < 0) return Fail("zip: read {}: {}", name, zip_file_strerror(entry.get()));
    if (count == 0) break;
    size += static_cast<std::size_t>(count);
    if (size > limit) return FailAs(EntryTooLarge, "{} exceeds {} bytes", name, limit);
    TRY(file->Write(std::string_view(piece).substr(0, static_cast<std::size_t>(count))));
  }
  TRY(file->Commit());
  if (zip_stat_t status; zip_stat(archive_.get(), name.c_str(), 0, &status) == 0) {
    const utimbuf times{.actime = status.mtime, .modtime = status.mtime};
    ::utime(path.c_str(), &times);
  }
  return {};
}

}  // namespace host
