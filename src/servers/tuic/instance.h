// What the TUIC server of one inbound is to run with, and which changes of it need a new server.
#pragma once

#include "model/inbounds/inbound.h"
#include "model/protocols/tuic.h"

namespace servers::tuic {

struct TuicClientSettings {
  std::int64_t TrafficID = 0;  // of the client's traffic row; 0 if unknown
  std::string UUID;  // in lower case
  std::string Password;
  std::string Email;

  bool operator==(const TuicClientSettings&) const = default;
};

struct Instance {
  std::int64_t Id = 0;
  std::string Tag;
  std::string Listen;  // "" is every address
  std::int64_t Port = 0;
  std::string Fault;  // why it can't be served, or ""
  TuicServerSettings Server;

  // The clients that have a UUID and a password, and an email that the relay can take.
  std::vector<TuicClientSettings> Clients;

  // "[::1]:443", or ":443" for every address.
  std::string BindTo() const;
};

// Reads a TUIC inbound with its enabled clients. Fails if the protocol is another one, or the settings can't
// be read.
Result<Instance> InstanceFromInbound(const Inbound& inbound);

// Like InstanceFromInbound, but with the disabled clients too.
Result<Instance> ConfiguredInstanceFromInbound(const Inbound& inbound);

// Replaces the names of the certificate's files by what they hold now. So a file that is being written can't
// change between the check of the instance and the start of its server.
void LoadCertificate(Instance& instance);

// Returns a text that differs if the server can't take the instance while it runs: it stands for the values
// that a server keeps for its life.
std::string StructuralFingerprint(const Instance& instance);

// Returns a text that differs once the certificate or its key do, also in their files.
std::string CertificateFingerprint(const Instance& instance);

// Returns the PEM text that a certificate or key setting holds or names.
Result<std::string> ReadPem(const std::string& setting);

}  // namespace servers::tuic
