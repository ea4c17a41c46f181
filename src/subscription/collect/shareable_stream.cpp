#include "subscription/collect/shareable_stream.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/stream/checks.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "model/stream/rules.h"

namespace subscription {
namespace {

constexpr std::string_view securitySettings[] = {"tlsSettings", "tlsConfig", "realitySettings"};
constexpr std::string_view secrets[] = {"privateKey", "mldsa65Seed", "echServerKeys", "masterKeyLog"};
constexpr std::string_view certificateKeys[] = {"key", "keyFile"};

// The core ignores the case of member names.
bool isAmong(std::span<const std::string_view> names, std::string_view key) {
  return std::ranges::any_of(names, [&](std::string_view name) { return EqualIgnoringCase(name, key); });
}

// A certificate without a key is an authority that clients are to trust.
bool hasCertificateKey(const json::value& certificates) {
  if (!certificates.is_array()) return false;
  for (const json::value& certificate : certificates.get_array())
    if (certificate.is_object())
      for (const auto& member : certificate.get_object())
        if (isAmong(certificateKeys, member.key())) return true;
  return false;
}

void removeSecrets(json::object& security) {
  for (auto member = security.begin(); member != security.end();) {
    if (isAmong(secrets, member->key()) || hasCertificateKey(member->value()))
      member = security.erase(member);
    else ++member;
  }
}

void swapMembers(json::object& object, std::string_view one, std::string_view other) {
  json::value* a = object.if_contains(one);
  json::value* b = object.if_contains(other);
  if (a && b) return a->swap(*b);
  if (!a && !b) return;
  json::value moved = a ? *a : *b;
  object.erase(a ? one : other);
  object.emplace(a ? other : one, std::move(moved));
}

// What goes up for the server comes down for its clients.
void turnRates(json::object& stream) {
  if (json::object* kcp = FindObject(stream, "kcpSettings"))
    swapMembers(*kcp, "uplinkCapacity", "downlinkCapacity");
  VisitObjects(stream, [](std::string_view key, json::object& quic) {
    if (key != "quicParams") return;
    swapMembers(quic, "brutalUp", "brutalDown");
    // The core refuses it without a rate for sending.
    if (FindText(quic, "congestion") == "force-brutal" && !quic.contains("brutalUp"))
      quic.erase("congestion");
  });
}

// A REALITY inbound runs without its TCP masks. Fragmenting is the only one that needs no counterpart.
void dropMasksThatRealityLacks(json::object& stream) {
  json::object* finalmask = FindObject(stream, "finalmask");
  json::array* masks = finalmask ? FindArray(*finalmask, "tcp") : nullptr;
  if (!masks || FindText(stream, "security") != "reality") return;
  const auto needsServer = [](const json::value& mask) { return FindText(mask, "type") != "fragment"; };
  masks->erase(std::remove_if(masks->begin(), masks->end(), needsServer), masks->end());
}

// Where there are "extra" settings, the core reads only host, path and mode beside them.
void spreadXhttpExtra(json::object& stream) {
  json::object* settings = FindObject(stream, "xhttpSettings");
  const json::object* extra = settings ? FindObject(*settings, "extra") : nullptr;
  if (!extra) return;
  json::object spread = *extra;
  spread.erase("extra");
  for (const std::string_view key : {"host", "path", "mode"}) {
    spread.erase(key);
    if (const json::value* own = settings->if_contains(key)) spread[key] = *own;
  }
  *settings = std::move(spread);
}

}  // namespace

json::object ShareableStream(json::object stream) {
  TellPublicKey(stream);
  turnRates(stream);
  dropMasksThatRealityLacks(stream);
  StripIncompleteXmcMasks(stream);
  spreadXhttpExtra(stream);
  LiftXhttpSessionIDKeys(stream);
  KeepUpgradesToHttp1(stream);
  if (json::value* masks = FindMember(stream, "finalmask")) DropEmptyRandPackets(*masks);

  // Masks and XHTTP's download stream are passed on whole, and may have been pasted from a server's settings.
  VisitObjects(stream, [](std::string_view key, json::object& object) {
    if (isAmong(securitySettings, key)) removeSecrets(object);
    if (EqualIgnoringCase(key, "finalmask")) DropServerOnlyFinalMasks(object);
  });
  return stream;
}

}  // namespace subscription
