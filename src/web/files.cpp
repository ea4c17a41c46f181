#include "web/files.h"

#include <cstdint>

namespace {

struct EmbeddedFile {
  const char* Path;  // null behind the last one
  const char* Bytes;
  std::uint64_t Size;
  std::uint64_t Gzipped;
};

web::Files read(const EmbeddedFile* row) {
  web::Files files;
  for (; row->Path; ++row) files[row->Path] = {{row->Bytes, row->Size}, row->Gzipped != 0};
  return files;
}

}  // namespace

// Made by cmake/embed.cmake.
extern "C" const EmbeddedFile embeddedFrontEnd[];
extern "C" const EmbeddedFile embeddedCatalogues[];

namespace web {

Files FrontEndFiles() { return read(embeddedFrontEnd); }
Files Catalogues() { return read(embeddedCatalogues); }

}  // namespace web
