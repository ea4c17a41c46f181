// What a client can send to a SOCKS5 server, in pieces of any size.
#include <cstdlib>

#include "base/encoding/hash.h"
#include "servers/relay/socks_server.h"

using namespace servers;

// So that the fuzzer needs no cryptography.
bool EqualInConstantTime(std::string_view a, std::string_view b) { return a == b; }

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  std::string_view pieces(bytes, size);
  SocksVisit visit("p");
  std::string arrived;
  while (!pieces.empty()) {
    const std::size_t length = static_cast<unsigned char>(pieces[0]) % 8 + 1;
    arrived += pieces.substr(1, length);
    pieces.remove_prefix(std::min(pieces.size(), length + 1));
    const SocksVisit::Step step = visit.Receive(arrived);
    if (step.Taken > arrived.size() || (step.Taken == 0 && step.IsOver)) std::abort();
    if (step.IsOver) return 0;
    arrived.erase(0, step.Taken);
  }
  return 0;
}
