// The inbounds as admins see them, and the way from an inbound to the links of its clients.
#pragma once

#include "notify/telegram/frame/tools.h"
#include "store/views/overview.h"

namespace notify::telegram {

// For "/inbound TEXT": the inbounds whose remark contains the text, each with the cards of its clients.
void FindInbounds(const Tools& tools, const Recipient& chat, const std::string& text);

void ShowInbounds(const Tools& tools, const Recipient& chat);

// Returns nullopt if there is no such inbound.
std::optional<store::InboundOverview> FindInbound(const Tools& tools, std::int64_t id);

// The inbound's lines in a message. `middle` stands between the traffic and the expiry.
Html DescribeInbound(const Texts& texts, const store::InboundOverview& inbound, const Html& middle = {});

std::vector<Action> InboundActions(const Tools& tools);

}  // namespace notify::telegram
