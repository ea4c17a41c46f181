// Clients are named by their emails, which are compared in three ways. Use no other:
//
//   exactly, as written     entries of inbound settings, traffic rows, tombstones     SQL: email = ?
//   without blanks around   rows of the directory, which keep emails trimmed          Trim, then as above
//   as the same person      whether somebody else uses an email already               FoldedEmail, and in SQL
//                                                                                     store::FoldedEmailIn
#pragma once

#include <string>
#include <string_view>
#include <vector>

std::string FoldedEmail(std::string_view email);  // trimmed and in lower case
bool SamePerson(std::string_view a, std::string_view b);

// The list that somebody sent: trimmed, without empty ones, each once, in its order.
std::vector<std::string> TrimmedUniqueEmails(const std::vector<std::string>& emails);
