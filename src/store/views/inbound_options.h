// What forms need to know of inbounds that somebody may pick.
#pragma once

#include "base/fields.h"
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
  std::string Security;
  bool TlsFlowCapable = false;
  std::string SsMethod;
  std::string WgPublicKey;
  std::int64_t WgMtu = 0;
  std::string WgDns;
  std::string MtprotoDomain;
  RawJson AwgServer;  // both without their private keys
  RawJson TuicServer;
  std::optional<std::int64_t> NodeID;
  std::string NodeAddress;
  std::string Listen;
  std::string ShareAddr;
  std::string ShareAddrStrategy;  // "" for that of the node

  static std::span<const Field> Fields();
};

Result<std::vector<InboundOption>> GetInboundOptions(db::Handle& handle, std::int64_t userId);

}  // namespace store
