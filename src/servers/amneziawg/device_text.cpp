#include "servers/amneziawg/device_text.h"

#include <set>
#include <unordered_set>

#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "model/protocols/tunnel_addresses.h"
#include "net/wireguard/config.h"

namespace servers::amneziawg {
namespace {

void appendLine(std::string& text, std::string_view key, const auto& value) {
  fmt::format_to(std::back_inserter(text), "{}={}\n", key, value);
}

// Equal networks have equal texts.
std::string textOf(const net::Prefix& prefix) {
  return fmt::format("{}/{}", prefix.First().Text(), prefix.Bits);
}

Result<UsablePeer> readKeys(const Peer& peer) {
  if (peer.Email.empty()) return Fail("the client has no email");
  UsablePeer usable{peer, {}};
  usable.PublicKey = TRY(Wrap(KeyToHex(peer.PublicKey), "invalid public key"));
  usable.PresharedKey = TRY(Wrap(KeyToHex(peer.PresharedKey), "invalid preshared key"));
  return usable;
}

}  // namespace

Result<std::string> DeviceLines(const std::string& privateKey, std::int64_t listenPort,
                                const Obfuscation31& obfuscation) {
  const Obfuscation31 o = CanonicalForm(obfuscation);
  auto headerKey = TRY(Wrap(KeyToHex(o.HeaderProtectionKey), "invalid header protection key"));
  std::string text;
  appendLine(text, "private_key", privateKey);
  appendLine(text, "listen_port", listenPort);
  const auto appendIfGiven = [&](std::string_view key, const std::string& value) {
    if (!value.empty()) appendLine(text, key, value);
  };
  appendLine(text, "jc", o.Jc);
  appendLine(text, "jmin", o.Jmin);
  appendLine(text, "jmax", o.Jmax);
  appendLine(text, "s1", o.S1);
  appendLine(text, "s2", o.S2);
  appendLine(text, "s3", o.S3);
  appendLine(text, "s4", o.S4);
  appendIfGiven("h1", o.H1);
  appendIfGiven("h2", o.H2);
  appendIfGiven("h3", o.H3);
  appendIfGiven("h4", o.H4);
  appendIfGiven("i1", o.I1);
  appendIfGiven("i2", o.I2);
  appendIfGiven("i3", o.I3);
  appendIfGiven("i4", o.I4);
  appendIfGiven("i5", o.I5);
  appendIfGiven("header_protection_key", headerKey);
  appendIfGiven("content_padding_addition", o.ContentPaddingAddition);
  appendIfGiven("rekey_after_time", o.RekeyAfterTime);
  appendIfGiven("rekey_timeout", o.RekeyTimeout);
  appendIfGiven("reject_after_time", o.RejectAfterTime);
  appendIfGiven("keepalive_timeout", o.KeepaliveTimeout);
  appendIfGiven("max_handshake_attempts", o.MaxHandshakeAttempts);
  appendLine(text, "random_trailers", o.RandomTrailers);
  appendLine(text, "disable_cookies", o.DisableCookies);
  return text;
}

Result<void> CheckDevice(const AmneziaWGServer& server) {
  return net::wireguard::ParseConfig(TRY(DeviceLines(TRY(KeyToHex(server.PrivateKey)), 0, server)));
}

std::vector<UsablePeer> UsablePeers(const Instance& instance, std::vector<std::string>& warnings) {
  std::vector<UsablePeer> peers;
  std::unordered_set<std::string> keys;
  std::unordered_set<std::string> prefixes;
  for (const Peer& peer : instance.Peers) {
    if (peers.size() == net::wireguard::mostPeers) {
      warnings.push_back(fmt::format("only {} clients can be served; the others are left out", peers.size()));
      break;
    }
    const auto warn = [&](const std::string& why) {
      warnings.push_back(fmt::format("peer {}: {}", Quoted(peer.Email), why));
    };
    auto usable = readKeys(peer);
    if (usable && !keys.insert(usable->PublicKey).second)
      usable = Fail("its public key belongs to an earlier peer");
    if (!usable) {
      warn(usable.error().Text + "; it is left out");
      continue;
    }
    for (const std::string& entry : peer.AllowedIPs) {
      const auto prefix = net::Prefix::Parse(entry);
      if (!prefix || !IsPrefix(entry)) continue;
      if (prefixes.insert(textOf(*prefix)).second) usable->Prefixes.push_back(*prefix);
      else warn(entry + " belongs to an earlier peer");
    }
    peers.push_back(*std::move(usable));
  }
  return peers;
}

std::string PeerLines(std::span<const UsablePeer> peers) {
  std::string text;
  for (const UsablePeer& peer : peers) {
    appendLine(text, "public_key", peer.PublicKey);
    if (!peer.PresharedKey.empty()) appendLine(text, "preshared_key", peer.PresharedKey);
    for (const net::Prefix& prefix : peer.Prefixes) appendLine(text, "allowed_ip", textOf(prefix));
  }
  return text;
}

}  // namespace servers::amneziawg
