// Why a client or an inbound is off that its operator has left on: the charge has switched it off for its
// limits. It goes on by itself as soon as these allow it. Whoever the operator has switched off has no such
// reason.
#pragma once

inline constexpr const char* EndedByQuota = "quota";
inline constexpr const char* EndedByExpiry = "expiry";
