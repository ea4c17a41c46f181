// Files that are embedded in the executable.
#pragma once

#include <map>
#include <string_view>

#include "web/http.h"

namespace web {

struct File {
  std::string_view Bytes;
  bool Gzipped = false;
};

// By path, such as "assets/1a2b/panel.js".
using Files = std::map<std::string_view, File>;

// The built front end. In a build without it, each page is a notice that says so.
Files FrontEndFiles();

// The message catalogues: "en-US.json" and its translations.
Files Catalogues();

// Responds with the file, or with 404. A gzipped file is decompressed for clients that don't accept gzip.
Response SendFile(const Files& files, std::string_view path, const Request& request);

// Like SendFile, but only for paths below "assets/". These contain a hash, so browsers may cache them for a
// year.
Response SendAsset(const Files& files, std::string_view path, const Request& request);

}  // namespace web
