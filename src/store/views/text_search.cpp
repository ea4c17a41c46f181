#include "store/views/text_search.h"

namespace store {

Sql ContainsText(const db::Handle& handle, const std::vector<std::string>& columns, const std::string& text) {
  const db::IgnoringCase part(handle, text, db::IgnoringCase::Part);
  Sql any;
  for (const std::string& column : columns)
    any.Add(any.Text.empty() ? "" : " OR ").Add(part.In(column), part.Pattern);
  return any;
}

}  // namespace store
