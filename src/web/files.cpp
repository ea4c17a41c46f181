/*
 * Serves files embedded in the executable straight from memory. The embedded tables become maps
 * whose paths and contents are views of the tables, so no bytes are copied. A lookup in such a map
 * gives a response that points at those bytes through Lasting, or at a decompressed copy kept for
 * the life of the process. Assets take the same way and get a caching header on success.
 */
#include "web/files.h"

#include <cstdint>

#include "base/encoding/compression.h"
#include "base/mutex.h"
#include "web/steps.h"

namespace {

struct EmbeddedFile {
  const char* Path;  // null behind the last one
  const char* Bytes;
  std::uint64_t Size;
  std::uint64_t Gzipped;
};

constexpr std::string_view notice =
    "<!doctype html><html lang=\"en\"><head><meta charset=\"utf-8\"><title>Panel</title></head>"
    "<body><p>This program was built without its pages. The API works.</p></body></html>";

std::string_view typeOf(std::string_view path) {
  static constexpr std::pair<std::string_view, std::string_view> types[] = {
      {".js", "application/javascript; charset=utf-8"},
      {".css", "text/css; charset=utf-8"},
      {".html", "text/html; charset=utf-8"},
      {".json", "application/json; charset=utf-8"},
      {".webmanifest", "application/manifest+json; charset=utf-8"},
      {".svg", "image/svg+xml"},
      {".png", "image/png"},
      {".webp", "image/webp"},
      {".ico", "image/x-icon"},
      {".woff2", "font/woff2"},
  };
  for (const auto& [ending, type] : types)
    if (path.ends_with(ending)) return type;
  return "application/octet-stream";
}

web::Files read(const EmbeddedFile* row) {
  web::Files files;
  for (; row->Path; ++row) files[row->Path] = {{row->Bytes, row->Size}, row->Gzipped != 0};
  return files;
}

// Few clients need this, so a file is decompressed when one first asks for it, and then kept.
std::string_view decompressed(const web::File& file) {
  static Mutex mutex;
  static std::map<const void*, std::string> contents;
  // Held while decompressing too, so simultaneous first requests do the work once, and requests
  // for other files wait meanwhile.
  const LockGuard lock(mutex);
  // Keyed by the address of the embedded bytes, so maps built twice from one table share an entry.
  const auto [content, isNew] = contents.try_emplace(file.Bytes.data());
  if (isNew) content->second = GzipDecompress(file.Bytes).value();
  // The view stays valid after unlocking, as entries are never removed and std::map doesn't move
  // them when it grows.
  return content->second;
}

}  // namespace

// Made by cmake/embed.cmake.
extern "C" const EmbeddedFile embeddedFrontEnd[];
extern "C" const EmbeddedFile embeddedCatalogues[];

namespace web {

Files FrontEndFiles() {
  Files files = read(embeddedFrontEnd);
  // try_emplace leaves a page alone that the table already has.
  for (const char* page : {"index.html", "login.html", "subpage.html"}) files.try_emplace(page, File{notice});
  return files;
}
Files Catalogues() { return read(embeddedCatalogues); }

Response SendFile(const Files& files, std::string_view path, const Request& request) {
  const auto found = files.find(path);
  if (found == files.end()) return Bare(404);
  const File& file = found->second;
  Response response{.ContentType = std::string(typeOf(path)), .Lasting = file.Bytes};
  if (!file.Gzipped) return response;
  // Sent with both forms, or a shared cache could hand gzip to a client that can't read it.
  response.Headers.push_back({"Vary", "Accept-Encoding"});
  if (TakesGzip(request)) response.Headers.push_back({"Content-Encoding", "gzip"});
  else response.Lasting = decompressed(file);
  return response;
}

Response SendAsset(const Files& files, std::string_view path, const Request& request) {
  Response response = path.starts_with("assets/") ? SendFile(files, path, request) : Bare(404);
  if (response.Status == 200)
    response.Headers.push_back({"Cache-Control", "public, max-age=31536000, immutable"});
  return response;
}

}  // namespace web
