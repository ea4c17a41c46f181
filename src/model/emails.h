// A client is identified by its email. Emails are compared in these three ways and no other:
//
//   exactly       entries, traffic rows, tombstones                  in SQL: email = ?
//   trimmed       rows of the directory, whose emails are trimmed    Trim, then compare exactly
//   case-folded   to check whether an email is already in use        FoldedEmail; in SQL store::FoldedEmailIn
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

// Returns the email trimmed and in lower case, non-ASCII letters included.
std::string FoldedEmail(std::string_view email);

// Returns the folded emails of a list. `emailOf` is a function or a member that gives an element's email.
//
//   FoldedEmails(clients, &Client::Email)
template <class List, class Projection = std::identity>
std::unordered_set<std::string> FoldedEmails(const List& list, Projection emailOf = {}) {
  std::unordered_set<std::string> folded;
  for (const auto& element : list) folded.insert(FoldedEmail(std::invoke(emailOf, element)));
  return folded;
}

// Whether the emails are equal after FoldedEmail.
bool SamePerson(std::string_view a, std::string_view b);

// Trims the emails and removes empty ones and exact duplicates, keeping the order.
std::vector<std::string> TrimmedUniqueEmails(const std::vector<std::string>& emails);
