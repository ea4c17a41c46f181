// Where the two engines say the same thing differently. Everything else is one SQL text.
#pragma once

#include <string>

#include "db/handle.h"

namespace db {

inline constexpr std::int64_t LargestCounter = 9'000'000'000'000'000'000;

// Adds one bound value to a counter, never beyond the largest that a counter may have.
std::string ClampedAddExpr(const Handle& handle, const std::string& column);
std::string GreatestExpr(const Handle& handle, const std::string& a, const std::string& b);

// The sum of two counters, for comparing and sorting. It can't overflow, but may be a floating-point number.
std::string WideSumExpr(const Handle& handle, const std::string& a, const std::string& b);

// A condition: the column contains one bound string, byte for byte.
std::string Contains(const Handle& handle, const std::string& column);

// A condition: the column matches one bound LIKE pattern, whatever the column's letter case. The pattern must
// be in lower case; its escape character is the backslash. SQLite folds only ASCII letters.
std::string LikeIgnoringCase(const Handle& handle, const std::string& column);

// A member of a JSON expression as text.
std::string JSONFieldText(const Handle& handle, const std::string& expression, const std::string& member);

// "FROM inbounds, ..." with a row `client` for each client object in their settings; its JSON is
// `client.value`. Settings without a list of clients count as empty. (On PostgreSQL a text that isn't JSON at
// all still fails the query.)
std::string JSONClientsFromInbound(const Handle& handle);

// "column IN ?" with one bound list, however long:
//   handle.Execute("DELETE FROM clients WHERE " + db::In(handle, "email"), db::List(emails))
std::string In(const Handle& handle, const std::string& column);
std::string InNumbers(const Handle& handle, const std::string& column);
std::string InIgnoringCase(const Handle& handle, const std::string& column);
std::string List(const std::vector<std::string>& values);
std::string List(const std::vector<std::int64_t>& values);

// A table "given" made of one bound JSON list of rows. Each holds a text, then numbers or nulls:
//   handle.Execute("UPDATE clients SET total_gb = given.total FROM " + db::Given(handle, "email", {"total"})
//   +
//                  " WHERE clients.email = given.email", R"([["ann", 5], ["bob", 7]])")
std::string Given(const Handle& handle, const std::string& text, const std::vector<std::string>& numbers);

// Ends a query whose rows nobody else may change until the transaction ends. SQLite's transactions give that
// for all rows.
std::string ForUpdate(const Handle& handle);

// Takes the advisory lock of this name until the transaction ends, waiting for any other transaction or
// process that holds it. Does nothing on SQLite, whose write transactions exclude each other anyway.
Result<void> AdvisoryLock(Handle& transaction, const std::string& name);

// Like AdvisoryLock without a key, but with a separate lock for each key.
Result<void> AdvisoryLock(Handle& transaction, const std::string& name, const std::string& key);

// Whether a text column accepts these bytes. PostgreSQL refuses zero bytes and invalid UTF-8.
bool CanStoreText(const Handle& handle, std::string_view text);

// A part of a transaction that may fail without ending the whole of it. Every failure that is only logged
// goes through it: on PostgreSQL nothing after a failed statement would be stored.
Result<void> Savepoint(Handle& transaction, const std::function<Result<void>()>& work);

}  // namespace db
