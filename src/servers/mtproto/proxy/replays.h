// Remembers the hellos that clients have used, as a censor who has recorded one may try it again, at any time
// and at any of this panel's proxies. The memory is a file that all of them share and that outlives them.
#pragma once

#include <string_view>

#include "base/files/descriptor.h"
#include "base/result.h"

namespace servers::mtproto {

class Replays {
 public:
  // Opens the file, or makes it with its full size of 16 MB, so that a full disk makes it forget nothing.
  // With the file "" the memory ends with the object.
  static Result<Replays> Open(const std::string& file);

  // Returns false if this mark of 16 bytes was used before. Of half a million marks it forgets the oldest one
  // in a thousand, of a million one in twenty.
  bool Use(std::string_view mark) const;

 private:
  explicit Replays(Descriptor file) : file_(std::move(file)) {}

  Descriptor file_;
};

}  // namespace servers::mtproto
