#include "notify/mail/alerts.h"

#include "base/encoding/encoding.h"
#include "notify/figures.h"
#include "notify/mail/message.h"

namespace notify {
namespace {

struct Form {
  Occasion About;
  const char* Title;
  const char* Status = nullptr;
  const char* Color = nullptr;
};

constexpr Form forms[] = {
    {Occasion::NodeUp, "tgbot.messages.eventNodeUp", "email.statusUp", "green"},
    {Occasion::NodeDown, "tgbot.messages.eventNodeDown", "email.statusDown", "red"},
    {Occasion::OutboundUp, "tgbot.messages.eventOutboundUp", "email.statusUp", "green"},
    {Occasion::OutboundDown, "tgbot.messages.eventOutboundDown", "email.statusDown", "red"},
    {Occasion::CoreCrash, "tgbot.messages.eventXrayCrash", "email.statusCrashed", "red"},
    {Occasion::CpuHigh, "tgbot.messages.cpuThreshold", "email.statusHigh", "orange"},
    {Occasion::MemoryHigh, "tgbot.messages.memoryThreshold", "email.statusHigh", "orange"},
    {Occasion::Login, "tgbot.messages.loginSuccess", "email.statusSuccess", "green"},
    {Occasion::FailedLogin, "tgbot.messages.loginFailed", "email.statusFailed", "red"},
    {Occasion::Disturbance, "tgbot.messages.eventClientDisturbs", "email.statusHigh", "orange"},
    {Occasion::Copy, "tgbot.messages.eventPanelCopy"},
};
static_assert(std::size(forms) == Occasions);

// The rows, from top to bottom. Facts without a label stand in the title or the foot.
constexpr std::pair<Fact, const char*> labels[] = {
    {Fact::Node, "email.labelNode"},
    {Fact::Outbound, "email.labelOutbound"},
    {Fact::Error, "email.labelError"},
    {Fact::Delay, "email.labelDelay"},
    {Fact::Reason, "email.labelReason"},
    {Fact::Username, "email.labelUsername"},
    {Fact::Address, "email.labelIP"},
    {Fact::Source, "email.labelSource"},
    {Fact::Client, nullptr},
    {Fact::Percent, nullptr},
    {Fact::Threshold, nullptr},
    {Fact::Time, nullptr},
};
static_assert(std::size(labels) == KindsOfFacts);

constexpr const char* document = R"(<html><body style="font-family:monospace;font-size:14px;color:#333">
<h2 style="color:#555;border-bottom:1px solid #ddd;padding-bottom:8px">📡 {}</h2>
{}
<p style="color:#999;font-size:12px;margin-top:20px">{}</p>
</body></html>)";

std::string titleOf(const Alert& alert, const char* id, const Translator& text) {
  return text(id, {{"Name", ValueOf(alert, Fact::Node)},
                   {"Tag", ValueOf(alert, Fact::Outbound)},
                   {"Client", ValueOf(alert, Fact::Client)},
                   {"Percent", ValueOf(alert, Fact::Percent)},
                   {"Threshold", ValueOf(alert, Fact::Threshold)}});
}

std::string htmlOf(Fact fact, const std::string& value) {
  if (fact == Fact::Username) return value;
  return EscapeHtml(value) + (fact == Fact::Delay ? "ms" : "");
}

}  // namespace

AlertMail FormatAlertMail(const Alert& alert, const std::string& host, const Translator& text,
                          const TimeZone& zone) {
  const Form& form = *std::ranges::find(forms, alert.About, &Form::About);
  const auto row = [&](const char* label, const std::string& html) {
    return fmt::format("<p><b>{}:</b> {}</p>", text(label), html);
  };
  std::string rows;
  if (form.Status)
    rows = row("email.labelStatus",
               fmt::format(R"(<span style="color:{}">{}</span>)", form.Color, text(form.Status)));
  for (const auto& [fact, label] : labels)
    if (label && alert.Facts.contains(fact)) rows += row(label, htmlOf(fact, ValueOf(alert, fact)));

  const std::string subject = WithoutLineBreaks(host + " " + titleOf(alert, form.Title, text));
  const std::string foot = text("tgbot.messages.time", {{"Time", FormatTime(alert.Time, zone)}});
  return {subject, fmt::format(fmt::runtime(document), EscapeHtml(subject), rows, foot)};
}

Result<void> AlertMailer::Send(const Context& context, const std::string& recipient,
                               const Alert& alert) const {
  const Translator text(languages_, settings_.Get<&AllSetting::TgLang>().value_or(""));
  const AlertMail mail =
      FormatAlertMail(alert, HostName(), text, settings_.GetTimeLocation().value_or(TimeZone()));
  return mail_.Send(context, {recipient}, mail.Subject, mail.Html);
}

}  // namespace notify
