// The screen of the wizard that adds a client: what the draft holds, and buttons for each of its values.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

inline constexpr UnixMs Day = 86'400'000;

// `more` are the buttons of the current step, which stand below the wizard's own.
void ShowDraft(const Tools& tools, const Recipient& chat, const ClientDraft& draft, ButtonRows more = {});

// Shows a question in place of the draft.
void ShowWizardText(const Tools& tools, const Recipient& chat, const ClientDraft& draft, const Html& text);

// Shows the draft and that what was typed can't be used.
void ShowInvalidInput(const Tools& tools, const Recipient& chat, const ClientDraft& draft);

}  // namespace notify::telegram
