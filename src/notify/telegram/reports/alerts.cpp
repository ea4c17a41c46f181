#include "base/time/time.h"
#include "notify/figures.h"
#include "notify/telegram/reports/reports.h"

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
    {Occasion::Login, "", "tgbot.messages.loginSuccess"},
    {Occasion::FailedLogin, "", "tgbot.messages.eventLoginFallback"},
    {Occasion::Disturbance, "🟠 ", "tgbot.messages.eventClientDisturbs"},
    {Occasion::Copy, "🟠 ", "tgbot.messages.eventPanelCopy"},
};
static_assert(std::size(forms) == Occasions);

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

}  // namespace

Html FormatAlert(const Texts& texts, const Alert& alert) {
  if (alert.Facts.contains(Fact::Username)) return formatLogin(texts, alert);
  const auto value = [&](Fact fact) { return ValueOf(alert, fact); };
  const Form& form = *std::ranges::find(forms, alert.About, &Form::About);
  Html text = Bold("📡 " + HostName(unknownHost)) + Html("\n") + Html(form.Sign) +
              texts(form.Text, {{"Name", value(Fact::Node)},
                                {"Tag", value(Fact::Outbound)},
                                {"Client", value(Fact::Client)},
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

Result<void> PostAlert(const Basics& basics, std::int64_t chat, const Alert& alert) {
  Html text = FormatAlert(basics.Texts, alert);
  const bool isLate = !IsRecent(basics.Now(), alert.Time, std::chrono::minutes(2));
  if (isLate && !alert.Facts.contains(Fact::Time))
    text += Html("\n") + basics.Texts("tgbot.messages.time", {{"Time", basics.Texts.Time(alert.Time)}});
  return basics.Messenger.LiveNotice({chat, Patience::News}, KindOf(alert), text);
}

}  // namespace notify::telegram
