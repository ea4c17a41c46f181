// The long texts that this panel has read from a PostgreSQL server or stored there, such as the settings of
// an inbound with all its clients. A server in another place must not send 20 MB for each look at them.
//
// The server keeps the hash of such a text in a column beside it, and sends the text only to who has none of
// that hash. So it doesn't matter who has changed the stored text meanwhile, or whether a write was rolled
// back. SQLite needs none of this; the functions below write SQL that suits both.
#pragma once

#include <map>
#include <memory>

#include "base/mutex.h"
#include "db/handle.h"

namespace db {

// Whether the column may hold megabytes. Each table has one such column at most.
bool IsLongText(std::string_view table, std::string_view column);

// Returns how a SELECT names a column with long texts. The connection sees to the rest.
std::string ReadLongText(const std::string& column);

// The placeholder for a long text in an INSERT or UPDATE, so that its next reader knows it already.
inline constexpr const char* NewLongText = "/*kept*/ ?";

// A condition: the column holds the text that SameLongText was called with.
std::string HoldsLongText(const Handle& handle, const std::string& column);

// Returns the value to bind for HoldsLongText.
Value SameLongText(const Handle& handle, const std::string& text);

// Returns the name of the column with the hashes of this one.
std::string HashColumn(const std::string& column);

// Returns the definition of HashColumn, as ALTER TABLE takes it.
std::string HashDefinition(const std::string& column);

// The texts themselves. Thread-safe.
class KeptTexts {
 public:
  using Texts = std::map<std::string, std::shared_ptr<const std::string>, std::less<>>;  // by hash

  Texts All() const;

  // Keeps a text that was read, unless it is short. Forgets others for it if need be, the longest unused
  // first.
  void Keep(std::string_view hash, std::string_view text);

  // Keeps a text that was stored, whose hash is yet to be computed.
  void Keep(std::string_view text);

 private:
  mutable Mutex mutex_;
  Texts texts_ GUARDED_BY(mutex_);
  std::vector<std::string> order_ GUARDED_BY(mutex_);  // the hashes, the latest used last
  std::size_t bytes_ GUARDED_BY(mutex_) = 0;
};

}  // namespace db
