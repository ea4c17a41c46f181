// What an AmneziaWG inbound in the host's kernel consists of, as texts for the host's tools, and how the
// panel recognizes an interface as its own.
//
// It owns an interface if the file from which that was configured lies in the panel's folder and looks just
// like MakeKernelConfig makes it.
#pragma once

#include <functional>
#include <optional>

#include "servers/amneziawg/instance.h"

namespace servers::amneziawg {

struct KernelConfig {
  std::string Name;  // of the interface
  std::string File;  // for `awg setconf`
  std::vector<std::string> Addresses;  // its own in the tunnel, with prefix length
  std::int64_t MTU = 0;
  std::string Nat;  // for `nft -f -`
  std::string Egress;  // see EgressOf
  std::vector<std::string> Warnings;  // clients that can't be served

  // Whether the interface can take the change from the other configuration while it runs.
  bool HasStructureOf(const KernelConfig& other) const;
};

// `defaultEgress` finds the host's interface if the inbound names none. Fails if kernel mode can't serve the
// inbound.
Result<KernelConfig> MakeKernelConfig(const Instance& instance,
                                      const std::function<std::string()>& defaultEgress);

// Returns the interface through which the clients' traffic leaves the host, or "" if it doesn't leave there.
std::string EgressOf(const AmneziaWGServer& server, const std::function<std::string()>& defaultEgress);

// Returns "tolvi-awg7" for inbound 7.
std::string KernelInterfaceName(std::int64_t inboundId);

// The reverse of KernelInterfaceName. Returns nullopt for any other name.
std::optional<std::int64_t> InboundOfKernelInterface(std::string_view name);

// The inbound's table of address translation, for `nft`. Its family is "ip".
std::string NatTable(std::int64_t inboundId);

// Returns the text for `nft` that removes that table.
std::string NatRemoval(std::int64_t inboundId);

// Returns the part of the file that concerns the interface itself and no client.
std::string_view InterfaceSection(std::string_view file);

bool IsKernelFile(std::string_view file, std::string_view interface);

Result<std::string> PublicKeyOfKernelFile(std::string_view file);

}  // namespace servers::amneziawg
