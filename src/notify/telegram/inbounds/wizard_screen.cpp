/*
 * Draws the wizard's single screen from a draft, which it only reads. The three public functions
 * differ in the text and in the rows they add, and all end in showScreen, which puts the draft's
 * own buttons first and marks the screen as the wizard's. StartWizard looks for that mark to tell
 * whether a draft is being edited. Each button's data must match a code for which the wizard has a
 * step.
 */
#include "notify/telegram/inbounds/wizard_screen.h"

#include "notify/figures.h"
#include "notify/telegram/clients/client_card.h"
#include "store/views/overview.h"

namespace notify::telegram {
namespace {

std::string orDash(const std::string& text) { return text.empty() ? "—" : text; }

std::string namesOf(const Tools& tools, const std::vector<std::int64_t>& ids) {
  // If the remarks can't be read, the names are made from an empty map, and the card appears
  // nonetheless.
  const auto remarks = store::GetInboundRemarks(tools.Database);
  return DescribeInbounds(remarks ? *remarks : std::unordered_map<std::int64_t, std::string>(), ids);
}

Html describeDraft(const Tools& tools, const ClientDraft& draft) {
  const Texts& texts = tools.Texts;
  const std::string unlimited = texts.Plain("tgbot.unlimited");
  // For values made here, a number or the word for unlimited. Typed values go into the texts as
  // parameters instead.
  const auto line = [&](std::string_view label, const std::string& value) {
    return Html(fmt::format("{}: {}\r\n", texts.Plain(label), value));
  };
  // The draft holds the days as a negative duration, so dividing by -Day gives them back: -30 *
  // Day becomes 30. For 0 this text isn't used.
  const std::string days = fmt::format("{} {}", draft.ExpiryTime / -Day, texts.Plain("tgbot.days"));
  // 0 means unlimited for the traffic, the expiry and the addresses alike. The expiry then takes
  // another text, because "expireIn" needs a time.
  return texts("tgbot.messages.email", {{"Email", draft.Email}}) +
         InboundsLine(texts, orDash(namesOf(tools, draft.InboundIds))) +
         line("tgbot.buttons.limitTraffic", draft.TotalBytes ? FormatAmount(draft.TotalBytes) : unlimited) +
         (draft.ExpiryTime ? texts("tgbot.messages.expireIn", {{"Time", days}})
                           : texts("tgbot.messages.expire", {{"Time", unlimited}})) +
         line("tgbot.buttons.ipLimit", draft.LimitIp ? std::to_string(draft.LimitIp) : unlimited) +
         texts("tgbot.messages.TGUser", {{"TelegramID", orDash(draft.TelegramId)}}) +
         texts("tgbot.messages.comment", {{"Comment", orDash(draft.Comment)}});
}

ButtonRows buttonsOf(const Texts& texts, const ClientDraft& draft) {
  const auto button = [&](const char* id, const char* data) { return texts.MakeButton(id, data); };
  // The label counts the chosen inbounds, so it is built for each draft. Without an argument its
  // code opens the first page.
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
  // What a step adds, such as a keypad or the list of inbounds, comes below the buttons of the
  // card, which stay usable meanwhile.
  std::ranges::move(more, std::back_inserter(rows));
  tools.Screens.Show(chat, {.Kind = ScreenKind::Wizard, .Text = std::move(text), .Rows = std::move(rows)});
}

// Its code only redraws the card, so the value asked for remains what it was.
ButtonRows keepButton(const Texts& texts) {
  return {{texts.MakeButton("tgbot.buttons.use_default", "add_client_default_info")}};
}

}  // namespace

void ShowDraft(const Tools& tools, const Recipient& chat, const ClientDraft& draft, ButtonRows more) {
  showScreen(tools, chat, draft, describeDraft(tools, draft), std::move(more));
}

// The question takes the place of the card's text, and the buttons stay.
void ShowWizardText(const Tools& tools, const Recipient& chat, const ClientDraft& draft, const Html& text) {
  showScreen(tools, chat, draft, text, keepButton(tools.Texts));
}

void ShowInvalidInput(const Tools& tools, const Recipient& chat, const ClientDraft& draft) {
  // The whole card is shown with the complaint, so a refused email can be seen as it was typed.
  // The other values are those from before.
  const Html text =
      describeDraft(tools, draft) + Html("\r\n") + tools.Texts("tgbot.messages.incorrect_input");
  showScreen(tools, chat, draft, text, keepButton(tools.Texts));
}

}  // namespace notify::telegram
