#include "core/geodata/reference.h"

#include "base/text/text.h"

namespace core {
namespace {

constexpr std::string_view sitePrefixes[] = {"ext:", "ext-domain:", "ext-site:"};
constexpr std::string_view ipPrefixes[] = {"ext:", "ext-ip:"};

tl::unexpected<Error> invalidToken() { return Fail("invalid geodata routing token"); }

// Strips leading "!" characters, each of which toggles the negation.
void readNegation(std::string_view& text, bool& negated) {
  for (; text.starts_with('!'); text.remove_prefix(1)) negated = !negated;
}

// Returns the first required or excluded attribute that no domain of the category has, or "".
std::string unknownAttribute(const GeoCategory& category, const std::vector<std::string>& requested) {
  const auto bare = [](std::string_view attribute) { return attribute.substr(attribute.starts_with('!')); };
  for (const std::string& attribute : requested)
    if (std::ranges::find(category.Attributes, bare(attribute), bare) == category.Attributes.end())
      return attribute;
  return "";
}

std::optional<GeodataTokenIssue> findIssue(GeodataStore& store, RuleKind kind, const std::string& token) {
  const Result<GeoReference> reference = ParseReference(token, kind);
  if (!reference)
    return GeodataTokenIssue{.Token = token,
                             .Reason = reference.error().Is(OtherRuleKind) ? "wrongKind" : "syntax"};
  if (reference->File.empty()) return std::nullopt;
  const Result<GeoCategory> category = store.Lookup(reference->File, reference->Code);
  if (!category)
    return GeodataTokenIssue{token,
                             category.error().Is(UnknownGeoCategory) ? "categoryMissing" : "fileMissing",
                             reference->File, reference->Code};
  std::string unknown = unknownAttribute(*category, reference->Attributes);
  if (unknown.empty()) return std::nullopt;
  return GeodataTokenIssue{token, "attributeMissing", reference->File, std::move(unknown)};
}

}  // namespace

Result<GeoReference> ParseReference(std::string_view token, RuleKind kind) {
  const bool isSite = kind == RuleKind::Site;
  GeoReference reference;
  std::string text = Trim(token);
  if (text.empty()) return invalidToken();
  std::string_view rest = text;
  if (!isSite) readNegation(rest, reference.Negated);

  if (rest.starts_with(isSite ? "geoip:" : "geosite:"))
    return FailAs(OtherRuleKind, "geodata token belongs to the other rule kind");
  const std::string_view shorthand = isSite ? "geosite:" : "geoip:";
  if (rest.starts_with(shorthand)) {
    reference.File = isSite ? "geosite.dat" : "geoip.dat";
    rest.remove_prefix(shorthand.size());
  } else {
    const std::span<const std::string_view> prefixes = isSite
                                                           ? std::span<const std::string_view>(sitePrefixes)
                                                           : std::span<const std::string_view>(ipPrefixes);
    const auto prefix =
        std::ranges::find_if(prefixes, [&](std::string_view p) { return rest.starts_with(p); });
    if (prefix == prefixes.end()) return GeoReference();
    rest.remove_prefix(prefix->size());
    const std::size_t colon = rest.find(':');
    if (colon == rest.npos || colon == 0) return invalidToken();
    reference.File = rest.substr(0, colon);
    rest.remove_prefix(colon + 1);
  }

  if (!isSite) readNegation(rest, reference.Negated);
  std::vector<std::string> pieces = isSite ? Split(rest, '@') : std::vector{std::string(rest)};
  for (std::string& piece : pieces) {
    piece = LowerAscii(piece);
    if (piece.empty()) return invalidToken();
  }
  reference.Code = std::move(pieces.front());
  reference.Attributes.assign(std::next(pieces.begin()), pieces.end());
  return reference;
}

std::vector<GeodataTokenIssue> ValidateTokens(GeodataStore& store, RuleKind kind,
                                              const std::vector<std::string>& tokens) {
  std::vector<GeodataTokenIssue> issues;
  for (const std::string& token : tokens)
    if (const std::string trimmed = Trim(token); !trimmed.empty())
      if (std::optional<GeodataTokenIssue> issue = findIssue(store, kind, trimmed))
        issues.push_back(*std::move(issue));
  return issues;
}

std::span<const Field> GeodataTokenIssue::Fields() {
  static constexpr Field fields[] = {
      Key<&GeodataTokenIssue::Token>("token"),
      Key<&GeodataTokenIssue::Reason>("reason"),
      Key<&GeodataTokenIssue::File>("file").OmitEmpty(),
      Key<&GeodataTokenIssue::Code>("code").OmitEmpty(),
  };
  return fields;
}

}  // namespace core
