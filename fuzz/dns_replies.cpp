// What a DNS server can answer to a tunnel's question.
#include "servers/amneziawg/dns_message.h"

using namespace servers::amneziawg;

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  for (const DnsType type : {DnsType::A, DnsType::AAAA}) (void)ReadDnsReply({bytes, size}, type);
  (void)DnsQuery(1, {bytes, size}, DnsType::A);
  return 0;
}
