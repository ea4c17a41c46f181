// The 64 bytes with which MTProto's disguised stream begins, from a client and to a data centre.
#pragma once

#include <optional>

#include "servers/mtproto/proxy/cipher.h"
#include "servers/mtproto/proxy/secret_key.h"

namespace servers::mtproto {

inline constexpr std::size_t HeaderSize = 64;

struct ClientHeader {
  Cipher FromClient;  // for what follows
  CipherStart ToClient;
  std::string Framing;  // how the client marks its packets, as it is to be told to the data centre
  std::int16_t Centre = 0;  // negative for its media servers
};

// Takes the first 64 bytes that a client with this key has sent. Returns nullopt if they make no sense.
std::optional<ClientHeader> ReadHeader(std::string bytes, const SecretKey& key);

// Returns the header for the data centre, before it is encrypted. It lets the data centre encrypt its answers
// exactly as the client expects them. Random bytes that look like another protocol are replaced.
std::string HeaderForCentre(const ClientHeader& client);

struct SealedHeader {
  std::string Bytes;
  Cipher ToCentre;  // for what follows
};
SealedHeader Seal(const std::string& header);

}  // namespace servers::mtproto
