// Re-encrypts every stored secret with the active key, after which the operator may drop older keys.
#pragma once

#include "base/secrets/sealing.h"
#include "store/writer.h"

namespace store {

// Counts of node tokens. Secret settings are re-encrypted too, but not counted.
struct Rekeyed {
  std::int64_t Changed = 0;
  std::int64_t Skipped = 0;  // empty, already under the active key, or changed meanwhile
};

// Updates each row in a write of its own, and only if the row is unchanged since it was read, so it can run
// beside the panel and be repeated after a failure. Stops at the first secret that can't be decrypted.
Result<Rekeyed> MigrateNodeTokensToActiveKey(db::Database& database, Writer& writer, const Codec& codec);

// Names the secrets that the codec has no key for, such as "node berlin" and "setting tgBotToken".
Result<std::vector<std::string>> UnreadableSecrets(db::Handle& handle, const Codec& codec);

}  // namespace store
