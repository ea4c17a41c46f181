/*
 * Checks and completes a client, and builds the errors for names that are taken. CheckAndNormalise
 * changes the client in place; PrepareNewcomer builds on it, and PrepareListedNewcomer on that.
 * The other checks compare a client with the record that is stored under his email, and CheckNames
 * may also copy credentials from it.
 */
#include "changes/clients/admission.h"

#include "base/random.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/clients/dates.h"
#include "model/clients/rules.h"
#include "store/directory/rows.h"

namespace changes {

Result<void> CheckAndNormalise(Client& client, const Client& stored) {
  TRY(ValidateClientFields(client, stored));
  client.Group = Trim(client.Group);
  NormalizeClientTrafficReset(client);
  client.ClientHostRuleIds = NormalizeClientHostRuleIds(client.ClientHostRuleIds);
  // A tag of mere spaces becomes absent, while one with any text is kept as given, spaces
  // included.
  if (client.ReverseTag && Trim(*client.ReverseTag).empty()) client.ReverseTag.reset();
  return {};
}

Result<void> CheckNewcomersLimits(db::Handle& handle, const Client& client) {
  Result<void> checked = CheckGivenLimits(client);
  if (checked) return checked;
  // The record is read only after the plain check has failed, so clients with valid limits cost no
  // query. Without a record the first error stands.
  const auto stored = store::GetRecordByEmail(handle, client.Email);
  return stored ? CheckGivenLimits(client, ToClient(*stored)) : checked;
}

Result<void> PrepareNewcomer(Client& client, UnixMs now) {
  TRY(CheckAndNormalise(client));
  if (client.SubID.empty()) client.SubID = NewUuid();
  if (!client.CreatedAt) client.CreatedAt = now;
  SetDates(client, ValueDates(now));
  return {};
}

Result<void> PrepareListedNewcomer(Client& client, UnixMs now) {
  // Trimming first means that an email of mere spaces is refused as missing.
  client.Email = Trim(client.Email);
  if (client.Email.empty()) return FailAt({"email", "required"}, "client email is required");
  return PrepareNewcomer(client, now);
}

Result<bool> CheckNames(const store::ClientNames& names, Client& client, Sender sender) {
  const ClientRecord* holder = names.HolderOf(client.Email);
  if (holder && (holder->Email != client.Email || holder->SubID != client.SubID)) return EmailInUse(client);
  // Applies only to an email that nobody holds, and only if the panel sends it. A holder has
  // already matched in both email and id.
  if (!holder && sender == Sender::Panel && names.IsSubIdOfOthers(client.SubID, client.Email))
    return SubIdInUse(client);
  if (holder) KeepCredentials(client, *holder);
  return holder != nullptr;
}

tl::unexpected<Error> EmailInUse(const Client& client) {
  return FailAt({"email", "taken", client.Email}, "email already in use: {}", client.Email);
}

tl::unexpected<Error> SubIdInUse(const Client& client) {
  return FailAt({"subId", "taken"}, "subId already in use: {}", client.SubID);
}

SkippedClient Refused(const Client& client, const Error& reason) {
  return SkippedFor(reason, client.Email.empty() ? "(missing email)" : client.Email);
}

Result<void> CheckIsMeant(const ClientRecord& stored, const Client& meant) {
  // A missing creation time on either side proves nothing. With times 1000 and 2000 the client
  // still passes if the ids are equal; he is refused if those differ too.
  const bool isOther = meant.CreatedAt && stored.CreatedAt && meant.CreatedAt != stored.CreatedAt;
  return isOther && meant.SubID != stored.SubID ? FailAs(db::NotFound, "record not found") : Result<void>();
}

}  // namespace changes
