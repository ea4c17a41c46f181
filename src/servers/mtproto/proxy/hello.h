// The handshake of fake TLS. A client's first message looks like a browser's, but has a digest in place of
// its random bytes, which proves that the client has a secret. So does the answer.
#pragma once

#include <optional>

#include "base/result.h"
#include "servers/mtproto/proxy/secret_key.h"

namespace servers::mtproto {

// A ClientHello of any program.
struct Hello {
  std::string Record;  // in one TLS record, with zeros in place of the digest
  std::string Digest;
  std::string SessionId;
  std::string Cipher;  // the first of TLS 1.3 that the client offers
  std::string Domain;  // in lower case

  // Whether the client has this key. When it has made the hello isn't read: its clock or this machine's may
  // be wrong, and whoever has recorded a hello can give it another time.
  bool IsMadeWith(const SecretKey& key) const;

  // What two messages have in common if one is a copy of the other with another time.
  std::string_view Mark() const { return std::string_view(Digest).substr(0, 16); }
};

// Reads the beginning of a connection as it arrives, each byte once: whoever sends a few at a time, in
// records as small, costs no more than others.
class HelloReader {
 public:
  // Takes all that has arrived so far, with what it was given before. Returns nullopt if more must arrive
  // first. Fails for everything that no client of ours sends, as it says nothing after its hello until it is
  // answered.
  Result<std::optional<Hello>> Read(std::string_view received);

 private:
  std::size_t size() const;

  std::string message_;  // from the records that have arrived whole
  std::size_t taken_ = 0;  // bytes of these records
};

struct AnswerParts {
  std::string KeyShare;  // an X25519 public key
  std::string Noise;  // random bytes, which look like the site's encrypted certificate
};

// Send it in one piece. Afterwards it is the client's turn.
std::string AnswerTo(const Hello& hello, const SecretKey& key, const AnswerParts& parts);

}  // namespace servers::mtproto
