// The first bytes of connections to an MTProto proxy.
#include <cstdlib>

#include "servers/mtproto/proxy/hello.h"

using namespace servers::mtproto;

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  const std::string_view all(bytes, size);
  const auto received = ReadHello(all);
  if (!received || !*received) return 0;
  const auto& [hello, taken] = **received;
  if (taken > size || hello.Digest.size() != 32 || hello.SessionId.size() != 32 || hello.Cipher.size() != 2)
    std::abort();

  // What was complete stays so, and nothing less is.
  const auto again = ReadHello(all.substr(0, taken));
  if (!again || !*again || (*again)->Hello.Record != hello.Record) std::abort();
  if (const auto part = ReadHello(all.substr(0, taken - 1)); part && *part) std::abort();

  const SecretKey key("0123456789abcdef");
  (void)hello.IsMadeWith(key);
  if (AnswerTo(hello, key, {std::string(32, 'k'), "noise"}).size() != 143) std::abort();
  return 0;
}
