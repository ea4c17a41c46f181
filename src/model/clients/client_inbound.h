// The attachment of a client to an inbound.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct ClientInbound {
  std::int64_t ClientId = 0;
  std::int64_t InboundId = 0;
  std::string FlowOverride;  // "": the client's own flow
  std::string PasswordOverride;  // the key in a Shadowsocks 2022 inbound, "": the client's own password
  UnixMs CreatedAt = 0;

  static constexpr const char* Table = "client_inbounds";
  static constexpr int GivenKey = 2;  // the first two columns are the key
  static std::span<const Field> Fields();
};
