// An address as it appears in mail headers: "a@example.org" or "Name <a@example.org>".
#pragma once

#include "base/result.h"

struct MailAddress {
  std::string Name;  // unquoted; "" if there is none
  std::string Address;

  // Fails unless the text is exactly one address. Control characters, which could inject headers, are
  // rejected.
  static Result<MailAddress> Parse(std::string_view text);
};
