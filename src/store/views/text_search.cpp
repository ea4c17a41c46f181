#include "store/views/text_search.h"

namespace store {

Sql ContainsText(const db::Handle& handle, const std::vector<std::string>& columns, const std::string& text) {
  const db::IgnoringCase alike(handle, text, db::IgnoringCase::Alike);
  const std::string plain = db::PlainLetters(text);
  const bool isAscii = std::ranges::all_of(plain, [](unsigned char c) { return c < 0x80; });
  const db::IgnoringCase plainly(handle, plain, db::IgnoringCase::Part);
  Sql any;
  for (const std::string& column : columns) {
    any.Add(any.Text.empty() ? "" : " OR ");
    // Few values have other letters than ASCII's, and only those need the slow search.
    if (isAscii)
      any.Add(plainly.In(column), plainly.Pattern).Add(" OR " + db::HasWideLetters(handle, column) + " AND ");
    any.Add(alike.In(column), alike.Pattern);
  }
  return any;
}

}  // namespace store
