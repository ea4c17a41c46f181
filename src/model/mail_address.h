// One address as the headers of a mail carry it: "a@example.org" or "Name <a@example.org>".
#pragma once

#include "base/result.h"

struct MailAddress {
  std::string Name;
  std::string Address;

  static Result<MailAddress> Parse(std::string_view text);
};
