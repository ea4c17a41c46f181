// Fresh keys for the forms of inbounds, made by the core's program. Any thread may use it.
#pragma once

#include "base/context.h"
#include "base/environment.h"
#include "base/fields.h"

namespace host {

struct X25519Response {
  std::string PrivateKey;
  std::string PublicKey;

  static std::span<const Field> Fields();
};

struct MLDSA65Response {
  std::string Seed;
  std::string Verify;

  static std::span<const Field> Fields();
};

struct MLKEM768Response {
  std::string Seed;
  std::string Client;

  static std::span<const Field> Fields();
};

struct EchResponse {
  std::string ServerKeys;
  std::string ConfigList;

  static std::span<const Field> Fields();
};

// One way to encrypt VLESS: what the inbound gets, and what its clients get.
struct VlessAuth {
  std::string Id;  // "x25519", "mlkem768_xorpub"
  std::string Label;
  std::string Decryption;
  std::string Encryption;

  static std::span<const Field> Fields();
};

struct VlessEncResponse {
  std::vector<VlessAuth> Auths;

  static std::span<const Field> Fields();
};

class KeyGenerator {
 public:
  // The program is ended when the context ends.
  KeyGenerator(const Environment& environment, Context context)
      : environment_(environment), context_(std::move(context)) {}

  Result<X25519Response> GetNewX25519Cert() const;
  Result<MLDSA65Response> GetNewmldsa65() const;
  Result<MLKEM768Response> GetNewmlkem768() const;
  Result<EchResponse> GetNewEchCert(const std::string& serverName) const;

  // What the core offers, followed by the same in the modes "xorpub" and "random".
  Result<VlessEncResponse> GetNewVlessEnc() const;

 private:
  Result<std::vector<std::string>> linesOf(std::vector<std::string> arguments) const;

  const Environment& environment_;
  const Context context_;
};

}  // namespace host
