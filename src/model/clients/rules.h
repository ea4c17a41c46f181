// Validates and normalizes the fields of a client before it is stored.
#pragma once

#include "model/clients/client.h"

inline constexpr UnixMs LatestExpiry = 253'402'387'200'000;  // the year 9999 has ended in all time zones

// Validates the email, subscription id, expiry, renewal and traffic reset of a new or changed client. Returns
// the first error. An email, a subscription id and an expiry that `stored` has too may stay as they are,
// since clients also come with inbounds, whose entries are not validated.
Result<void> ValidateClientFields(const Client& client, const Client& stored = {});

// Checks the expiry that a caller sets for a client, an inbound or a link. Fails for one that is surely meant
// in seconds, as in milliseconds it would lie in early 1970. The expiry that is `stored` already passes.
Result<void> CheckGivenEnd(UnixMs end, UnixMs stored);

// Checks the quota that a caller sets for a client or an inbound under this key. Fails for a negative one,
// which would be none, unless it is `stored` already.
Result<void> CheckGivenQuota(const char* key, std::int64_t bytes, std::int64_t stored);

// Calls both for a client.
Result<void> CheckGivenLimits(const Client& client, const Client& stored = {});

// Validates only the renewal rule: ResetDay and ResetWeekday must be in range, and a weekly renewal excludes
// the other kinds.
Result<void> ValidateClientRenewal(const Client& client);

// Fails if the limit on renewals is negative.
Result<void> ValidateClientResetMax(std::int64_t resetMax);

// Turns an empty mode into "never" and clamps the day, which would hide a wrong one from
// ValidateClientFields.
void NormalizeClientTrafficReset(Client& client);

// Clamps the day to the range 1 to 31.
std::int64_t NormalizeTrafficResetDay(std::int64_t day);

// WireGuard allows seconds, AmneziaWG also a range. Other protocols accept any keep-alive.
Result<void> ValidateClientKeepAlive(std::string_view protocol, const Client& client);

// Calls ValidateClientKeepAlive for each client. The error names the first client that fails.
Result<void> ValidateClientsKeepAlive(std::string_view protocol, const std::vector<Client>& clients);

// Like ValidateClientKeepAlive, but accepts an out-of-range number, as earlier versions did, if the same
// client already has it in `existing`. `email` is the stored email of a client that is being renamed, or "".
Result<void> ValidateClientKeepAliveAgainstExisting(std::string_view protocol,
                                                    const std::vector<Client>& existing,
                                                    std::string_view email, const Client& client);

// Calls ValidateClientKeepAliveAgainstExisting for each client. The error names the first client that fails.
Result<void> ValidateClientsKeepAliveAgainstExisting(std::string_view protocol,
                                                     const std::vector<Client>& clients,
                                                     const std::vector<Client>& existing);
