/*
 * Turns an alert into one Discord card and posts it. The occasion of the alert picks title and
 * color from the first table. The second table fixes the order, labels and units of the facts, and
 * a fact that the alert doesn't carry is passed over. The card bears the alert's own time, not
 * that of sending, and the outcome of the send goes back to the caller.
 */
#include "notify/discord/service.h"
#include "notify/figures.h"

namespace notify {
namespace {

constexpr std::size_t longestFooter = 2048;

struct Form {
  Occasion About;
  const char* Title;
  notify::Color Color;
};

// Needs a row for every occasion, since cardOf dereferences the found row without a check for the
// end. The assertion below compares numbers alone: a second row for the same occasion would hide a
// missing one.
constexpr Form forms[] = {
    {Occasion::NodeUp, "discord.alerts.nodeUp", Color::Green},
    {Occasion::NodeDown, "discord.alerts.nodeDown", Color::Red},
    {Occasion::OutboundUp, "discord.alerts.outboundUp", Color::Green},
    {Occasion::OutboundDown, "discord.alerts.outboundDown", Color::Red},
    {Occasion::CoreCrash, "discord.alerts.xrayCrash", Color::Red},
    {Occasion::CpuHigh, "discord.alerts.cpuHigh", Color::Orange},
    {Occasion::MemoryHigh, "discord.alerts.memoryHigh", Color::Orange},
    {Occasion::Login, "discord.alerts.loginSuccess", Color::Green},
    {Occasion::FailedLogin, "discord.alerts.loginFailed", Color::Red},
    {Occasion::Disturbance, "discord.alerts.clientDisturbs", Color::Orange},
    {Occasion::Copy, "tgbot.messages.eventPanelCopy", Color::Orange},
};
static_assert(std::size(forms) == Occasions);

// What a card tells, from top to bottom.
constexpr struct {
  notify::Fact Fact;
  const char* Name;
  const char* Unit = "";
  bool Inline = true;
} fields[] = {
    {Fact::Node, "discord.fields.node"},
    {Fact::Outbound, "discord.fields.outbound"},
    {.Fact = Fact::Error, .Name = "discord.fields.error", .Inline = false},
    {Fact::Delay, "discord.fields.delay", "ms"},
    {Fact::Percent, "usage", "%"},
    {Fact::Threshold, "discord.fields.threshold", "%"},
    {Fact::Username, "username"},
    {Fact::Address, "IP"},  // not translated
    {.Fact = Fact::Reason, .Name = "discord.fields.reason", .Inline = false},
    {Fact::Time, "discord.fields.time"},
    {Fact::Source, "discord.fields.source"},
    {Fact::Client, "tgbot.screens.client"},
};
static_assert(std::size(fields) == KindsOfFacts);

// Returns a card without footer and time.
Embed cardOf(const Alert& alert, const Translator& text) {
  const Form& form = *std::ranges::find(forms, alert.About, &Form::About);
  Embed embed{.Title = text(form.Title), .Color = form.Color};
  // The order of the table, not that of the alert, decides the order on the card. The unit is
  // joined to the value without a space, so "93" with "%" reads "93%".
  for (const auto& field : fields)
    if (alert.Facts.contains(field.Fact))
      embed.Fields.push_back(
          CleanField(text(field.Name), ValueOf(alert, field.Fact) + field.Unit, field.Inline));
  return embed;
}

}  // namespace

Result<void> PostAlert(const Context& context, const DiscordService& discord, const Alert& alert) {
  Embed embed = cardOf(alert, discord.Texts());
  embed.Footer = TruncateUnits("korvo • " + HostName("unknown"), longestFooter);
  embed.Timestamp = EmbedTime(alert.Time);
  return discord.SendMessage(context, {.Embeds = {std::move(embed)}});
}

}  // namespace notify
