// The SQL that SQLite and PostgreSQL spell differently. The functions that return a string return a fragment
// for the handle's engine; their arguments are SQL, never values from outside.
#pragma once

#include <string>

#include "db/handle.h"

namespace db {

// The limit of byte counters, a little below the largest 64-bit integer.
inline constexpr std::int64_t LargestCounter = 9'000'000'000'000'000'000;

// The greater of two integers.
std::string GreatestExpr(const Handle& handle, const std::string& a, const std::string& b);

// The sum of two counters, for comparing and sorting. It can't overflow, but may be a floating-point number.
std::string WideSumExpr(const Handle& handle, const std::string& a, const std::string& b);

// A query that counts the rows of another one by kind, and names the first `most` of each kind. `select` has
// the columns id, kind and name. Each row of the result is a kind, a name, and how many rows it stands for.
// Add these numbers up; the names of a kind are in the order of the ids, and there may be more than `most`.
// Kind 0 is for rows that don't matter, which may be missing.
std::string FirstOfKinds(const Handle& handle, const std::string& select, std::int64_t most);

// The values of an integer column in all rows of a group, in any order and separated by commas.
std::string JoinedExpr(const Handle& handle, const std::string& column);

// A condition: the column contains one bound string, byte for byte.
std::string Contains(const Handle& handle, const std::string& column);

// A field of a JSON object, as text.
std::string JSONFieldText(const Handle& handle, const std::string& expression, const std::string& member);

// A FROM clause that joins each inbound with its entries; `client.value` is the JSON of an entry. Settings
// without a list of clients count as empty. On PostgreSQL, settings that aren't JSON at all fail the query.
std::string JSONClientsFromInbound(const Handle& handle);

// A condition: the column is one of a list of strings. The list, however long, is one bound value:
//   handle.Execute("DELETE FROM clients WHERE " + db::In(handle, "email"), db::List(emails))
// PostgreSQL needs an index to find the rows of a long list. Where there is none, or an OR with a condition
// that has none, it compares each row with the whole list.
std::string In(const Handle& handle, const std::string& column);

// Like In, for a list of integers.
std::string InNumbers(const Handle& handle, const std::string& column);

// Like In, but compares both sides in lower case. SQLite folds only ASCII letters.
std::string InIgnoringCase(const Handle& handle, const std::string& column);

// Returns the value to bind for In, InNumbers or InIgnoringCase.
std::string List(const std::vector<std::string>& values);
std::string List(const std::vector<std::int64_t>& values);

// A table named "given", made from one bound JSON array of rows. Each row holds a string, which becomes the
// column `text`, and then integers or nulls, which become the columns `numbers`:
//   const std::string given = db::Given(handle, "email", {"total"});
//   handle.Execute("UPDATE clients SET total_gb = given.total FROM " + given +
//                      " WHERE clients.email = given.email",
//                  R"([["ann", 5], ["bob", 7]])");
std::string Given(const Handle& handle, const std::string& text, const std::vector<std::string>& numbers);

// The suffix of a SELECT that locks its rows until the transaction ends. Empty on SQLite, where a write
// transaction locks the whole database.
std::string ForUpdate(const Handle& handle);

// Takes the advisory lock of this name until the transaction ends, waiting for any other transaction or
// process that holds it. Does nothing on SQLite, whose write transactions exclude each other anyway.
Result<void> AdvisoryLock(Handle& transaction, const std::string& name);

// Like AdvisoryLock without a key, but with a separate lock for each key.
Result<void> AdvisoryLock(Handle& transaction, const std::string& name, const std::string& key);

// Whether a text column accepts these bytes. PostgreSQL refuses zero bytes and invalid UTF-8.
bool CanStoreText(const Handle& handle, std::string_view text);

// Runs `work` and, if it fails, rolls back only its changes and returns its error. Use it wherever a
// transaction continues after a failed statement: PostgreSQL would otherwise abort the whole transaction.
Result<void> Savepoint(Handle& transaction, const std::function<Result<void>()>& work);

}  // namespace db
