#include "notify/telegram/inbounds/wizard_screen.h"

#include "base/text/text.h"
#include "notify/telegram/clients/client_card.h"
#include "store/views/overview.h"

namespace notify::telegram {
namespace {

std::string orDash(const std::string& text) { return text.empty() ? "—" : text; }

std::string expiryOf(const Texts& texts, UnixMs expiry, UnixMs now) {
  if (expiry == 0) return texts.Plain("tgbot.unlimited");
  if (expiry < 0) return fmt::format("{} {}", -expiry / Day, texts.Plain("tgbot.days"));
  if (expiry - now > 2 * Day) return texts.Time(expiry);
  return fmt::format("{} {}", (expiry - now) / Hour, texts.Plain("tgbot.hours"));
}

std::string namesOf(const Tools& tools, const std::vector<std::int64_t>& ids) {
  const auto remarks = store::GetInboundRemarks(tools.Database);
  return DescribeInbounds(remarks ? *remarks : std::unordered_map<std::int64_t, std::string>(), ids);
}

// The card is not translated, but its buttons are.
Html describeDraft(const Tools& tools, const ClientDraft& draft) {
  const std::string unlimited = "♾️ Unlimited(Reset)";
  const auto line = [](const char* name, const Html& value) { return Html(name) + value + Html("\r\n"); };
  return Html("📝 ") + Bold("New client draft") + Html("\r\n") + line("📧 Email: ", Code(draft.Email)) +
         line("🔗 Attached: ", Html(orDash(namesOf(tools, draft.InboundIds)))) +
         line("📊 Traffic: ", Html(draft.TotalBytes > 0 ? FormatTraffic(draft.TotalBytes) : unlimited)) +
         line("📅 Expire: ", Html(expiryOf(tools.Texts, draft.ExpiryTime, tools.Now()))) +
         line("🔢 IP limit: ", Html(draft.LimitIp > 0 ? std::to_string(draft.LimitIp) : unlimited)) +
         line("👤 TG user: ", Html(orDash(draft.TelegramId))) +
         line("💬 Comment: ", Html(orDash(draft.Comment)));
}

ButtonRows buttonsOf(const Texts& texts, const ClientDraft& draft) {
  const auto button = [&](const char* id, const char* data) { return texts.MakeButton(id, data); };
  const Button attach{.Label = texts.Plain("tgbot.buttons.attachInbound",
                                           {{"Count", std::to_string(draft.InboundIds.size())}}),
                      .Data = "add_client_attach_more"};
  return {{button("tgbot.buttons.change_email", "add_client_ch_default_email"),
           button("tgbot.buttons.change_comment", "add_client_ch_default_comment")},
          {button("tgbot.buttons.limitTraffic", "add_client_ch_default_traffic"),
           button("tgbot.buttons.resetExpire", "add_client_ch_default_exp")},
          {button("tgbot.buttons.ipLimit", "add_client_ch_default_ip_limit"),
           button("tgbot.buttons.setTGUser", "add_client_ch_default_tg_id")},
          {attach},
          {button("tgbot.buttons.submitDisable", "add_client_submit_disable"),
           button("tgbot.buttons.submitEnable", "add_client_submit_enable")},
          {button("tgbot.buttons.cancel", "add_client_cancel")}};
}

void showScreen(const Tools& tools, const Recipient& chat, const ClientDraft& draft, Html text,
                ButtonRows more) {
  ButtonRows rows = buttonsOf(tools.Texts, draft);
  std::ranges::move(more, std::back_inserter(rows));
  tools.Screens.Show(chat, {.Kind = ScreenKind::Wizard, .Text = std::move(text), .Rows = std::move(rows)});
}

ButtonRows keepButton(const Texts& texts) {
  return {{texts.MakeButton("tgbot.buttons.use_default", "add_client_default_info")}};
}

}  // namespace

void ShowDraft(const Tools& tools, const Recipient& chat, const ClientDraft& draft, ButtonRows more) {
  showScreen(tools, chat, draft, describeDraft(tools, draft), std::move(more));
}

void ShowWizardText(const Tools& tools, const Recipient& chat, const ClientDraft& draft, const Html& text) {
  showScreen(tools, chat, draft, text, keepButton(tools.Texts));
}

void ShowInvalidInput(const Tools& tools, const Recipient& chat, const ClientDraft& draft) {
  const Html text =
      describeDraft(tools, draft) + Html("\r\n") + tools.Texts("tgbot.messages.incorrect_input");
  showScreen(tools, chat, draft, text, keepButton(tools.Texts));
}

}  // namespace notify::telegram
