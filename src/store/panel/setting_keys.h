// The keys of the settings table: their default and stored values, and which of them are secrets.
#pragma once

#include <map>
#include <span>
#include <string>

#include "base/process/environment.h"
#include "db/handle.h"

namespace store {

// Keys of what no page shows as a setting. One that a single file uses is known there alone.
inline constexpr const char* XrayTemplateKey = "xrayTemplateConfig";
inline constexpr const char* OutboundTestUrlKey = "xrayOutboundTestUrl";
inline constexpr const char* DevelopmentChannelKey = "devChannelEnable";
inline constexpr const char* PanelGuidKey = "panelGuid";
inline constexpr const char* TrustedMastersKey = "nodeMtlsClientCAPem";
inline constexpr const char* WarpKey = "warp";
inline constexpr const char* NordKey = "nord";
inline constexpr const char* PiaKey = "pia";

// Returns the defaults by key. Random defaults are generated anew by each call.
std::map<std::string, std::string> SettingDefaults(const Environment& environment);

// Returns the stored values of these keys, with secrets as they are stored. Keys without a row are absent.
Result<std::map<std::string, std::string>> ReadSettingRows(db::Handle& handle,
                                                           const std::vector<std::string>& keys);

// A setting that is stored encrypted if the operator provides a key.
struct SecretSetting {
  const char* Key;
  const char* Place;  // the label that its ciphertext is bound to (base/secrets/sealing.h)

  static std::span<const SecretSetting> All();

  // Returns null if the setting is not a secret.
  static const SecretSetting* Find(std::string_view key);
};

// The label of the token inside the setting "pia", whose other members are not encrypted.
inline constexpr const char* PiaTokenPlace = "settings/pia_token";

}  // namespace store
