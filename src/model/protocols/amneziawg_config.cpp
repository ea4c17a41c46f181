#include "model/protocols/amneziawg_config.h"

std::vector<ObfuscationLine> ObfuscationLines(const Obfuscation31& parameters) {
  const Obfuscation31 o = CanonicalForm(parameters);
  std::vector<ObfuscationLine> lines;
  const auto add = [&](std::string_view key, const auto& value) {
    lines.push_back({fmt::format("{} = {}", key, value)});
  };
  const auto addCommon = [&](std::string_view key, const auto& value) {
    add(key, value);
    lines.back().IsCommon = true;
  };
  const auto addIfGiven = [&](std::string_view key, const std::string& value) {
    if (!value.empty()) add(key, value);
  };
  add("Jc", o.Jc);
  add("Jmin", o.Jmin);
  add("Jmax", o.Jmax);
  addCommon("S1", o.S1);
  addCommon("S2", o.S2);
  if (o.S3 > 0) addCommon("S3", o.S3);
  if (o.S4 > 0) addCommon("S4", o.S4);

  // WireGuard's own header values are 1 to 4.
  for (int type = 1; const std::string* header : {&o.H1, &o.H2, &o.H3, &o.H4}) {
    addCommon(fmt::format("H{}", type), header->empty() ? std::to_string(type) : *header);
    ++type;
  }
  for (int number = 1; const std::string* packet : {&o.I1, &o.I2, &o.I3, &o.I4, &o.I5})
    addIfGiven(fmt::format("I{}", number++), *packet);

  if (!o.HeaderProtectionKey.empty()) addCommon("HeaderProtectionKey", o.HeaderProtectionKey);
  addIfGiven("ContentPaddingAddition", o.ContentPaddingAddition);
  addIfGiven("RekeyAfterTime", o.RekeyAfterTime);
  addIfGiven("RekeyTimeout", o.RekeyTimeout);
  addIfGiven("RejectAfterTime", o.RejectAfterTime);
  addIfGiven("KeepaliveTimeout", o.KeepaliveTimeout);
  addIfGiven("MaxHandshakeAttempts", o.MaxHandshakeAttempts);
  if (o.RandomTrailers) addCommon("RandomTrailers", "on");
  if (o.DisableCookies) add("DisableCookies", "on");
  return lines;
}
