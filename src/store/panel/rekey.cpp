/*
 * Encrypts stored secrets anew under the active key, both the nodes' tokens and those in settings.
 * The reseal functions decrypt a value, then return it unchanged if the active key already sealed
 * it, or else a new ciphertext. MigrateNodeTokensToActiveKey stores what differs, row by row;
 * UnreadableSecrets tries the same decryption, but keeps just the names of what fails.
 */
#include "store/panel/rekey.h"

#include "db/record.h"
#include "model/node.h"
#include "model/panel/rows.h"
#include "store/panel/setting_keys.h"

namespace store {
namespace {

// Returns the new ciphertext, or the old one if it is already under the active key.
Result<std::string> resealNodeToken(const Codec& codec, const Node& node) {
  const bool current = codec.EncryptedWithActive(node.ApiToken);
  // Decrypts even a current ciphertext, so a damaged one is reported instead of skipped.
  const std::string token = TRY(Wrap(codec.Decrypt(node.Id, node.ApiToken), "node {} {}", node.Id,
                                     current ? "validate active ciphertext" : "decrypt"));
  if (current) return node.ApiToken;
  return Wrap(codec.Encrypt(node.Id, token), "node {} encrypt", node.Id);
}

Result<std::string> reseal(const Codec& codec, std::string_view place, const std::string& stored) {
  const std::string secret = TRY(codec.DecryptBound(place, stored));
  return codec.EncryptedWithActive(stored) ? stored : codec.EncryptBound(place, secret);
}

// Only the token in this account's JSON is encrypted.
Result<std::string> resealPia(const Codec& codec, const std::string& stored) {
  auto account = ParseJsonObject(stored);
  // Text that isn't a JSON object passes as it is, so UnreadableSecrets doesn't name it.
  if (!account) return stored;
  const std::string token(FindText(*account, "token"));
  const std::string sealed = TRY(reseal(codec, PiaTokenPlace, token));
  // Returns the original text, since CompactJson could format it differently and make an unchanged
  // row look changed.
  if (sealed == token) return stored;
  (*account)["token"] = sealed;
  return CompactJson(*account);
}

Result<std::string> resealSetting(const Codec& codec, const Setting& row) {
  if (row.Key == PiaKey) return resealPia(codec, row.Value);
  const auto place = PlaceOfSecret(row.Key);
  return place ? reseal(codec, *place, row.Value) : row.Value;
}

}  // namespace

Result<std::vector<std::string>> UnreadableSecrets(db::Handle& handle, const Codec& codec) {
  std::vector<std::string> names;
  for (const Node& node : TRY(db::Find<Node>(handle, "ORDER BY id")))
    if (!codec.Decrypt(node.Id, node.ApiToken)) names.push_back("node " + node.Name);
  for (const Setting& row : TRY(db::Find<Setting>(handle, "ORDER BY id")))
    if (!resealSetting(codec, row)) names.push_back("setting " + row.Key);
  return names;
}

Result<Rekeyed> MigrateNodeTokensToActiveKey(db::Database& database, Writer& writer, const Codec& codec) {
  if (!codec.Enabled())
    return Fail("node-token encryption is off; set NODE_TOKEN_ENCRYPTION=migration|required and a key first");
  // The last condition of the statement compares the value that was read. If someone has changed
  // the row since, no row matches and the newer value stays.
  const auto replace = [&](const char* sql, std::int64_t id, const std::string& sealed,
                           const std::string& read) {
    return writer.Run([&](Write& write) { return write.Execute(sql, sealed, id, read); });
  };

  Rekeyed rekeyed;
  // Each row has a write of its own, so after a failure the earlier rows stay migrated, and a
  // second run skips them.
  for (const Node& node : TRY(db::Find<Node>(database, "ORDER BY id"))) {
    const std::string sealed = TRY(resealNodeToken(codec, node));
    const char* sql = "UPDATE nodes SET api_token = ? WHERE id = ? AND api_token = ?";
    // A row that changed meanwhile counts as skipped, like one already current.
    const bool changed = sealed != node.ApiToken && TRY(replace(sql, node.Id, sealed, node.ApiToken)) == 1;
    ++(changed ? rekeyed.Changed : rekeyed.Skipped);
  }
  for (const Setting& row : TRY(db::Find<Setting>(database, "ORDER BY id"))) {
    auto sealed = TRY(Wrap(resealSetting(codec, row), "setting {}", row.Key));
    const char* sql = "UPDATE settings SET value = ? WHERE id = ? AND value = ?";
    // Settings are resealed but not counted in the result.
    if (sealed != row.Value) TRY(replace(sql, row.Id, sealed, row.Value));
  }
  return rekeyed;
}

}  // namespace store
