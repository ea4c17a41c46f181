// What routing rules name of the core's data files: "geosite:google@ads", "ext:custom.dat:cn", "!geoip:cn".
#pragma once

#include "core/geodata/store.h"

namespace core {

inline constexpr ErrorKind OtherRuleKind;

enum class RuleKind { Site, Ip };

struct GeoReference {
  std::string File;  // "" when the token names no file, such as a plain domain
  std::string Code;
  std::vector<std::string> Attributes;
  bool Negated = false;
};
Result<GeoReference> ParseReference(std::string_view token, RuleKind kind);

struct GeodataTokenIssue {
  std::string Token;
  std::string Reason;  // "syntax", "wrongKind", "fileMissing", "categoryMissing" or "attributeMissing"
  std::string File;
  std::string Code;

  static std::span<const Field> Fields();
};

// An issue for each token that the core would not find. Blank tokens are passed over.
std::vector<GeodataTokenIssue> ValidateTokens(GeodataStore& store, RuleKind kind,
                                              const std::vector<std::string>& tokens);

}  // namespace core
