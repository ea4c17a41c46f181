// Files that are part of the program.
#pragma once

#include <map>
#include <string_view>

namespace web {

struct File {
  std::string_view Bytes;
  bool Gzipped = false;
};

// By path, such as "assets/1a2b/panel.js".
using Files = std::map<std::string_view, File>;

Files FrontEndFiles();  // none in a build without the front end
Files Catalogues();  // "en-US.json" and its translations

}  // namespace web
