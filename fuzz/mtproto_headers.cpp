// The headers that clients of an MTProto proxy send for a data centre.
#include <cstdlib>

#include "base/encoding/hash.h"
#include "servers/mtproto/proxy/centres.h"
#include "servers/mtproto/proxy/header.h"

using namespace servers::mtproto;

// Checks that a header which ReadHeader accepts can be turned into one for the data centre with
// the same framing. The first round takes the input as it is; the second repairs its framing,
// after which a refusal is an abort.
extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  if (size < HeaderSize) return 0;
  const SecretKey key("0123456789abcdef");

  // As it is, and with a framing that is understood.
  std::string header(bytes, HeaderSize);
  for (int round = 0; round < 2; ++round) {
    if (const auto read = ReadHeader(header, key)) {
      const std::string next = HeaderForCentre(*read);
      if (next.size() != HeaderSize || next.substr(56, 4) != read->Framing) std::abort();
      if (Seal(next).Bytes.substr(0, 56) != next.substr(0, 56)) std::abort();
      if (AddressesOf(read->Centre).size() > 3) std::abort();
    } else if (round == 1) {
      std::abort();
    }
    std::string plain = header;
    CipherStart start = CipherStart::At(std::string_view(header).substr(8, 48));
    start.Key = Sha256(start.Key + key.Bytes());
    Cipher(start).Apply(plain);
    const char framing = "\xdd\xee\xef"[static_cast<std::uint8_t>(header[0]) % 3];
    // The header XOR its decrypted form is the keystream, so adding the framing makes these four
    // bytes decrypt to it. Bytes 8 to 55, which set the cipher's start, stay unchanged.
    for (std::size_t i = 56; i < 60; ++i) header[i] = static_cast<char>(header[i] ^ plain[i] ^ framing);
  }
  return 0;
}
