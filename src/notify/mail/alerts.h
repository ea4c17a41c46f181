// Mails the events that the operator wants to hear of. Subscribe HandleEvent to the event bus.
#pragma once

#include "base/rate_limiter.h"
#include "notify/alert.h"
#include "notify/mail/service.h"
#include "notify/translator.h"

namespace notify {

struct AlertMail {
  std::string Subject;  // plain text
  std::string Html;
};

AlertMail FormatAlertMail(const Alert& alert, UnixMs time, const std::string& host, const Translator& text,
                          const TimeZone& zone = TimeZone());

class EmailAlerts {
 public:
  EmailAlerts(const store::Settings& settings, const web::Languages& languages, const EmailService& mail,
              Clock clock)
      : settings_(settings),
        languages_(languages),
        mail_(mail),
        limiter_(std::chrono::minutes(1), std::move(clock)) {}

  // Returns once the mail is sent, which is tried only once; a failure goes to the log. Within a minute, only
  // the first event of each type and source counts, except for logins.
  void HandleEvent(const Context& context, const Event& event);

 private:
  const store::Settings& settings_;
  const web::Languages& languages_;
  const EmailService& mail_;
  RateLimiter limiter_;
};

}  // namespace notify
