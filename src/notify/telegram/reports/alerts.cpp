#include "notify/telegram/reports/alerts.h"

#include "base/logger.h"
#include "model/events.h"
#include "notify/figures.h"

namespace notify::telegram {
namespace {

const std::string unknownHost = "unknown";

struct Form {
  Occasion About;
  const char* Sign;
  const char* Text;
};

constexpr Form forms[] = {
    {Occasion::NodeUp, "🟢 ", "tgbot.messages.eventNodeUp"},
    {Occasion::NodeDown, "🔴 ", "tgbot.messages.eventNodeDown"},
    {Occasion::OutboundUp, "", "tgbot.messages.eventOutboundUp"},
    {Occasion::OutboundDown, "", "tgbot.messages.eventOutboundDown"},
    {Occasion::CoreCrash, "🔥 ", "tgbot.messages.eventXrayCrash"},
    {Occasion::CpuHigh, "🔴 ", "tgbot.messages.cpuThreshold"},
    {Occasion::MemoryHigh, "🔴 ", "tgbot.messages.memoryThreshold"},
    {Occasion::FailedLogin, "", "tgbot.messages.eventLoginFallback"},
};

Html formatLogin(const Texts& texts, const Alert& alert) {
  Html text =
      texts(alert.About == Occasion::Login ? "tgbot.messages.loginSuccess" : "tgbot.messages.loginFailed");
  text += texts("tgbot.messages.hostname", {{"Hostname", HostName(unknownHost)}});
  if (const std::string reason = ValueOf(alert, Fact::Reason); !reason.empty())
    text += texts("tgbot.messages.reason", {{"Reason", reason}});
  // The name is the only fact that comes escaped.
  const std::string name = PlainText(Html::FromMarkup(ValueOf(alert, Fact::Username)));
  return text + texts("tgbot.messages.username", {{"Username", name}}) +
         texts("tgbot.messages.ip", {{"IP", ValueOf(alert, Fact::Address)}}) +
         texts("tgbot.messages.time", {{"Time", ValueOf(alert, Fact::Time)}});
}

std::string kindOf(const Event& event) {
  std::string kind = event.Type + ":" + event.Source;
  if (const auto* login = std::any_cast<LoginEventData>(&event.Data)) kind += ":" + login->Status;
  return kind;
}

}  // namespace

Html FormatAlert(const Texts& texts, const Alert& alert) {
  if (alert.Facts.contains(Fact::Username)) return formatLogin(texts, alert);
  const auto value = [&](Fact fact) { return ValueOf(alert, fact); };
  const Form& form = *std::ranges::find(forms, alert.About, &Form::About);
  Html text = Bold("📡 " + HostName(unknownHost)) + Html("\n") + Html(form.Sign) +
              texts(form.Text, {{"Name", value(Fact::Node)},
                                {"Tag", value(Fact::Outbound)},
                                {"Percent", value(Fact::Percent)},
                                {"Threshold", value(Fact::Threshold)},
                                {"Source", value(Fact::Source)}});
  if (const std::string error = value(Fact::Error); !error.empty())
    text += Html("\n") + texts(alert.About == Occasion::CoreCrash ? "tgbot.messages.eventXrayCrashError"
                                                                  : "tgbot.messages.eventErrorDetail",
                               {{"Error", error}});
  if (const std::string delay = value(Fact::Delay); !delay.empty())
    text += Html("\n") + texts("tgbot.messages.eventDelayDetail", {{"Delay", delay}});
  return text;
}

void PostEvent(const NewsTools& tools, const Event& event) {
  const EventFilter filter = ReadEventFilter(tools.Panel.Settings, Channel::Telegram);
  if (!Reports(filter, event.Type)) return;
  const auto alert = AlertOf(event, filter);
  if (!alert) return;
  const Html text = FormatAlert(tools.Texts, *alert);
  // Others may wait behind what strangers have caused.
  const Patience patience = event.IsByStranger ? Patience::Admin : Patience::News;
  for (const std::int64_t chat : tools.Admins.Ids) {
    auto notify = [&messenger = tools.Messenger, to = Recipient{chat, patience}, kind = kindOf(event), text] {
      messenger.LiveNotice(to, kind, text);
    };
    // The log has each failed login already.
    if (event.IsByStranger) tools.Alerts.PostMinor(chat, std::move(notify));
    else if (!tools.Alerts.Post(chat, std::move(notify)))
      logger::Warning("telegram: too many events wait for chat {}, dropped {}", chat, event.Type);
  }
}

}  // namespace notify::telegram
