#include "outbounds/vpn/masque_key.h"

#include <openssl/evp.h>
#include <openssl/pem.h>

#include "base/c_library.h"
#include "base/encoding/encoding.h"

namespace outbounds {

Result<MasqueKey> MasqueKey::Generate() {
  const Owned<EVP_PKEY, EVP_PKEY_free> key(EVP_EC_gen("P-256"));
  const Owned<BIO, BIO_free> pem(BIO_new(BIO_s_mem()));
  unsigned char* der = nullptr;
  const int derSize = key ? i2d_PUBKEY(key.get(), &der) : 0;
  if (derSize <= 0 ||
      !PEM_write_bio_PKCS8PrivateKey(pem.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr))
    return Fail("can't generate a P-256 key");
  const std::string publicKey(reinterpret_cast<const char*>(der), static_cast<std::size_t>(derSize));
  OPENSSL_free(der);
  char* text = nullptr;
  const long size = BIO_get_mem_data(pem.get(), &text);
  return MasqueKey{std::string(text, static_cast<std::size_t>(size)), Base64Encode(publicKey)};
}

}  // namespace outbounds
