// Pieces of SQL with their values, and the search for what a user typed.
#pragma once

#include "db/expressions.h"
#include "db/ignoring_case.h"

namespace store {

// SQL that is put together from parts, each with the values of its placeholders.
struct Sql {
  std::string Text;
  std::vector<db::Value> Values;

  template <class... Args>
  Sql& Add(const std::string& text, const Args&... args) {
    Text += text;
    (Values.push_back(db::ToValue(args)), ...);
    return *this;
  }
  Sql& Add(const Sql& more) {
    Text += more.Text;
    Values.insert(Values.end(), more.Values.begin(), more.Values.end());
    return *this;
  }
};

// A condition without parentheses: one of the columns contains the text, whatever the letter case. The
// columns are SQL.
Sql ContainsText(const db::Handle& handle, const std::vector<std::string>& columns, const std::string& text);

// Like ContainsText, for names and other words: finds them also with letters that people take for each other,
// such as "é" for "e".
Sql ContainsWords(const db::Handle& handle, const std::vector<std::string>& columns,
                  const std::string& words);

// What to sort by so that a name that is the text comes first, then those that begin so. The name is SQL.
Sql BestMatchFirst(const db::Handle& handle, const std::string& name, const std::string& text);

}  // namespace store
