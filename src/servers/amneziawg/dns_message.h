// DNS messages (RFC 1035), as far as asking for an address takes.
#pragma once

#include "net/io/endpoint.h"

namespace servers::amneziawg {

enum class DnsType : std::uint16_t { A = 1, AAAA = 28 };

// Fails if the name or a part of it is too long or empty.
Result<std::string> DnsQuery(std::uint16_t id, const std::string& host, DnsType type);

struct DnsReply {
  std::uint16_t Id = 0;
  int Code = 0;  // 0 is success
  int Answers = 0;  // records of any type
  std::optional<net::Ip> Address;  // of the first record that has the wanted type
};

// Returns nullopt for anything but a whole reply.
std::optional<DnsReply> ReadDnsReply(std::string_view message, DnsType wanted);

}  // namespace servers::amneziawg
