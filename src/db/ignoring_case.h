// Finds a text whatever the letter case, in all alphabets and with any locale of the server:
//
//   const db::IgnoringCase text(handle, "анна", db::IgnoringCase::Part);
//   handle.Query<std::string>("SELECT email FROM clients WHERE " + text.In("email"), text.Pattern)
//
// Alike is Part for what people search for: "jose" also finds "José", and the Arabic "علي" the Persian "علی".
// It is many times as slow as Part is for ASCII text.
#pragma once

#include "db/handle.h"

namespace db {

class IgnoringCase {
 public:
  enum Extent { Whole, Part, Alike };  // of the column
  IgnoringCase(const Handle& handle, std::string_view text, Extent extent);

  // Returns a condition with one placeholder, for the pattern.
  std::string In(const std::string& column) const { return opening_ + column + closing_; }

  std::string Pattern;

 private:
  std::string opening_;
  std::string closing_;
};

// A condition: the column holds more than ASCII. It is fast.
std::string HasWideLetters(const Handle& handle, const std::string& column);

// Returns the text with each letter as the plainest keyboard has it: "José" becomes "jose".
std::string PlainLetters(std::string_view text);

}  // namespace db
