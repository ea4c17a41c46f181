// What a relay can answer to a SOCKS5 request, in pieces of any size, and the datagrams that it sends.
#include <cstdlib>

#include "servers/relay/socks.h"

using namespace servers;

namespace {

constexpr RelayTexts texts{"{}", "{}", "{}", "{}", "{}", "{}", "{}", "{}", "{}", "{}", "{}", "", "", "", ""};

void converse(std::string_view pieces) {
  SocksRequest request(texts, SocksRequest::Command::Associate, "user", "password", {});
  std::string arrived;
  while (!pieces.empty() && !request.Granted()) {
    const std::size_t size = static_cast<unsigned char>(pieces[0]) % 8 + 1;
    arrived += pieces.substr(1, size);
    pieces.remove_prefix(std::min(pieces.size(), size + 1));
    const auto step = request.Receive(arrived);
    if (!step) return;
    if (step->Taken > arrived.size()) std::abort();
    arrived.erase(0, step->Taken);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  const std::string_view all(bytes, size);
  converse(all);
  const auto datagram = UnpackDatagram(texts, all);
  if (datagram && PackDatagram(datagram->Source, datagram->Payload).size() > size) std::abort();
  return 0;
}
