/*
 * Checks the fields of clients and reports the first violation, mostly with the JSON key and the
 * rule that it breaks. ValidateClientFields combines the checks of texts, expiry, renewal and
 * traffic reset, while the CheckGiven functions judge values as a caller sets them and the
 * keep-alive checks depend on the protocol. Several functions also take what is stored and let an
 * unchanged value pass, so that an old entry can still be edited. Only the Normalize functions
 * change anything.
 */
#include "model/clients/rules.h"

#include "base/text/text.h"
#include "base/text/unicode.h"
#include "model/emails.h"
#include "model/traffic/reset_periods.h"

namespace {

// Takes one whole character, which must not be empty. The cast matters where char is signed: a
// byte from 0x80 up would be negative there and pass for a control character.
bool isForbidden(std::string_view character) {
  const auto byte = static_cast<unsigned char>(character[0]);
  if (character.size() == 1) return byte <= ' ' || byte == 0x7F || byte == '/' || byte == '\\';
  return Trim(character).empty();  // Unicode white space
}

// Emails and subscription ids become parts of URLs.
bool hasForbiddenClientChar(std::string_view text) {
  // TakeCharacter removes the character it returns from the front of the text, which is what ends
  // the loop.
  while (!text.empty())
    if (isForbidden(TakeCharacter(text))) return true;
  return false;
}

Result<void> validateText(std::string_view name, const std::string& text, const std::string& stored) {
  // Only the whole text counts: ".." is refused, but "a..b" is not.
  const bool isFolder = text == "." || text == "..";  // browsers take these out of URLs
  const bool isPattern = text.starts_with("regexp:");  // to rules that name him
  if (text != stored && (isFolder || isPattern || hasForbiddenClientChar(text)))
    return FailAt({std::string(name), "format"}, "client {} contains an invalid character: {}\n", name, text);
  return {};
}

// Both ends are allowed, and 0 stands for no day. With a last day of 31, 32 fails as "max" with
// 31, and -1 fails as "min" with 0.
Result<void> validateDay(std::string_view name, std::int64_t day, std::int64_t last) {
  if (day < 0 || day > last)
    return FailAt({std::string(name), day < 0 ? "min" : "max", std::to_string(day < 0 ? 0 : last)},
                  "client {} must be between 0 and {}, got: {}\n", name, last, day);
  return {};
}

// Whether the text is an integer without a plus sign or leading zeros.
bool isPlainNumber(const std::string& text) {
  // Compares the text with the number printed again: "25" comes back the same, but "025" comes
  // back as "25" and is refused.
  const auto number = ParseInteger(text);
  return number && std::to_string(*number) == text;
}

// Stops at the first client that fails and puts his email in front of the error, as the check
// itself may not name him.
template <class Check>
Result<void> checkAll(const std::vector<Client>& clients, const Check& check) {
  for (const Client& client : clients)
    if (auto checked = check(client); !checked)
      return Wrap(std::move(checked).error(), "client {}", Quoted(client.Email));
  return {};
}

Result<void> validateTrafficReset(const std::string& mode, std::int64_t day) {
  // An empty mode passes, since NormalizeClientTrafficReset can fill it in later.
  if (!mode.empty() && !std::ranges::count(ResetChoices(), mode)) {
    std::string choices = Join(ResetChoices(), ", ");
    // Turns "a, b, c" into "a, b or c". This needs at least two choices: without a separator,
    // replace would throw.
    choices.replace(choices.rfind(", "), 2, " or ");
    return FailAt({"trafficReset", "oneof"}, "client trafficReset must be {}, got: {}\n", choices, mode);
  }
  return validateDay("trafficResetDay", day, 31);
}

}  // namespace

Result<void> ValidateClientFields(const Client& client, const Client& stored) {
  // Unlike the checks below, this one makes no exception for a stored value. An email of nothing
  // but spaces counts as missing.
  if (Trim(client.Email).empty()) return FailAt({"email", "required"}, "client email is required\n");
  TRY(validateText("email", client.Email, stored.Email));
  TRY(validateText("subId", client.SubID, stored.SubID));
  // Only late dates are refused. Zero and negative values pass, as the latter stand for a delayed
  // start.
  if (client.ExpiryTime > LatestExpiry && client.ExpiryTime != stored.ExpiryTime)
    return FailAt({"expiryTime", "max"},
                  "client expiryTime must be in milliseconds and before the year 10000, got: {}\n",
                  client.ExpiryTime);
  TRY(ValidateClientRenewal(client));
  TRY(ValidateClientResetMax(client.ResetMax));
  return validateTrafficReset(client.TrafficReset, client.TrafficResetDay);
}

Result<void> CheckGivenEnd(UnixMs end, UnixMs stored) {
  constexpr UnixMs earliest = 1'000'000'000, latest = 10'000'000'000;  // of 2001 and 2286, in seconds
  // 1,700,000,000 is a day in 2023 in seconds, but 20 January 1970 in milliseconds, so it fails.
  // The same day in milliseconds, 1,700,000,000,000, lies above the range and passes, as do 0 and
  // negative values.
  if (end < earliest || end >= latest || end == stored) return {};
  return FailAt({"expiryTime", "unit"}, "expiryTime must be in milliseconds, but {} looks like seconds", end);
}

Result<void> CheckGivenQuota(const char* key, std::int64_t bytes, std::int64_t stored) {
  if (bytes >= 0 || bytes == stored) return {};
  return FailAt({key, "min", "0"}, "{} must be >= 0", key);
}

Result<void> CheckGivenLimits(const Client& client, const Client& stored) {
  TRY(CheckGivenQuota("totalGB", client.TotalGB, stored.TotalGB));
  return CheckGivenEnd(client.ExpiryTime, stored.ExpiryTime);
}

Result<void> ValidateClientRenewal(const Client& client) {
  TRY(validateDay("resetDay", client.ResetDay, 31));
  TRY(validateDay("resetWeekday", client.ResetWeekday, 7));
  // Reset and ResetDay may occur together; only the weekday excludes both.
  if (client.ResetWeekday > 0 && (client.Reset > 0 || client.ResetDay > 0))
    return FailAt({"resetWeekday"}, "client weekly renewal cannot be combined with reset or resetDay\n");
  return {};
}

Result<void> ValidateClientResetMax(std::int64_t resetMax) {
  if (resetMax < 0)
    return FailAt({"resetMax", "min", "0"}, "client resetMax must not be negative, got: {}\n", resetMax);
  return {};
}

// Changes the client in place. A day of 0, which validation accepts as not set, becomes 1.
void NormalizeClientTrafficReset(Client& client) {
  if (client.TrafficReset.empty()) client.TrafficReset = "never";
  client.TrafficResetDay = NormalizeTrafficResetDay(client.TrafficResetDay);
}

std::int64_t NormalizeTrafficResetDay(std::int64_t day) { return std::clamp<std::int64_t>(day, 1, 31); }

Result<void> ValidateClientKeepAlive(std::string_view protocol, const Client& client) {
  // A client without a keep-alive passes for every protocol.
  // ValidateClientKeepAliveAgainstExisting relies on this when it reads the value after a failure.
  if (!client.KeepAlive) return {};
  if (protocol == "amneziawg") return Validate(*client.KeepAlive, KeepAliveRanges::Allowed);
  if (protocol == "wireguard") return Validate(*client.KeepAlive, KeepAliveRanges::Refused);
  return {};
}

Result<void> ValidateClientsKeepAlive(std::string_view protocol, const std::vector<Client>& clients) {
  return checkAll(clients, [&](const Client& client) { return ValidateClientKeepAlive(protocol, client); });
}

Result<void> ValidateClientKeepAliveAgainstExisting(std::string_view protocol,
                                                    const std::vector<Client>& existing,
                                                    std::string_view email, const Client& client) {
  Result<void> valid = ValidateClientKeepAlive(protocol, client);
  // A failure implies that a keep-alive is present, so it can be read here. Ranges and numbers
  // with leading zeros get no exception, even if they are stored.
  if (valid || !isPlainNumber(client.KeepAlive->Text)) return valid;
  if (email.empty()) email = client.Email;
  // Value and person must both match, so a client can't claim an exception because somebody else
  // has the same number. The email used is the stored one, as a renamed client would not be found
  // under his new one.
  const bool isStored = std::ranges::any_of(existing, [&](const Client& stored) {
    return stored.KeepAlive == client.KeepAlive && SamePerson(stored.Email, email);
  });
  if (isStored) return {};
  return valid;
}

Result<void> ValidateClientsKeepAliveAgainstExisting(std::string_view protocol,
                                                     const std::vector<Client>& clients,
                                                     const std::vector<Client>& existing) {
  // Looks each client up under his current email, so a renamed client doesn't get the exception
  // for his stored number.
  return checkAll(clients, [&](const Client& client) {
    return ValidateClientKeepAliveAgainstExisting(protocol, existing, client.Email, client);
  });
}
