// The keys of the settings table: their default and stored values, and which of them are secrets.
#pragma once

#include <map>
#include <optional>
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

// Returns the label that the ciphertext of a secret is bound to (base/secrets/sealing.h), or nullopt for a
// setting that isn't a secret. Secrets are stored encrypted if the operator provides a key.
std::optional<std::string> PlaceOfSecret(std::string_view key);

// The label of the token inside the setting "pia", whose other members are not encrypted.
inline constexpr const char* PiaTokenPlace = "settings/pia_token";

}  // namespace store
