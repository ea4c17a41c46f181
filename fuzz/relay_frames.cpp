// What a relay can send over a connection for datagrams, and what a SOCKS5 client can send as one.
#include <cstdlib>

#include "base/encoding/hash.h"
#include "servers/relay/socks_server.h"
#include "servers/relay/vless.h"

using namespace servers;

// So that the fuzzer needs no cryptography.
std::string HmacSha256(std::string_view, std::string_view) { return std::string(32, '\0'); }
bool EqualInConstantTime(std::string_view a, std::string_view b) { return a == b; }

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  const std::string_view all(bytes, size);
  for (std::string_view rest = all; !rest.empty();) {
    const auto frame = ReadRelayedFrame(rest);
    if (!frame || frame->Size == 0) break;
    if (frame->Size > rest.size() || (frame->Payload && frame->Payload->size() > frame->Size)) std::abort();
    rest.remove_prefix(frame->Size);
  }
  const auto datagram = UnpackDatagram(all);
  if (datagram && PackDatagram(datagram->Peer, datagram->Payload).size() > size) std::abort();
  return 0;
}
