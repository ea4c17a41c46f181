// Parses and validates the references to geodata in routing rules: "geosite:google@ads", "ext:custom.dat:cn",
// "!geoip:cn".
#pragma once

#include "core/geodata/store.h"

namespace core {

inline constexpr ErrorKind OtherRuleKind;  // "geoip:" among domains, or "geosite:" among IP addresses

enum class RuleKind { Site, Ip };

struct GeoReference {
  std::string File;  // "" when the token names no file, such as a plain domain
  std::string Code;
  std::vector<std::string> Attributes;
  bool Negated = false;
};

// Fails with OtherRuleKind, or with a plain error for bad syntax.
Result<GeoReference> ParseReference(std::string_view token, RuleKind kind);

struct GeodataTokenIssue {
  std::string Token;
  std::string Reason;  // "syntax", "wrongKind", "fileMissing", "categoryMissing" or "attributeMissing"
  std::string File;
  std::string Code;

  static std::span<const Field> Fields();
};

// Returns an issue for each token that the core couldn't resolve. Blank tokens are skipped.
std::vector<GeodataTokenIssue> ValidateTokens(GeodataStore& store, RuleKind kind,
                                              const std::vector<std::string>& tokens);

}  // namespace core
