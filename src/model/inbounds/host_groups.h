// Host groups: one set of settings for several addresses and several inbounds. A group is stored as one Host
// row for each pair of address and inbound; the API reads and writes whole groups.
#pragma once

#include "model/inbounds/hosts.h"

// Members that Host has too mean the same there.
struct HostGroup {
  std::string GroupId;
  std::vector<std::int64_t> InboundIds;

  // Addresses or CIDR blocks, each with an optional port: "example.com", "[2001:db8::1]:443",
  // "10.0.0.0/24:443". An empty list or an empty address stands for the inbound's own address.
  std::vector<std::string> Hosts;

  std::int64_t SortOrder = 0;
  std::string Remark;
  std::string ServerDescription;
  bool IsDisabled = false;
  bool IsHidden = false;
  std::vector<std::string> Tags;
  std::int64_t Port = 0;  // of the addresses that name none; 0: the inbound's
  std::string Security;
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
  std::vector<std::string> NodeGuids;
  std::string MihomoIpVersion;
  bool MihomoX25519 = false;
  bool ShuffleHost = false;
  std::int64_t RandomCount = 0;

  static std::span<const Field> Fields();
};

// Returns the row's group id, or "fallback_" and the row's id if it has none. No row stores such a key.
std::string HostGroupKey(const Host& row);

// Expands a group into its rows, ordered by address and then by inbound. They have no ids and no times yet.
std::vector<Host> BuildHostRows(const std::string& groupId, const HostGroup& group);

// Folds rows into groups, ordered by sort order, remark and key. A group has the settings of its first row.
std::vector<HostGroup> GroupHosts(const std::vector<Host>& rows);

// Returns the rows that copy the hosts of a node's inbound to the master's inbound. They keep the node's
// group ids.
std::vector<Host> AdoptedHostRows(const std::vector<HostGroup>& groups, std::int64_t nodeInboundId,
                                  std::int64_t centralInboundId);

// Gives `rows` the ids and creation times of the `stored` rows that they replace, since clients refer to
// hosts by id. A row replaces one with its inbound, address and port, or else any other of its inbound; the
// rest keep the id 0. Returns the stored rows that are left over.
std::vector<Host> TakeOverHostIds(std::vector<Host>& rows, std::vector<Host> stored);
