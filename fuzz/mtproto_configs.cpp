// The configuration of an MTProto proxy.
#include <cstdlib>

#include "servers/mtproto/proxy/config.h"

using namespace servers::mtproto;

// Feeds any bytes to ReadConfig and aborts if an accepted configuration has a client with a key
// other than 16 bytes, an empty domain or a negative quota.
extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  const auto config = ReadConfig({bytes, size});
  if (!config) return 0;
  for (const auto& [name, terms] : config->Clients)
    if (terms.Key.size() != 16 || terms.Domain.empty() || terms.Quota < 0) std::abort();
  return 0;
}
