// The parameters of a share link that describe the inbound's transport.
#pragma once

#include "subscription/collect/inbound_view.h"
#include "subscription/links/syntax.h"

namespace subscription {

// Returns the parameters for links in the form of a URL, with "type" and the masks.
LinkParams ShareNetworkParams(const InboundView& inbound);

// The members of a VMess link.
struct VmessMembers {
  LinkParams Texts;
  json::object Others;  // which no endpoint overrides
};

// Returns the members for a VMess link, with "net", "type" and the masks.
VmessMembers VmessNetworkMembers(const InboundView& inbound);

}  // namespace subscription
