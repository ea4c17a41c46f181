// Commands of TUIC clients, and the datagrams that their fragments make up.
#include <cstdlib>

#include "servers/tuic/reassembler.h"

using namespace servers::tuic;

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  constexpr std::size_t largestPacket = 1500;
  Reassembler reassembler(largestPacket);
  net::Moment now;
  for (std::string_view rest(bytes, size); !rest.empty();) {
    const auto received = ReadCommand(rest, largestPacket);
    if (!received || !*received) return 0;
    const std::size_t taken = (*received)->Size;
    if (taken == 0 || taken > rest.size()) std::abort();

    if (const auto* packet = std::get_if<Packet>(&(*received)->Command)) {
      // What is written reads the same, and has the one form that there is for it, but for addresses.
      const std::string written = WritePacket(*packet);
      const auto again = ReadCommand(written, largestPacket);
      if (WritePacket(std::get<Packet>((*again)->Command)) != written) std::abort();

      now += std::chrono::seconds(packet->PktID % 4);
      const auto datagram = IsValid(*packet) ? reassembler.Feed(*packet, now) : std::nullopt;
      if (datagram && datagram->Data.size() > largestPacket) std::abort();
    }
    rest.remove_prefix(taken);
  }
  return 0;
}
