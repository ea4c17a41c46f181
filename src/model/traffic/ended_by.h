// Why the charge has switched off a client or an inbound. It goes on by itself as soon as its limits allow
// it. Whoever the operator has switched off has no such reason.
#pragma once

inline constexpr const char* EndedByQuota = "quota";
inline constexpr const char* EndedByExpiry = "expiry";
