// Rows that shape how subscriptions offer inbounds: hosts, the tombstones of deleted hosts, and balancers.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

// What the pages set for an address, or for a group of them.
struct HostSettings {
  std::int64_t SortOrder = 0;
  std::string Remark;
  std::string ServerDescription;
  bool IsDisabled = false;
  bool IsHidden = false;
  std::vector<std::string> Tags;
  std::int64_t Port = 0;
  std::string Security = "same";
  std::string Sni;
  std::vector<std::string> Snis;
  bool SniSharedRandom = false;
  std::string HostHeader;
  std::string Path;
  std::vector<std::string> Alpn;
  std::string Fingerprint;
  std::string CipherSuites;
  bool OverrideSniFromAddress = false;
  bool KeepSniBlank = false;
  std::vector<std::string> PinnedPeerCertSha256;
  std::string VerifyPeerCertByName;
  bool AllowInsecure = false;
  std::string EchConfigList;
  std::string MuxParams;
  std::string SockoptParams;
  std::string FinalMask;
  std::string VlessRoute;
  std::vector<std::string> ExcludeFromSubTypes;
  std::string MihomoIpVersion;
  bool MihomoX25519 = false;
  bool ShuffleHost = false;
  std::int64_t RandomCount = 1;
  std::vector<std::string> NodeGuids;
};

// An additional address under which subscriptions offer an inbound.
struct Host : HostSettings {
  std::int64_t Id = 0;
  std::string GroupId;
  std::int64_t InboundId = 0;
  std::string Address;
  UnixMs CreatedAt = 0;
  UnixMs UpdatedAt = 0;

  static constexpr const char* Table = "hosts";
  static std::span<const Field> Fields();
};

// Records which inbound a deleted host belonged to, because clients may still refer to the host's id.
struct HostTombstone {
  std::int64_t HostId = 0;
  std::int64_t InboundId = 0;

  static constexpr const char* Table = "host_tombstones";
  static constexpr int GivenKey = 1;  // the first column is the key
  static std::span<const Field> Fields();
};

// A balancer that subscriptions offer over several inbounds.
struct SubBalancer {
  std::int64_t Id = 0;
  std::string Remark;
  std::string Strategy;  // "leastLoad", "leastPing", "random", "roundRobin"
  std::vector<std::int64_t> InboundIds;
  std::map<std::int64_t, double> MemberWeights;
  std::int64_t SortOrder = 1;
  bool Enabled = false;
  UnixMs CreatedAt = 0;
  UnixMs UpdatedAt = 0;

  static constexpr const char* Table = "sub_balancers";
  static std::span<const Field> Fields();
};

// Whether balancers with this strategy go by measurements, and so need an observatory and a last resort.
bool Measures(std::string_view strategy);

// Returns the balancer as it is stored: remark trimmed, defaults filled in, and without the weights of
// inbounds that aren't members. Doesn't check that the inbounds exist.
Result<SubBalancer> ValidateSubBalancer(SubBalancer balancer);
