// Generates keys for the inbound forms by running the core's executable. Thread-safe.
#pragma once

#include "base/json/fields.h"
#include "base/process/environment.h"
#include "base/threads/context.h"

namespace host {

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

// One variant of VLESS encryption. Decryption is for the inbound, Encryption for its clients.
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
  // A running command is terminated when the context ends.
  KeyGenerator(const Environment& environment, Context context)
      : environment_(environment), context_(std::move(context)) {}

  Result<MLDSA65Response> GetNewmldsa65() const;
  Result<MLKEM768Response> GetNewmlkem768() const;
  Result<EchResponse> GetNewEchCert(const std::string& serverName) const;

  // Returns the variants that the core prints, followed by each of them in the modes "xorpub" and "random".
  Result<VlessEncResponse> GetNewVlessEnc() const;

 private:
  template <class Pair>
  Result<Pair> newPair(const char* kind) const;
  Result<std::vector<std::string>> linesOf(std::vector<std::string> arguments) const;

  const Environment& environment_;
  const Context context_;
};

}  // namespace host
