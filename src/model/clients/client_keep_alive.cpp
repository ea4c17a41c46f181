/*
 * Decides by protocol which keep-alive a client may have, and leaves the format itself to
 * Validate. The functions for lists run the check for one client in order and stop at the first
 * failure, which they wrap with the client's email. The checks against existing clients first
 * apply the ordinary rule and look at the stored ones only if it fails.
 */
#include "model/clients/client_keep_alive.h"

#include <charconv>

#include "base/text.h"
#include "model/emails.h"

namespace {

// As the number itself is written: no plus, no zeros in front.
bool isPlainNumber(const std::string& text) {
  // Comparing with the printed number rejects other spellings: "007" parses as 7, but "7" isn't
  // "007". Negative numbers pass.
  std::int64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size() && std::to_string(number) == text;
}

template <class Check>
Result<void> checkAll(const std::vector<Client>& clients, const Check& check) {
  for (const Client& client : clients)
    if (auto checked = check(client); !checked)
      return Wrap(std::move(checked).error(), "client {}", Quoted(client.Email));
  return {};
}

}  // namespace

Result<void> ValidateClientKeepAlive(std::string_view protocol, const Client& client) {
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
  // A failed check implies that KeepAlive is set, since an unset one passes. A range such as
  // "30-20" isn't a plain number, so its error stands even if it is stored.
  if (valid || !isPlainNumber(client.KeepAlive->Text)) return valid;
  if (email.empty()) email = client.Email;
  // Value and person must both match, so a stored 70000 doesn't let another client take it.
  const bool isStored = std::ranges::any_of(existing, [&](const Client& stored) {
    return stored.KeepAlive == client.KeepAlive && SamePerson(stored.Email, email);
  });
  if (isStored) return {};
  return valid;
}

Result<void> ValidateClientsKeepAliveAgainstExisting(std::string_view protocol,
                                                     const std::vector<Client>& clients,
                                                     const std::vector<Client>& existing) {
  return checkAll(clients, [&](const Client& client) {
    return ValidateClientKeepAliveAgainstExisting(protocol, existing, client.Email, client);
  });
}
