// Headers of the PROXY protocol.
#include <cstdlib>

#include "servers/mtproto/proxy/proxy_protocol.h"

using namespace servers::mtproto;

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  const auto header = ReadProxyHeader({bytes, size});
  if (!header || !*header) return 0;
  // A reader that drops Size bytes would stall on 0 and overrun its input on more than it has.
  if ((*header)->Size == 0 || (*header)->Size > size) std::abort();
  if (!(*header)->Visit) return 0;
  // Written out and read again, a visit must keep its Remote.
  const auto again = ReadProxyHeader(ProxyHeaderFor(*(*header)->Visit));
  if (!again || !*again || (*again)->Visit->Remote != (*header)->Visit->Remote) std::abort();
  return 0;
}
