/*
 * Turns the answer of an LDAP server into changes of the panel's clients or, in a trial, into
 * counts alone. Both read the settings strictly, fetch the entries and merge the names that differ
 * only by letter case. A run then checks the flags, finds the managed inbounds and compares the
 * users with the stored clients before it changes any of these. The changes have a fixed order:
 * create, attach, enable, disable, and detach last, behind two more guards. What a run learns
 * stays in memory and serves to judge the next answer, so runs must not overlap.
 */
#include "changes/traffic/ldap_sync.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "db/expressions.h"
#include "model/clients/rules.h"
#include "model/emails.h"
#include "model/traffic/renewal.h"
#include "store/directory/names.h"
#include "store/directory/rows.h"
#include "store/inbounds/tags.h"
#include "store/panel/users.h"
#include "store/traffic/limits.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

// Applies to the number of users in an answer and, separately, to the share of the last trusted
// names that are listed again.
constexpr std::size_t leastRetention = 50;  // percent of the users that were listed before
// With 200 known clients, 20 of them among the listed users are enough.
constexpr std::size_t leastListed = 10;  // percent of the clients
constexpr std::int64_t gibibyte = 1 << 30;
constexpr UnixMs hour = 3'600'000;
constexpr UnixMs day = 24 * hour;
// A million days are 8.64e13 ms, so a term added to the present stays far below what 64 bits hold.
constexpr std::int64_t mostDays = 1'000'000;
constexpr UnixMs noticeOfEnd = 7 * day;
constexpr std::size_t mostNames = 3;

// Unlike GetAllSetting, fails for a value that can't be read. With a default in place of the password or the
// inverted flag, the job would lock out the wrong clients.
template <auto... members>
Result<AllSetting> readExactly(const store::Settings& stored) {
  // A member whose value can't be read keeps its initial value here, but the collected error keeps
  // such a half-filled object from being returned.
  AllSetting settings;
  std::vector<Error> errors;
  const auto take = [&](auto& member, const auto& value) {
    if (value) member = *value;
    else errors.push_back(value.error());
  };
  (take(settings.*members, stored.Get<members>()), ...);
  // Of several errors, the first in the order of the template's list is reported.
  if (!errors.empty()) return tl::unexpected(errors.front());
  return settings;
}

// Fills in only the settings named here. One that the code below starts to use must be added, or
// it would silently keep its initial value.
Result<AllSetting> readLdapSettings(const store::Settings& stored) {
  using S = AllSetting;
  return readExactly<&S::LdapHost, &S::LdapPort, &S::LdapUseTLS, &S::LdapInsecureSkipVerify, &S::LdapBindDN,
                     &S::LdapPassword, &S::LdapBaseDN, &S::LdapUserFilter, &S::LdapUserAttr,
                     &S::LdapVlessField, &S::LdapFlagField, &S::LdapTruthyValues, &S::LdapInvertFlag,
                     &S::LdapInboundTags, &S::LdapAutoCreate, &S::LdapAutoDelete, &S::LdapDefaultTotalGB,
                     &S::LdapDefaultExpiryDays, &S::LdapDefaultLimitIP>(stored);
}

// A line that holds the DN of a group is one value, in spite of its commas.
std::vector<std::string> truthyValuesIn(const std::string& text) {
  std::vector<std::string> values;
  for (const std::string& line : Split(text, '\n')) {
    std::vector<std::string> words = CommaList(line);
    // The first word decides for the whole line. "true,yes" stays two values, while
    // "cn=vpn,ou=groups" has a '=' in its first word and is joined again into one.
    if (!words.empty() && words.front().contains('=')) words = {Join(words, ",")};
    std::ranges::move(words, std::back_inserter(values));
  }
  return values;
}

net::LdapFlags flagsOf(const AllSetting& settings) {
  net::LdapFlags flags{
      .Attribute = settings.LdapFlagField.empty() ? settings.LdapVlessField : settings.LdapFlagField,
      .TruthyValues = truthyValuesIn(settings.LdapTruthyValues),
      .Invert = settings.LdapInvertFlag};
  // Looks at the parsed values rather than the text, so that any setting that yields none falls
  // back to these words.
  if (flags.TruthyValues.empty()) flags.TruthyValues = {"true", "1", "yes", "on"};
  return flags;
}

// Decides whether clients are touched at all. Without a tag, a run ends after the fetch, and a
// trial returns just the number of users.
bool managesClients(const AllSetting& settings) { return !CommaList(settings.LdapInboundTags).empty(); }

// Nobody needs the flag for a login, and an inverted one may be missing.
Result<net::LdapUsers> fetchEntries(const Context& context, const AllSetting& settings) {
  const net::LdapFlags flags = managesClients(settings) ? flagsOf(settings) : net::LdapFlags{.Invert = true};
  return net::FetchVlessFlags(context, store::LdapServerOf(settings), flags);
}

// Where several entries have one name, in any letter case, one with the right is enough. Adds their names to
// `doubles`.
std::map<std::string, bool> mergeEntries(const net::LdapUsers& entries, std::set<std::string>& doubles) {
  std::map<std::string, bool> users;
  std::unordered_map<std::string, std::string> names;  // by their folded form
  for (const auto& [entry, isAllowed] : entries) {
    // The first spelling met stands for all later ones, as emplace leaves an existing name alone
    // and returns its place. If "Ann" comes before "ann", both count for "Ann", and `doubles` gets
    // "Ann".
    const auto& [place, isNew] = names.emplace(FoldedEmail(entry), entry);
    // A new name starts as false, and a later entry can only raise it to true. The order of the
    // entries thus doesn't matter for the right itself.
    users[place->second] |= isAllowed;
    if (!isNew) doubles.insert(place->second);
  }
  return users;
}

// Used by `createClients` with the real time, and by a trial with 0, where only the validity of
// the fields counts.
Client buildClient(const std::string& email, const AllSetting& settings, UnixMs now) {
  const std::int64_t days = std::min(settings.LdapDefaultExpiryDays, mostDays);
  // Clamps before the multiplication: the division gives the most whole gibibytes that a counter
  // can hold, so the product can't overflow. A negative quota becomes 0.
  const auto quota = std::clamp<std::int64_t>(settings.LdapDefaultTotalGB, 0, db::LargestCounter / gibibyte);
  // 30 days give an expiry of now + 2'592'000'000 ms. With 0 or fewer days it is 0, and
  // `endsSoonAsMade` never reports such a client.
  return {.Email = email,
          .LimitIP = settings.LdapDefaultLimitIP,
          .TotalGB = quota * gibibyte,
          .ExpiryTime = days > 0 ? now + days * day : 0,
          .Enable = true};
}

// Whether a client ends soon because the job has made him for some days. He may have been extended by others
// since, and in between clocks may have been changed by an hour. Any other end was chosen for him alone.
bool endsSoonAsMade(const ClientRecord& client, UnixMs now) {
  if (RenewalRule{client.Reset, client.ResetDay, client.ResetWeekday}.IsSet()) return false;
  const UnixMs left = client.ExpiryTime - now, term = client.ExpiryTime - client.CreatedAt;
  constexpr UnixMs leeway = hour + hour / 60;
  // The term must be a whole number of days, give or take 61 minutes. Adding the leeway first
  // moves terms that are slightly short past the full day: 30 days less 2 seconds leave a
  // remainder of 60 minutes and 58 seconds, which is within the 122 allowed. 30 days and 5 hours
  // leave about 6 hours, so that end wasn't set by the job.
  return client.Enable && left > 0 && left <= noticeOfEnd && (term + leeway) % day <= 2 * leeway;
}

// "783 (ann, bob, carl, …)"
std::string countAndNames(const std::vector<std::string>& names) {
  if (names.empty()) return "";
  // The smaller of the two numbers keeps the iterator inside a list of fewer than three names.
  const std::vector<std::string> first(names.begin(), names.begin() + std::min(names.size(), mostNames));
  return fmt::format("{} ({}{})", names.size(), Join(first, ", "), names.size() > mostNames ? ", …" : "");
}

}  // namespace

std::span<const Field> DirectoryTrial::Fields() {
  // Static, because the returned span doesn't own the fields and must outlive this call.
  static constexpr Field fields[] = {
      Key<&DirectoryTrial::Users>("users"), Key<&DirectoryTrial::Allowed>("allowed"),
      Key<&DirectoryTrial::Strangers>("strangers"), Key<&DirectoryTrial::Stranger>("stranger")};
  return fields;
}

// Shares the reading, fetching and merging with a run, so that both understand an answer in the
// same way. It needs no LdapSyncJob, and so leaves alone what the job remembers of earlier
// answers.
Result<DirectoryTrial> TryLdap(const Context& context, const store::Settings& stored, db::Handle& database) {
  const AllSetting settings = TRY(readLdapSettings(stored));
  std::set<std::string> doubles;
  const auto users = mergeEntries(TRY(fetchEntries(context, settings)), doubles);
  DirectoryTrial trial{.Users = std::ssize(users)};
  if (!managesClients(settings)) return trial;
  std::vector<std::string> allowed;
  for (const auto& [name, isAllowed] : users)
    if (isAllowed) allowed.push_back(name);
  const auto clients = TRY(store::ClientNames::Find(database, allowed, {}));
  for (const std::string& name : allowed) {
    // A name without a client counts as allowed only if a run would try to create one: auto-create
    // must be on, and the client built from the name must be valid.
    const bool canConnect = clients.HolderOf(name) ||
                            (settings.LdapAutoCreate && ValidateClientFields(buildClient(name, settings, 0)));
    // The condition below counts each stranger, but keeps only the name of the first in the order
    // of the map.
    if (canConnect) ++trial.Allowed;
    else if (++trial.Strangers == 1) trial.Stranger = name;
  }
  return trial;
}

void LdapSyncJob::Run(const Context& context) {
  const auto isEnabled = sources_.Settings.Get<&AllSetting::LdapEnable>();
  logger::WarnIfFailed(isEnabled, "LDAP disabled or failed to fetch flag");
  // A switch that can't be read counts as off, so that a fault in the settings changes no clients.
  // Both messages are emptied, or they would go on telling of an earlier run.
  if (!isEnabled.value_or(false)) {
    ending_.Set("");
    return trouble_.Set("");
  }
  logger::Info("LDAP sync job started");
  const auto synced = sync(context);
  // Once the context has ended, an error may stem from that alone. It is neither logged nor shown,
  // and the former trouble stands.
  if (context.Ended()) return;
  if (!synced) logger::Warning("{}", synced.error().Text);
  trouble_.Set(synced ? "" : synced.error().Text);
}

// Reads the settings anew on each run, so that a change takes hold without a restart.
Result<void> LdapSyncJob::sync(const Context& context) {
  const auto settings = TRY(Wrap(readLdapSettings(sources_.Settings), "Failed to read the LDAP settings"));
  const auto entries = TRY(Wrap(fetchEntries(context, settings), "LDAP fetch failed"));
  logger::Info("Fetched {} LDAP flags", entries.size());
  // Comes after the fetch, so that a server that fails shows up as trouble even if LDAP only
  // serves for logins.
  if (!managesClients(settings)) {
    ending_.Set("");
    return {};
  }
  const Users users = usersOf(entries);
  TRY(checkFlags(flagsOf(settings), users));
  return follow(users, settings);
}

// Warns only if the doubled names differ from those of the last answer, so that a lasting double
// isn't logged on each run. `doubles_` is replaced even by an empty set: a double that comes back
// is then told again.
LdapSyncJob::Users LdapSyncJob::usersOf(const net::LdapUsers& entries) {
  std::set<std::string> doubles;
  Users users = mergeEntries(entries, doubles);
  if (!doubles.empty() && doubles != doubles_)
    logger::Warning("LDAP has several entries for {}; one that allows access is enough",
                    Join({doubles.begin(), doubles.end()}, ", "));
  doubles_ = std::move(doubles);
  return users;
}

// Mistyped values, or an attribute that holds something else, allow nobody. If the same flag has allowed
// somebody before, the directory means it.
Result<void> LdapSyncJob::checkFlags(const net::LdapFlags& flags, const Users& users) {
  // An answer that allows somebody proves its flags at once and passes below. The proof holds for
  // the flags as a whole, so another attribute, list of values or inversion needs a new one. It is
  // lost at a restart, after which an answer that allows nobody is refused at first. An empty
  // answer passes, as it names nobody to disable.
  if (std::ranges::any_of(users, &Users::value_type::second)) provenFlags_ = flags;
  if (users.empty() || provenFlags_ == flags) return {};
  return Fail("LDAP sync skipped: it would disable all {} users. Is a user {} if {} is one of {}?",
              users.size(), flags.Invert ? "disabled" : "enabled", Quoted(flags.Attribute),
              Quoted(Join(flags.TruthyValues, ",")));
}

// Does the reads that may fail first, and then the changes. A failed change is logged by its
// helper and doesn't stop the others, since the next run compares everything anew.
Result<void> LdapSyncJob::follow(const Users& users, const AllSetting& settings) {
  const auto targets = TRY(Wrap(findTargets(CommaList(settings.LdapInboundTags)), "Failed to get inbounds"));
  const Names listed = FoldedEmails(users, &Users::value_type::first);
  // Must be asked before `createClients`: clients just made from this answer would be found on the
  // inbounds and speak for it.
  const auto listsClients =
      TRY(Wrap(listsTheClients(listed, targets), "Failed to get the clients of the managed inbounds"));

  // If no tag matches an inbound, the plan stays empty, and nobody is created, attached, enabled
  // or disabled.
  const auto plan =
      targets.Ids.empty() ? Plan() : TRY(Wrap(planFor(users), "Failed to get the clients of LDAP users"));
  ending_.Set(countAndNames(plan.Ending));
  if (settings.LdapAutoCreate) createClients(plan.Missing, settings, targets);
  if (settings.LdapAutoCreate && !listsClients) madeInDoubt_.merge(FoldedEmails(plan.Missing));
  attachAgain(plan.Detached, targets);
  setEnabled(plan.Enable, true);
  setEnabled(plan.Disable, false);
  if (settings.LdapAutoDelete) {
    // Returns before `lastCount_` is set, so that the next answer is measured by the same earlier
    // number and not by this small one.
    if (!isNumberPlausible(users.size())) return {};
    if (!listsClients)
      return Fail(
          "LDAP auto-delete skipped: hardly any client is among the {} users; is the user attribute right?",
          users.size());
    for (std::size_t i = 0; i < targets.Ids.size(); ++i)
      detachUnlisted(targets.Ids[i], targets.Tags[i], listed);
  }
  lastCount_ = users.size();
  // An answer without the clients must not be kept here, or a wrong attribute would vouch for
  // itself on the next run.
  if (listsClients) lastListed_ = listed;
  return {};
}

// Ids and Tags grow together, because `follow` pairs them by index. An unknown tag is skipped,
// while a failed lookup ends the run.
Result<LdapSyncJob::Targets> LdapSyncJob::findTargets(const std::vector<std::string>& tags) {
  Targets targets;
  for (const std::string& tag : tags) {
    const auto id = TRY(store::FindInboundIdByTag(sources_.Database, tag));
    if (!id) logger::Warning("LDAP inbound tag {} does not match any inbound", tag);
    if (!id) continue;
    targets.Ids.push_back(*id);
    targets.Tags.push_back(tag);
  }
  return targets;
}

// With a mistyped attribute, the answer lists people whom the panel doesn't know. Clients made for such an
// answer can't vouch for the next, and they are never online. The last good answer vouches for this one where
// all the clients may really have left.
Result<bool> LdapSyncJob::listsTheClients(const Names& listed, const Targets& targets) const {
  Names clients;
  for (const std::int64_t id : targets.Ids)
    clients.merge(FoldedEmails(TRY(store::AttachedEmails(sources_.Database, id))));
  for (const std::string& made : madeInDoubt_) clients.erase(made);
  Names used;
  for (const auto& [email, lastOnline] : TRY(store::GetClientsLastOnline(sources_.Database)))
    if (lastOnline > 0 && clients.contains(FoldedEmail(email))) used.insert(FoldedEmail(email));
  // If any of these clients has ever been online, only such clients are counted. Of 40 clients
  // with 10 who have been online, one of the 10 among the users makes 10 percent and is enough.
  if (!used.empty()) clients = std::move(used);
  const auto share = [&](const Names& known) {
    const auto isListed = [&](const std::string& name) { return listed.contains(name); };
    // The empty set has to be caught before the division. Percentages are rounded down: 19 of 200
    // make 9, which is below `leastListed`.
    return known.empty()
               ? 0
               : static_cast<std::size_t>(std::ranges::count_if(known, isListed)) * 100 / known.size();
  };
  // Passes without any known clients, so that a panel whose inbounds are still empty can begin
  // with its first answer.
  return clients.empty() || share(clients) >= leastListed || share(lastListed_) >= leastRetention;
}

Result<LdapSyncJob::Plan> LdapSyncJob::planFor(const Users& users) {
  Emails names;
  for (const auto& [name, isAllowed] : users) names.push_back(name);
  const auto clients = TRY(store::ClientNames::Find(sources_.Database, names, {}));
  std::vector<std::int64_t> ids;
  for (const std::string& name : names)
    if (const ClientRecord* client = clients.HolderOf(name)) ids.push_back(client->Id);
  // Asks for inbounds of any kind, not just the managed ones: a client who is on another inbound
  // isn't attached to these.
  const auto attached = TRY(store::GetInboundIdsForRecords(sources_.Database, ids));

  // The late end of what the clock allows, so that nobody is enabled whose time may already be
  // over.
  const UnixMs now = clock_().Latest;
  Plan plan;
  for (const auto& [name, isAllowed] : users) {
    const ClientRecord* const client = clients.HolderOf(name);
    const bool isAttached = client && attached.contains(client->Id);
    // Who is neither allowed nor on an inbound has no access to lose. Below this line, a user
    // without a client, or with a detached one, is therefore allowed.
    if (!isAllowed && !isAttached) continue;
    if (!client) {
      plan.Missing.push_back(name);
      continue;
    }
    // Whoever has left a node brings its keys along, be it a hacked one. Once he is deleted, LDAP begins
    // anew.
    if (!isAttached && client->SyncOrphanedAt) continue;
    if (!isAttached) plan.Detached.push_back(client->Email);
    if (isAllowed && endsSoonAsMade(*client, now)) plan.Ending.push_back(client->Email);
    // Only differences are planned, so an unchanged directory switches nobody.
    if (client->Enable != isAllowed) (isAllowed ? plan.Enable : plan.Disable).push_back(client->Email);
  }
  // Takes those out of `Enable` again who are out of time or quota. They would be let in here only
  // for the next charge to end them.
  const auto depleted = TRY(store::DepletedEmails(sources_.Database, plan.Enable, now));
  std::unordered_set<std::string> over(depleted.begin(), depleted.end());
  // Whom the charge has ended, it lets in again by itself. It goes by masters that are silent now, too.
  for (const ClientTraffic& row : TRY(store::GetActiveClientTraffics(sources_.Database, plan.Enable, now)))
    if (IsEndedByLimits(row)) over.insert(row.Email);
  std::erase_if(plan.Enable, [&](const std::string& email) { return over.contains(email); });
  return plan;
}

// Creates the clients all at once: one by one, the inbounds would be rewritten for each of them.
void LdapSyncJob::createClients(const Emails& names, const AllSetting& settings, const Targets& targets) {
  const Present present = clock_();
  if (names.empty() || !present.IsCertain()) return;  // their time would begin at a wrong moment
  // All payloads share one moment, so the clients made in one run expire together.
  std::vector<ClientCreatePayload> payloads;
  for (const std::string& name : names)
    payloads.push_back({.Client = buildClient(name, settings, present.Now), .InboundIds = targets.Ids});
  const std::string tags = Join(targets.Tags, ",");
  const auto result = sources_.BulkClients.BulkCreate(std::move(payloads));
  if (logger::WarnIfFailed(result, "Failed to add clients for tags {}", tags)) return;
  // A skipped name doesn't hold up the others. It still has no client, so the next run plans it
  // again.
  for (const SkippedClient& skipped : result->Skipped)
    logger::Warning("Failed to add client {} for tags {}: {}", skipped.Email, tags, skipped.Reason);
  if (result->Created) logger::Info("LDAP auto-create: {} clients for {}", result->Created, tags);
}

// Brings back those who were detached while LDAP didn't list them.
void LdapSyncJob::attachAgain(const Emails& emails, const Targets& targets) {
  if (emails.empty()) return;
  const std::string tags = Join(targets.Tags, ",");
  const auto result = sources_.BulkClients.BulkAttach(emails, targets.Ids);
  if (logger::WarnIfFailed(result, "Failed to attach clients to tags {}", tags)) return;
  for (const std::string& error : result->Errors)
    logger::Warning("Failed to attach a client to tags {}: {}", tags, error);
  if (!result->Attached.empty())
    logger::Info("LDAP: {} clients without an inbound attached to {}", emails.size(), tags);
}

void LdapSyncJob::setEnabled(const Emails& emails, bool enable) {
  if (emails.empty()) return;
  const auto result = sources_.BulkClients.BulkSetEnable(emails, enable);
  if (logger::WarnIfFailed(result, "Batch set enable={} failed", enable)) return;
  for (const SkippedClient& skipped : result->Skipped)
    logger::Warning("Batch set enable failed for {}: {}", skipped.Email, skipped.Reason);
  if (result->Changed) logger::Info("Batch set enable={} for {} clients", enable, result->Changed);
}

bool LdapSyncJob::isNumberPlausible(std::size_t users) const {
  if (users == 0) {
    logger::Warning("LDAP auto-delete skipped: directory returned no usable users");
    return false;
  }
  // Multiplies instead of dividing, so that nothing is rounded away: after 101 users, 50 are too
  // few (5000 < 5050) and 51 are enough. At the start `lastCount_` is 0, and any number but 0
  // passes.
  if (users * 100 >= lastCount_ * leastRetention) return true;
  logger::Warning(
      "LDAP auto-delete skipped: fetched {} users, previous successful sync saw {} (below {}% retention)",
      users, lastCount_, leastRetention);
  return false;
}

// Works on one inbound and leaves the client's others alone. If LDAP lists somebody again whose
// client is on no inbound by then, `planFor` notices it and `attachAgain` brings him back.
void LdapSyncJob::detachUnlisted(std::int64_t inboundId, const std::string& tag, const Names& listed) {
  auto emails = store::AttachedEmails(sources_.Database, inboundId);
  if (logger::WarnIfFailed(emails, "Failed to get clients for inbound {}", tag)) return;
  // Removes the listed ones, so that `emails` holds those who have to go. Clients created or
  // attached earlier in this run are listed, and so they stay.
  std::erase_if(*emails, [&](const std::string& email) { return listed.contains(FoldedEmail(email)); });
  if (emails->empty()) return;
  const auto result = sources_.BulkClients.BulkDetach(*emails, {inboundId});
  if (logger::WarnIfFailed(result, "Failed to delete clients from inbound id={}(tag={})", inboundId, tag))
    return;
  for (const std::string& error : result->Errors)
    logger::Warning("Failed to delete client from inbound id={}(tag={}): {}", inboundId, tag, error);
  for (const std::string& email : result->Detached)
    logger::Info("Deleted client {} from inbound id={}(tag={})", email, inboundId, tag);
}

}  // namespace changes
