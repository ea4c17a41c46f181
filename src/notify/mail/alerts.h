// Alerts by mail.
#pragma once

#include "notify/alert.h"
#include "notify/mail/service.h"
#include "notify/translator.h"

namespace notify {

struct AlertMail {
  std::string Subject;  // plain text
  std::string Html;
};

AlertMail FormatAlertMail(const Alert& alert, const std::string& host, const Translator& text,
                          const TimeZone& zone = TimeZone());

class AlertMailer {
 public:
  AlertMailer(const store::Settings& settings, const web::Languages& languages, const EmailService& mail)
      : settings_(settings), languages_(languages), mail_(mail) {}

  // Tries once. Each recipient gets a mail of his own, as his server may take it later than others.
  Result<void> Send(const Context& context, const std::string& recipient, const Alert& alert) const;

 private:
  const store::Settings& settings_;
  const web::Languages& languages_;
  const EmailService& mail_;
};

}  // namespace notify
