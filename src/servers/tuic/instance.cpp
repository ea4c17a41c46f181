/*
 * Turns an inbound into the settings of a TUIC server with its clients, and computes hashes that
 * show whether these have changed. Both ways to make an instance go through read(), and differ
 * only in whether disabled clients are kept. A certificate or key may be PEM text or a path, which
 * ReadPem() tells apart; LoadCertificate() puts the text in place of the path.
 */
#include "servers/tuic/instance.h"

#include "base/encoding/hash.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/host_port.h"
#include "base/text/text.h"

namespace servers::tuic {
namespace {

// An element of "clients". A null counts as missing.
struct Entry : TuicClientSettings {
  std::string Id;  // the older name of the UUID
  bool Enable = true;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Entry::TrafficID>("traffic_id"), Key<&Entry::UUID>("uuid"),   Key<&Entry::Id>("id"),
        Key<&Entry::Password>("password"),    Key<&Entry::Email>("email"), Key<&Entry::Enable>("enable"),
    };
    return fields;
  }
};

enum class Clients { Enabled, All };

// One malformed element fails the whole list, while a client without an id or a password is merely
// left out.
Result<std::vector<TuicClientSettings>> readClients(std::int64_t inboundId, const json::value& settings,
                                                    Clients which) {
  std::vector<TuicClientSettings> clients;
  int excluded = 0;
  for (const json::value& element : Elements(settings, "clients")) {
    if (!element.is_object()) return Fail("a client is not an object");
    Entry entry = TRY(FromJson<Entry>(element.get_object()));
    entry.UUID = LowerAscii(Trim(entry.UUID));
    // The older name counts only if "uuid" is blank after trimming.
    if (entry.UUID.empty()) entry.UUID = LowerAscii(Trim(entry.Id));
    const bool isWanted = entry.Enable || which == Clients::All;
    if (!isWanted || entry.UUID.empty() || entry.Password.empty()) continue;
    // Counted after the other checks, so the warning covers only clients that lack nothing but the
    // email. Those kept are stored as plain TuicClientSettings and lose Enable, so a list of all
    // clients doesn't show which are disabled.
    if (entry.Email.empty()) ++excluded;
    else clients.push_back(std::move(entry));
  }
  if (excluded > 0)
    logger::Warning("tuic: inbound {}: {} clients excluded: they have no email", inboundId, excluded);
  return clients;
}

Result<Instance> read(const Inbound& inbound, Clients which) {
  if (inbound.Protocol != "tuic") return Fail("the inbound's protocol is {}", Quoted(inbound.Protocol));
  json::value settings;
  // Empty text leaves the value null, which is then read like an empty object.
  if (!inbound.Settings.Text.empty()) settings = TRY(ParseJson(inbound.Settings.Text));
  if (!settings.is_object() && !settings.is_null()) return Fail("the settings are not an object");
  TuicServerSettings server = TRY(TuicServerOf(settings.is_null() ? json::object() : settings));
  std::vector<TuicClientSettings> clients = TRY(readClients(inbound.Id, settings, which));
  return Instance{.Id = inbound.Id,
                  .Tag = inbound.Tag,
                  .Listen = inbound.Listen,
                  .Port = inbound.Port,
                  .Server = std::move(server),
                  .Clients = std::move(clients)};
}

bool isPem(const std::string& setting) { return setting.contains("-----BEGIN "); }

}  // namespace

std::string Instance::BindTo() const { return JoinHostPort(Listen, Port); }

Result<Instance> InstanceFromInbound(const Inbound& inbound) { return read(inbound, Clients::Enabled); }

Result<Instance> ConfiguredInstanceFromInbound(const Inbound& inbound) { return read(inbound, Clients::All); }

void LoadCertificate(Instance& instance) {
  for (std::string* setting : {&instance.Server.Certificate, &instance.Server.PrivateKey})
    if (auto pem = ReadPem(*setting); pem && isPem(*pem)) *setting = *std::move(pem);
}

// Covers the address and the remaining server settings, but not the clients, the id or the tag, so
// a change to those leaves it the same.
std::string StructuralFingerprint(const Instance& instance) {
  TuicServerSettings kept = instance.Server;
  // A running server takes these, or only clients need them.
  for (std::string* setting : {&kept.Certificate, &kept.PrivateKey, &kept.CongestionControl, &kept.LogLevel,
                               &kept.UDPRelayMode, &kept.SNI})
    setting->clear();
  return Sha256(fmt::format("{}\n{}", instance.BindTo(), ToJson(kept).Text));
}

// Hashes contents rather than paths, so a file renewed under the same name changes the result,
// while loading an unchanged PEM file into the instance doesn't.
std::string CertificateFingerprint(const Instance& instance) {
  // A file that can't be read counts as its path, so that it is noticed once it can.
  const auto contentOf = [](const std::string& setting) { return ReadPem(setting).value_or(setting); };
  return Sha256(contentOf(instance.Server.Certificate) + contentOf(instance.Server.PrivateKey));
}

// What a file holds is returned unchecked; LoadCertificate() looks for the PEM marker itself.
Result<std::string> ReadPem(const std::string& setting) {
  if (isPem(setting)) return setting;
  return ReadFile(setting);
}

}  // namespace servers::tuic
