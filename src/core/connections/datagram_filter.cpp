#include <cstring>

#include <arpa/inet.h>
#include <linux/filter.h>

#include "core/connections/core_sockets.h"

namespace core {
namespace {

constexpr std::uint32_t factor = 0x9E3779B1;
constexpr std::uint32_t networkHeader = SKF_NET_OFF;
constexpr std::uint32_t sourceIn4 = networkHeader + 12;
constexpr std::uint32_t sourceIn6 = networkHeader + 8;

// A socket has room for few instructions. So each client is one number, which others share with a chance of
// one in four billion.
std::uint32_t mix(std::uint32_t sum, std::uint32_t value) { return (sum * factor) ^ value; }

std::uint32_t sumOf(const net::Ip& ip) {
  const std::string_view address = ip.View();
  std::uint32_t sum = 0;
  for (std::size_t i = 0; i + 4 <= address.size(); i += 4) {
    std::uint32_t word = 0;
    std::memcpy(&word, &address[i], 4);
    sum = mix(sum, ntohl(word));
  }
  return sum;
}

class Code {
 public:
  void Add(unsigned operation, std::uint32_t operand = 0) {
    code_.push_back(BPF_STMT(static_cast<std::uint16_t>(operation), operand));
  }

  // Continues after the next `skipped` instructions if the accumulator has another value.
  void Unless(std::uint32_t value, std::uint8_t skipped) {
    code_.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, value, 0, skipped));
  }

  // Like `mix`, of the sum in the memory and the value that `load` finds. Leaves the result in both places.
  void Mix(unsigned load, std::uint32_t from) {
    Add(BPF_LD | BPF_MEM);
    Add(BPF_ALU | BPF_MUL | BPF_K, factor);
    Add(BPF_MISC | BPF_TAX);
    Add(load | BPF_ABS, from);
    Add(BPF_ALU | BPF_XOR | BPF_X);
    Add(BPF_ST);
  }

  void DropIf(std::uint32_t sum) {
    Unless(sum, 1);
    Add(BPF_RET | BPF_K, 0);
  }

  std::uint8_t Size() const { return static_cast<std::uint8_t>(code_.size()); }
  DatagramFilter Take() { return std::move(code_); }
  void Append(Code&& other) { std::ranges::copy(other.code_, std::back_inserter(code_)); }

 private:
  DatagramFilter code_;
};

}  // namespace

DatagramFilter DropDatagramsFrom(std::span<const net::Endpoint> clients) {
  if (clients.empty()) return {};
  Code v4;
  v4.Mix(BPF_LD | BPF_W, sourceIn4);
  Code v6;
  for (std::uint32_t word = 0; word < 16; word += 4) v6.Mix(BPF_LD | BPF_W, sourceIn6 + word);
  v4.Add(BPF_JMP | BPF_JA, v6.Size());

  Code code;
  code.Add(BPF_LD | BPF_IMM, 0);
  code.Add(BPF_ST);
  code.Add(BPF_LD | BPF_B | BPF_ABS, networkHeader);
  code.Add(BPF_ALU | BPF_RSH | BPF_K, 4);
  code.Unless(4, v4.Size());
  code.Append(std::move(v4));
  code.Append(std::move(v6));
  for (const net::Endpoint& client : clients)
    if (client.Port == 0) code.DropIf(sumOf(client.Ip));
  code.Mix(BPF_LD | BPF_H, 0);  // the source port
  for (const net::Endpoint& client : clients)
    if (client.Port != 0) code.DropIf(mix(sumOf(client.Ip), client.Port));
  code.Add(BPF_RET | BPF_K, 0xFFFFFFFF);
  return code.Take();
}

}  // namespace core
