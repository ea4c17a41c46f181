// Inbounds as choices in a form: the few fields that a form needs, without clients and private keys.
#pragma once

#include "base/json/fields.h"
#include "db/handle.h"

namespace store {

struct InboundOption {
  std::int64_t Id = 0;
  std::string Remark;
  std::string Tag;
  std::string Protocol;
  std::int64_t Port = 0;
  bool Enable = false;
  std::string Network;
  std::string ListensOn;
  std::string Security;
  bool TlsFlowCapable = false;
  std::string SsMethod;
  std::string WgPublicKey;
  std::int64_t WgMtu = 0;
  std::string WgDns;
  std::string MtprotoDomain;
  RawJson AwgServer;  // AmneziaWG server settings, with the private key blanked
  RawJson TuicServer;  // TUIC server settings, with the private key blanked
  std::optional<std::int64_t> NodeID;
  std::string NodeAddress;
  std::string Listen;
  std::string ShareAddr;
  std::string ShareAddrStrategy;  // "" stands for "node"

  static std::span<const Field> Fields();
};

// Returns the user's inbounds, ordered by id.
Result<std::vector<InboundOption>> GetInboundOptions(db::Handle& handle, std::int64_t userId);

}  // namespace store
