/*
 * Rewrites the client entries of a settings document in place. Most repairs pass a callback to
 * ChangeClients or RemoveClients and let it say, entry by entry, whether something changed or has
 * to go. Values are compared before they are written, so a repair that finds nothing to do reports
 * no change. EmailsWithoutFlow comes before RestoreVisionFlow: its emails tell which flows to look
 * up and pass on.
 */
#include "model/inbounds/repairs.h"

#include <unordered_set>

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/emails.h"

namespace {

constexpr std::string_view vision = "xtls-rprx-vision";

// A missing key is first added as null, which differs from the wanted value and so counts as a
// change.
bool set(json::object& client, std::string_view key, const json::value& wanted) {
  json::value& value = client[key];
  if (value == wanted) return false;
  value = wanted;
  return true;
}

bool lift(json::object& client, const ClientTraffic& traffic) {
  const json::value& expiry = At(client, "expiryTime");
  if (!expiry.is_number()) return false;
  const bool moved = traffic.ExpiryTime != IntegerOf(expiry) && set(client, "expiryTime", traffic.ExpiryTime);
  const bool isOn = At(client, "enable") == true;
  // `moved` is computed beforehand and stands last, so a changed expiry can't keep "enable" from
  // being updated.
  return (isOn != traffic.Enable && set(client, "enable", traffic.Enable)) || moved;
}

}  // namespace

bool NormalizeLegacyClientSettings(SettingsDocument& settings) {
  return settings.ChangeClients(NormalizeLegacyClientFields);
}

bool DropMisspelledValues(SettingsDocument& settings) {
  static const std::unordered_set<std::string_view> keys = [] {
    std::unordered_set<std::string_view> all;
    for (const Field& field : Client::Fields()) all.insert(field.Json);
    return all;
  }();
  // If "email" is a known key, "Email" is misspelled, while a key that resembles no known one is
  // kept.
  const auto isMisspelled = [](const auto& member) {
    return !keys.contains(member.key()) && std::ranges::any_of(keys, [&](std::string_view known) {
      return EqualIgnoringCase(known, member.key());
    });
  };
  return settings.ChangeClients([&](json::object& client) {
    if (std::ranges::none_of(client, isMisspelled)) return false;
    json::object kept(client.storage());  // as erasing them one by one would move the others each time
    for (auto& member : client)
      if (!isMisspelled(member)) kept.emplace(member.key(), std::move(member.value()));
    // As both objects use the same storage, this takes over the members without copying them.
    client = std::move(kept);
    return true;
  });
}

bool DedupeSettingsClients(SettingsDocument& settings) {
  std::unordered_set<std::string> seen;
  return settings.RemoveClients([&](const json::object& client) {
    const std::string_view email = EmailOf(client);
    // insert() tells whether the email is new, so after "Ann" an entry with "ann" goes. Entries
    // without an email are all kept, since nothing shows that they are the same client.
    return !email.empty() && !seen.insert(FoldedEmail(email)).second;
  });
}

bool LiftClientLifecycleInSettings(SettingsDocument& settings,
                                   const std::unordered_map<std::string, ClientTraffic>& byEmail) {
  if (byEmail.empty()) return false;
  return settings.ChangeClients([&](json::object& client) {
    // The email is looked up as written, without case folding. A row under an empty email is never
    // applied, as it would match all entries that have none.
    const auto traffic = byEmail.find(std::string(EmailOf(client)));
    return traffic != byEmail.end() && !traffic->first.empty() && lift(client, traffic->second);
  });
}

bool KeepClientTimestamps(SettingsDocument& settings, const SettingsDocument& earlier, UnixMs now) {
  return settings.ChangeClients([&](json::object& client) {
    const json::object* old = earlier.FindClient(EmailOf(client));
    // A stored time of 0 or less counts as missing. emplace() adds the key only if it is absent,
    // so a time that the entry brings along stays. A client unknown to `earlier` gets `now` as
    // "created_at" and no "updated_at".
    const auto keep = [&](std::string_view key, UnixMs otherwise) {
      const UnixMs stored = old ? IntegerOf(At(*old, key)) : 0;
      const UnixMs time = stored > 0 ? stored : otherwise;
      return time > 0 && client.emplace(key, time).second;
    };
    // Called outside the || below, which would otherwise skip one of the two members.
    const bool wasCreated = keep("created_at", now);
    return keep("updated_at", 0) || wasCreated;
  });
}

bool DropUnusedVisionSeed(SettingsDocument& settings) {
  const auto hasVision = [](const json::value& client) { return FindText(client, "flow") == vision; };
  if (!FindMember(settings.Root(), "testseed") || std::ranges::any_of(settings.Entries(), hasVision))
    return false;
  // Edit() is reached only when there is something to remove.
  return settings.Edit().erase("testseed") > 0;
}

bool StripClientFlows(SettingsDocument& settings) {
  // An entry without a flow is left as it is, rather than given an empty one.
  return settings.ChangeClients(
      [](json::object& client) { return !FindText(client, "flow").empty() && set(client, "flow", ""); });
}

std::vector<std::string> EmailsWithoutFlow(const SettingsDocument& settings) {
  std::vector<std::string> emails;
  for (const json::value& client : settings.Entries())
    if (const std::string_view email = EmailOf(client); !email.empty() && FindText(client, "flow").empty())
      emails.emplace_back(email);
  return emails;
}

bool RestoreVisionFlow(SettingsDocument& settings,
                       const std::unordered_map<std::string, std::string>& flows) {
  return settings.ChangeClients([&](json::object& client) {
    // A flow that the entry already has wins over the one in `flows`.
    if (!FindText(client, "flow").empty()) return false;
    const auto flow = flows.find(std::string(EmailOf(client)));
    return flow != flows.end() && flow->second == vision && set(client, "flow", json::value(vision));
  });
}
