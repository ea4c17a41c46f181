// Rules about the stream settings of an inbound or outbound: its transport, its security and what both allow.
//
// They work on the parsed document. One that is no object has no members and breaks no rule.
#pragma once

#include "base/json.h"

// Whether the clients of an inbound may use a TLS flow (Vision).
bool InboundCanEnableTlsFlow(std::string_view protocol, const json::value& stream,
                             const json::value& settings);
bool StreamSupportsFallbacks(const json::value& stream);
bool VlessEncryptionEnabled(const json::value& settings);

// The core's name of a flow: it knows "xtls-rprx-vision" alone.
std::string_view CoreFlow(std::string_view flow);

// Whether a listener expects the PROXY protocol.
bool AcceptsProxyProtocol(const json::value& stream);

// XDRIVE carries connections through shared storage, and only encrypted VLESS.
Result<void> ValidateXDriveInbound(std::string_view protocol, const json::value& settings,
                                   const json::value& stream);
Result<void> ValidateXDriveStorage(const json::value& stream);

// Two members of "xhttpSettings" have new names.
bool LiftXhttpSessionIDKeys(json::object& stream);
