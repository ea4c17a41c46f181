/*
 * Builds search conditions as SQL text whose values are appended in step with it, so that pieces
 * can be joined without their placeholders getting out of order.
 */
#include "store/views/text_search.h"

#include "base/text/unicode.h"

namespace store {

Sql ContainsText(const db::Handle& handle, const std::vector<std::string>& columns, const std::string& text) {
  const db::IgnoringCase part(handle, text, db::IgnoringCase::Part);
  Sql any;
  for (const std::string& column : columns)
    any.Add(any.Text.empty() ? "" : " OR ").Add(part.In(column), part.Pattern);
  return any;
}

Sql ContainsWords(const db::Handle& handle, const std::vector<std::string>& columns,
                  const std::string& words) {
  const db::IgnoringCase alike(handle, words, db::IgnoringCase::Alike);
  const std::string plain = db::PlainLetters(words);
  const bool isAscii = std::ranges::all_of(plain, [](unsigned char c) { return c < 0x80; });
  // Few values have other letters than ASCII's, and only those need the slow search.
  Sql any = isAscii ? ContainsText(handle, columns, plain) : Sql();
  for (const std::string& column : columns) {
    any.Add(any.Text.empty() ? "" : " OR ");
    // AND binds tighter than OR, so the check for wide letters guards only its own column's slow
    // comparison.
    if (isAscii) any.Add(db::HasWideLetters(handle, column) + " AND ");
    any.Add(alike.In(column), alike.Pattern);
  }
  return any;
}

// For the text "ann", the name "Ann" sorts as 0, "Anna" as 1 and "Joanna" as 2, since only the
// first three characters of a name are compared.
Sql BestMatchFirst(const db::Handle& handle, const std::string& name, const std::string& text) {
  const std::int64_t length = CountCharacters(text);
  return Sql()
      .Add("CASE WHEN ")
      .Add(ContainsWords(handle, {fmt::format("SUBSTR({}, 1, {})", name, length)}, text))
      .Add(fmt::format(" THEN CASE WHEN LENGTH({}) = {} THEN 0 ELSE 1 END ELSE 2 END", name, length));
}

}  // namespace store
