#include "servers/mtproto/proxy/cipher.h"

#include <stdexcept>

#include <openssl/evp.h>

#include "base/c_library.h"

namespace servers::mtproto {
namespace {

void require(bool succeeded) {
  if (!succeeded) [[unlikely]]
    throw std::runtime_error("mtproto: OpenSSL has no AES");
}

}  // namespace

Cipher::Cipher(const CipherStart& start) : context_(EVP_CIPHER_CTX_new()) {
  CipherStart copy = start;
  require(context_ && EVP_EncryptInit_ex(context_.get(), EVP_aes_256_ctr(), nullptr, BytesOf(copy.Key),
                                         BytesOf(copy.Counter)));
}

void Cipher::Apply(std::string& bytes) {
  int size = 0;
  require(EVP_EncryptUpdate(context_.get(), BytesOf(bytes), &size, BytesOf(bytes),
                            static_cast<int>(bytes.size())));
}

void Cipher::Freed::operator()(evp_cipher_ctx_st* context) const { EVP_CIPHER_CTX_free(context); }

}  // namespace servers::mtproto
