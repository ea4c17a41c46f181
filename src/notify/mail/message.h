// An HTML mail as the text that SMTP carries: its headers and its body.
#pragma once

#include "base/time/time_zone.h"
#include "model/mail_address.h"

namespace notify {

struct Letter {
  MailAddress From;
  std::vector<std::string> To;
  std::string Subject;  // may hold any character
  std::string Html;
};

// Each call draws a new Message-ID. No line break of a name, an address or the subject can begin a header.
std::string BuildMessage(const Letter& letter, UnixMs now, const TimeZone& zone);

std::string WithoutLineBreaks(std::string text);

}  // namespace notify
