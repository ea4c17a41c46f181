// The URL syntax of share links: scheme://user@host:port/?query#remark.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// Decodes a key or value of a query, where "+" is a space. Returns nullopt for a malformed percent escape.
std::optional<std::string> DecodeQueryComponent(std::string_view text);

// Like ParseInteger, but also allows a leading "+".
std::optional<std::int64_t> ParseSignedInteger(std::string_view text);

// The decoded parameters of a link. A key may have several values.
class LinkQuery {
 public:
  LinkQuery() = default;

  // Skips parameters that contain a ";" or a malformed escape. A query of more than 10,000 is read as empty.
  explicit LinkQuery(std::string_view text);

  // Returns the key's first value, or `fallback` if that is missing or empty.
  std::string_view Get(std::string_view key, std::string_view fallback = {}) const;

  // Returns the first non-empty value among alternative spellings of a key, or "".
  std::string_view GetAny(std::initializer_list<std::string_view> keys) const;

  // Replaces all values of the key.
  void Set(std::string key, std::string_view value);

  // Returns the parameters sorted by key and unescaped, for comparing links. Those that REALITY servers pick
  // anew for each link are left out.
  std::string Canonical() const;

 private:
  std::map<std::string, std::vector<std::string>, std::less<>> values_;
};

struct LinkUrl {
  std::string User;  // decoded, with a ":" that separates a name from a password
  std::string Host;  // an IPv6 address has no brackets
  std::string Port;  // digits, or ""
  LinkQuery Query;
  std::string Remark;

  // Fails for a control character, a malformed escape outside the query, or an invalid host or port.
  static Result<LinkUrl> Parse(std::string_view link);

  // Returns `fallback` if the port is missing, 0 or too large to represent.
  std::int64_t PortOr(std::int64_t fallback) const;
};

// Removes the first `separator` and all that follows from `text`, and returns what followed.
std::string_view CutOff(std::string_view& text, char separator);
