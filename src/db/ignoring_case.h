// Finds a text whatever the letter case, in all alphabets and with any locale of the server:
//
//   const db::IgnoringCase text(handle, "анна", db::IgnoringCase::Part);
//   handle.Query<std::string>("SELECT email FROM clients WHERE " + text.In("email"), text.Pattern)
#pragma once

#include "db/handle.h"

namespace db {

class IgnoringCase {
 public:
  enum Extent { Whole, Part };  // of the column
  IgnoringCase(const Handle& handle, std::string_view text, Extent extent);

  // Returns a condition with one placeholder, for the pattern.
  std::string In(const std::string& column) const { return opening_ + column + closing_; }

  std::string Pattern;

 private:
  std::string opening_;
  std::string closing_;
};

}  // namespace db
