/*
 * Keeps what clients are told in step with an inbound's secret keys, for VLESS encryption and for
 * REALITY's signature. Each part reads a pair of secret and told value from the draft and from the
 * replaced inbound, and computes the told value anew only if the pair no longer fits. The results
 * go into the draft, the signature's straight into its stream settings text. A failed computation
 * is an error for encryption, but leaves the signature's key empty.
 */
#include "base/json/json_members.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "changes/inbounds/draft.h"
#include "core/program/executable.h"
#include "model/inbounds/settings.h"

namespace changes {
namespace {

// Limits each computation by the core on its own, so a text with several such keys may take a
// multiple of this.
constexpr std::chrono::seconds patience(10);

struct Keys {
  std::string Secret;
  std::string Told;
};

// A changed secret with an unchanged told value means that the told one is stale; if both changed,
// the given one is trusted to belong. For a new inbound `before` is empty, so any told value that
// is given stays.
bool areToldWrong(const Keys& keys, const Keys& before) {
  if (keys.Told.empty()) return !keys.Secret.empty();
  return keys.Secret != before.Secret && keys.Told == before.Told;
}

Result<std::string> publicKeyOf(const Environment& environment, const std::string& kind,
                                const std::string& secret) {
  return TRY(core::MakeKeyPair(Context().WithTimeout(patience), environment, kind, secret)).Public;
}

// VLESS encryption ------------------------------------------------------------------------------------------

Keys encryptionKeys(const json::value& settings) {
  const auto valueOf = [&](std::string_view key) {
    const std::string_view text = FindText(settings, key);
    // "none" and a missing value both count as no key, so switching between them computes nothing.
    return std::string(text == "none" ? "" : text);
  };
  return {valueOf("decryption"), valueOf("encryption")};
}

// Both are written as "mlkem768x25519plus.native.600s.KEY". A server has a lifetime where clients say how
// they begin, and there may be lengths for padding between that and the keys, which each side chooses for
// itself.
Result<std::string> encryptionFor(const Environment& environment, const std::string& decryption) {
  constexpr std::size_t shortestKey = 20, curveKey = 43;
  const std::vector<std::string> parts = Split(decryption, '.');
  if (parts.size() < 4) return Fail("{} is no decryption", Quoted(decryption));
  std::vector<std::string> told{parts[0], parts[1], "0rtt"};
  // For "mlkem768x25519plus.native.600s.KEY" with a KEY of 43 characters, the result is
  // "mlkem768x25519plus.native.0rtt." and the public key. Parts under 20 characters are padding
  // and are left out. A part of 43 is computed here, and a longer or otherwise sized one by the
  // core.
  for (const std::string& part : std::span(parts).subspan(3)) {
    if (part.size() < shortestKey) continue;
    told.push_back(TRY(part.size() == curveKey ? PublicKeyFromPrivate(part, Base64::UrlUnpadded)
                                               : publicKeyOf(environment, "mlkem768", part)));
  }
  return Join(told, ".");
}

Result<void> completeEncryption(const Environment& environment, const Inbound* old, Draft& draft) {
  if (draft.Inbound.Protocol != "vless") return {};
  const Keys keys = encryptionKeys(draft.Settings.Root());
  if (!areToldWrong(keys, old ? encryptionKeys(SettingsWithoutClients(old->Settings.Text)) : Keys()))
    return {};
  // Stays when the secret was removed but the old told value was still sent along: clients must
  // then stop encrypting.
  std::string told = "none";
  if (!keys.Secret.empty()) {
    auto encryption = encryptionFor(environment, keys.Secret);
    if (!encryption)
      return FailAt({"encryption"}, Wrap(std::move(encryption).error(),
                                         "no \"encryption\" is given, and the core can't compute it")
                                        .value());
    told = *std::move(encryption);
  }
  draft.Settings.Edit()["encryption"] = told;
  return {};
}

// REALITY's signature ---------------------------------------------------------------------------------------

Keys signatureKeys(const json::value& stream) {
  const json::value& reality = At(stream, "realitySettings");
  return {std::string(FindText(reality, "mldsa65Seed")),
          std::string(FindText(At(reality, "settings"), "mldsa65Verify"))};
}

// Clients also connect without it.
void completeSignature(const Environment& environment, const Inbound* old, Draft& draft) {
  const Keys keys = signatureKeys(draft.Stream);
  if (!areToldWrong(keys,
                    old ? signatureKeys(ParseJson(old->StreamSettings.Text).value_or(nullptr)) : Keys()))
    return;
  // The object is there: a pair is only wrong if its secret or its told value has text, and both
  // are read from inside "realitySettings".
  json::object& reality = *FindObject(draft.Stream, "realitySettings");
  EnsureObject(reality, "settings")["mldsa65Verify"] =
      keys.Secret.empty() ? "" : publicKeyOf(environment, "mldsa65", keys.Secret).value_or("");
  // Draft::Finish writes back only the settings, so a change of the stream has to reach its text
  // here.
  draft.Inbound.StreamSettings.Text = WrittenJson(draft.Stream);
}

}  // namespace

Result<void> CompleteClientKeys(const Environment& environment, const Inbound* old, Draft& draft) {
  completeSignature(environment, old, draft);
  return completeEncryption(environment, old, draft);
}

}  // namespace changes
