// The first bytes of connections to an MTProto proxy.
#include <cstdlib>

#include "servers/mtproto/proxy/hello.h"

using namespace servers::mtproto;

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  const std::string_view all(bytes, size);
  const auto whole = HelloReader().Read(all);

  // In pieces, the last byte decides like all bytes together.
  HelloReader reader;
  Result<std::optional<Hello>> read;
  for (std::size_t arrived = 0; arrived < size && read && !*read; ++arrived)
    read = reader.Read(all.substr(0, arrived + 1));
  if (whole && *whole && (!read || !*read || (*read)->Record != (*whole)->Record)) std::abort();
  if (whole && !*whole && !(read && !*read)) std::abort();
  if (!whole || !*whole) return 0;

  const Hello& hello = **whole;
  if (hello.Digest.size() != 32 || hello.SessionId.size() != 32 || hello.Cipher.size() != 2) std::abort();
  const SecretKey key("0123456789abcdef");
  (void)hello.IsMadeWith(key);
  if (AnswerTo(hello, key, {std::string(32, 'k'), "noise"}).size() != 143) std::abort();
  return 0;
}
