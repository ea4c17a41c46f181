// A fast hash for tables whose keys a peer chooses. Its key is random in each process, so that nobody can
// prepare keys that collide. It is no message authentication code: never show its values to a peer.
#pragma once

#include <string_view>

namespace net {

struct KeyedHash {
  using is_transparent = void;

  std::size_t operator()(std::string_view bytes) const;
};

}  // namespace net
