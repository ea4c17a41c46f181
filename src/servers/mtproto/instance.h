// What the MTProto proxy of one inbound is to run with, and the configuration file that tells it so.
#pragma once

#include "model/inbounds/inbound.h"
#include "model/protocols/mtproto.h"

namespace servers::mtproto {

// A client. It connects with its secret; the proxy counts its traffic and enforces its quota under its email.
// Its time is left to the panel, which knows when the machine's clock is wrong.
struct Secret {
  std::string Email;
  std::string Text;
  std::string AdTag;  // 32 hex digits, or ""
  std::int64_t Quota = 0;  // bytes; 0 for none
  std::int64_t TrafficID = 0;  // of the client's traffic row; 0 if unknown

  bool operator==(const Secret&) const = default;
};

struct Instance {
  std::int64_t Id = 0;
  std::string Tag;
  std::string Listen;  // "" is every address of this machine
  std::int64_t Port = 0;
  std::string Fault;  // why it can't be served, or ""
  MtprotoServer Server;
  std::vector<Secret> Secrets;  // by email

  // For example "192.0.2.1:443" or "[::]:443", which takes IPv4 as well.
  std::string BindTo() const;
};

// Reads an MTProto inbound with its enabled clients that have a secret. Leaves out those whose secret no
// proxy takes, and tells the operator. Fails if the protocol is another one, or the settings can't be read.
Result<Instance> InstanceFromInbound(const Inbound& inbound, std::vector<std::string>& warnings);

// Where the panel reaches the proxy's own API, on loopback.
struct ApiAccess {
  std::int64_t Port = 0;
  std::string Token;
};

// Returns the file's content, in TOML.
std::string RenderConfig(const Instance& instance, const ApiAccess& api);

// Whether a running proxy can go from one to the other, as nothing but the secrets and the tag differs.
bool DifferOnlyInSecrets(const Instance& a, const Instance& b);

// For example "1073741824B".
std::string QuotaText(std::int64_t bytes);

}  // namespace servers::mtproto
