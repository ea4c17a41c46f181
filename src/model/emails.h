// A client is identified by its email. Emails are compared in these three ways and no other:
//
//   exactly       entries, traffic rows, tombstones                  in SQL: email = ?
//   trimmed       rows of the directory, whose emails are trimmed    Trim, then compare exactly
//   case-folded   to check whether an email is already in use        FoldedEmail; in SQL store::FoldedEmailIn
#pragma once

#include <string>
#include <string_view>
#include <vector>

// Returns the email trimmed and in lower case, non-ASCII letters included.
std::string FoldedEmail(std::string_view email);

// Whether the emails are equal after FoldedEmail.
bool SamePerson(std::string_view a, std::string_view b);

// Trims the emails and removes empty ones and exact duplicates, keeping the order.
std::vector<std::string> TrimmedUniqueEmails(const std::vector<std::string>& emails);
