// Seals every stored secret anew under the active key, after which the operator may drop older ones.
#pragma once

#include "base/sealing.h"
#include "store/writer.h"

namespace store {

struct Rekeyed {
  std::int64_t Changed = 0;  // tokens of nodes
  std::int64_t Skipped = 0;  // had none, were current, or changed meanwhile
};

// Each row is written by itself, and only while it still holds what was read, so it may run beside the panel
// and again after a failure. The first secret that can't be opened ends it.
Result<Rekeyed> MigrateNodeTokensToActiveKey(db::Database& database, Writer& writer, const Codec& codec);

}  // namespace store
