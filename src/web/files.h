// Files that are part of the program.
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

Files FrontEndFiles();  // pages with a notice in a build without the front end
Files Catalogues();  // "en-US.json" and its translations

// Answers with the file, packed for whoever takes it so, or with 404.
Response SendFile(const Files& files, std::string_view path, const Request& request);

// Files below "assets/" have a hash in their path: browsers keep them for a year.
Response SendAsset(const Files& files, std::string_view path, const Request& request);

}  // namespace web
