/*
 * Trims, folds and compares emails; SamePerson tries the exact comparison first, which spares it
 * folding both.
 */
#include "model/emails.h"

#include "base/text/text.h"
#include "base/text/unicode.h"

std::string FoldedEmail(std::string_view email) { return LowerUnicode(Trim(email)); }

bool SamePerson(std::string_view a, std::string_view b) { return a == b || FoldedEmail(a) == FoldedEmail(b); }

std::vector<std::string> TrimmedUniqueEmails(const std::vector<std::string>& emails) {
  std::vector<std::string> kept;
  std::unordered_set<std::string> seen;
  for (const std::string& given : emails) {
    std::string email = Trim(given);
    // Case still counts here: " a@x", "a@x" and "A@x" give "a@x" and "A@x".
    if (!email.empty() && seen.insert(email).second) kept.push_back(std::move(email));
  }
  return kept;
}
