// Which changes with a key of their own have been made, so that a repeated request is known even if the panel
// has ended since. They are remembered for a day, by digests that reveal nothing.
#pragma once

#include "store/writer.h"

namespace store {

// The digests of a key and of the request that came with it.
struct Receipt {
  std::string Key;
  std::string Request;
};

// Returns the request whose change was made with the key, or "" if there is none.
Result<std::string> FindMade(db::Handle& handle, const std::string& key, UnixMs now);

// Says that this write makes the change.
Result<void> NoteMade(Write& write, const Receipt& receipt);

// A write that turns out to change nothing may end with this failure, so that no receipt stays: it would tell
// whoever repeats the request that he has got what he asked for.
inline constexpr ErrorKind NothingMade;

// For a change that was refused after all.
Result<void> ForgetMade(Write& write, const Receipt& receipt);

}  // namespace store
