// AES-256 in counter mode, with which both directions of an MTProto connection are disguised.
#pragma once

#include <memory>
#include <string>
#include <string_view>

struct evp_cipher_ctx_st;

namespace servers::mtproto {

// Where a stream of key bytes begins: a key of 32 bytes and a counter of 16.
struct CipherStart {
  std::string Key;
  std::string Counter;

  // Takes both, one after the other.
  static CipherStart At(std::string_view bytes) {
    return {std::string(bytes.substr(0, 32)), std::string(bytes.substr(32, 16))};
  }
};

class Cipher {
 public:
  explicit Cipher(const CipherStart& start);

  // Encrypts or decrypts the next bytes in place.
  void Apply(std::string& bytes);

 private:
  struct Freed {
    void operator()(evp_cipher_ctx_st* context) const;
  };
  std::unique_ptr<evp_cipher_ctx_st, Freed> context_;
};

}  // namespace servers::mtproto
