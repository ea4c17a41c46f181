/*
 * Stores API tokens as SHA-256 hashes and checks the text that a caller presents against them.
 * Create hands out the plain text in its view; MatchToken hashes what it gets and looks for that
 * hash, so a lost text can't be read back from the table. Deleting and switching take the scope
 * that the caller expects next to the id, and match both in one statement. Reads go straight to
 * the database, changes through the writer.
 */
#include "store/panel/api_tokens.h"

#include "base/encoding/hash.h"
#include "base/random.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "db/record.h"

namespace store {
namespace {

constexpr std::size_t tokenLength = 48;
constexpr std::int64_t longestName = 64;

std::string normalizeScope(const std::string& scope) { return LowerAscii(Trim(scope)); }

bool isScope(const std::string& scope) {
  constexpr std::string_view scopes[] = {"admin", "monitor", "node-sync", "node-admin"};
  return std::ranges::find(scopes, scope) != std::end(scopes);
}

Result<void> checkScope(const std::string& scope) {
  if (isScope(scope)) return {};
  return FailAt({"scope", "oneof"}, "scope must be 'admin', 'monitor', 'node-sync', or 'node-admin'\n");
}

// Leaves the view's Token unset, so List never exposes the hash. CreatedAt goes from milliseconds
// to seconds, 1700000000000 to 1700000000, while ExpiresAt stays in milliseconds.
ApiTokenView show(const ApiToken& token) {
  return {.Id = token.Id,
          .Name = token.Name,
          .Enabled = token.Enabled,
          .CreatedAt = token.CreatedAt / 1000,
          .Scope = token.Scope,
          .ExpiresAt = token.ExpiresAt};
}

// Runs before the write and returns the normalized scope, so " Admin " is compared as "admin" in
// the statement.
Result<std::string> checkExpected(std::int64_t id, const std::string& expected) {
  if (id <= 0) return Fail("invalid token id\n");
  const std::string scope = normalizeScope(expected);
  if (scope.empty()) return Fail("expected scope is required\n");
  TRY(checkScope(scope));
  return scope;
}

// No row changed means an unknown id or another scope; the caller can't tell which.
Result<void> checkChanged(std::int64_t changedRows) {
  if (changedRows == 0) return FailAs(db::NotFound, "token not found with expected scope\n");
  return {};
}

}  // namespace

Result<std::optional<ApiToken>> ApiTokens::MatchToken(const std::string& text) {
  if (text.empty()) return std::nullopt;
  // The expiry is exclusive: a token whose ExpiresAt equals the clock is already refused.
  for (ApiToken& token : TRY(db::Find<ApiToken>(database_, "WHERE token = ?", Sha256Hex(text))))
    if (token.Enabled && isScope(token.Scope) && (token.ExpiresAt == 0 || token.ExpiresAt > clock_()))
      return std::move(token);
  return std::nullopt;
}

Result<std::vector<ApiTokenView>> ApiTokens::List() {
  std::vector<ApiTokenView> views;
  for (const ApiToken& token : TRY(db::Find<ApiToken>(database_, "ORDER BY id")))
    views.push_back(show(token));
  return views;
}

Result<ApiTokenView> ApiTokens::Create(const std::string& name, const std::string& scope, UnixMs expiresAt) {
  ApiToken token{.Name = Trim(name), .CreatedAt = clock_(), .Scope = normalizeScope(scope)};
  if (token.Name.empty()) return FailAt({"name", "required"}, "token name is required\n");
  if (CountCharacters(token.Name) > longestName)
    return FailAt({"name", "max", std::to_string(longestName)},
                  "token name must be 64 characters or fewer\n");
  if (token.Scope.empty()) token.Scope = "admin";
  TRY(checkScope(token.Scope));
  token.ExpiresAt = expiresAt;
  // Equality fails here as well, since MatchToken would refuse such a token at once.
  if (expiresAt != 0 && expiresAt <= token.CreatedAt)
    return FailAt({"expiresAt", "min"}, "expiresAt must be 0 (never) or a future unix-ms timestamp\n");

  const std::string text = RandomText(tokenLength);
  token.Token = Sha256Hex(text);
  // The database's unique constraint decides whether the name is free, so two simultaneous calls
  // can't both take it.
  const auto id = writer_.Run([&](Write& write) { return db::Insert(write, token); });
  if (!id && id.error().Is(db::UniqueViolation))
    return FailAt({"name", "taken"}, "a token with that name already exists\n");
  token.Id = TRY(id);
  ApiTokenView view = show(token);
  view.Token = text;
  return view;
}

Result<void> ApiTokens::DeleteExpectedScope(std::int64_t id, const std::string& expected) {
  const std::string scope = TRY(checkExpected(id, expected));
  return writer_.Run([&](Write& write) -> Result<void> {
    return checkChanged(TRY(write.Execute("DELETE FROM api_tokens WHERE id = ? AND scope = ?", id, scope)));
  });
}

Result<void> ApiTokens::SetEnabledExpectedScope(std::int64_t id, const std::string& expected, bool enabled) {
  const std::string scope = TRY(checkExpected(id, expected));
  return writer_.Run([&](Write& write) -> Result<void> {
    return checkChanged(TRY(
        write.Execute("UPDATE api_tokens SET enabled = ? WHERE id = ? AND scope = ?", enabled, id, scope)));
  });
}

Result<bool> AnyApiTokenEnabled(db::Handle& database) {
  return !TRY(database.Query<std::int64_t>("SELECT id FROM api_tokens WHERE enabled LIMIT 1")).empty();
}

}  // namespace store
