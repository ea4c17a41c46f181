/*
 * Compares the running configuration with the next one and lists the removals and additions that
 * lead from one to the other, or reports that a restart is needed. ComputeHotDiff first requires
 * the fixed sections to be equal, then lets inbounds, outbounds and routing add their part to one
 * HotDiff; if a part fails, the whole diff is given up. Changed inbounds are split into clients
 * and other settings, so that a change of users needn't replace the inbound. JSON is compared in
 * normalized form. Many helpers hold views or pointers into the two configurations, which must
 * stay unchanged meanwhile.
 */
#include "core/live/diff.h"

#include <unordered_map>
#include <unordered_set>

#include "base/json/json_members.h"
#include "core/config/canonical.h"
#include "core/config/outbounds.h"
#include "core/config/placeholder.h"
#include "core/config/users.h"
#include "model/protocols.h"
#include "model/protocols/shadowsocks.h"

namespace core {
namespace {

// A section that the core's API can't reload.
struct Section {
  const char* Name;
  RawJson Config::*Text;
};
// They are compared in this order, and the error names the first that differs.
constexpr Section fixedSections[] = {
    {"log", &Config::LogConfig},
    {"dns", &Config::DNSConfig},
    {"transport", &Config::Transport},
    {"policy", &Config::Policy},
    {"api", &Config::API},
    {"stats", &Config::Stats},
    {"reverse", &Config::Reverse},
    {"fakedns", &Config::FakeDNS},
    {"observatory", &Config::Observatory},
    {"burstObservatory", &Config::BurstObservatory},
    {"metrics", &Config::Metrics},
    {"geodata", &Config::Geodata},
    {"env", &Config::Env},
};

// Text that is empty or isn't an object is read as an object without members.
json::object readObject(const RawJson& text) {
  return text.Text.empty() ? json::object() : ParseJsonObject(text.Text).value_or(json::object());
}

// An object without some of its members, in canonical form.
std::optional<std::string> canonicalWithout(const std::vector<RawMember>& members,
                                            std::initializer_list<std::string_view> keys) {
  // The values are copied as raw text, and a comma is due once there is more than the opening
  // brace. Without "rules", {"rules":[],"a":1} becomes {"a":1}; if every member is left out, the
  // result is {}.
  std::string rest = "{";
  for (const RawMember& member : members) {
    if (std::ranges::find(keys, member.Key) != keys.end()) continue;
    if (rest.size() > 1) rest += ',';
    AppendJsonString(rest, member.Key);
    rest.append(":").append(member.Value);
  }
  return CanonicalJson(rest + "}");
}

// The settings of an inbound, split into its clients and the rest.
struct SplitSettings {
  std::vector<std::string> Emails;
  // These are views into the inbound's settings, so the inbound must outlive them.
  std::vector<std::string_view> Clients;  // their JSON, in the same order
  // The keys are views of the strings in Emails. Moving the whole struct keeps them valid, but a
  // copy's keys would still point into the original, and so would a change to Emails leave them
  // dangling.
  std::unordered_map<std::string_view, std::string_view> ByEmail;
  std::string Rest;  // in canonical form
};

// Returns nullopt unless every client has a unique email. Skips the placeholder, which may stay in a running
// inbound and is not needed in one that has had users.
std::optional<SplitSettings> split(const InboundConfig& inbound) {
  const auto members = SplitJsonObject(inbound.Settings.Text);
  if (!members) return std::nullopt;
  const auto clients = std::ranges::find(*members, UsersKey(inbound), &RawMember::Key);
  // An inbound without a client list isn't split, so its settings can only be compared as a whole.
  const auto list = clients == members->end() ? Fail("no clients") : SplitJsonArray(clients->Value);
  if (!list) return std::nullopt;
  SplitSettings parts;
  for (const std::string_view client : *list) {
    std::string email = EmailIn(client);
    if (email == PlaceholderName) continue;
    parts.Emails.push_back(std::move(email));
    parts.Clients.push_back(client);
  }
  // The map is filled in a second loop because Emails may move its strings while it grows, which
  // would break the keys.
  parts.ByEmail.reserve(parts.Emails.size());
  for (std::size_t i = 0; i < parts.Emails.size(); ++i)
    if (parts.Emails[i].empty() || !parts.ByEmail.emplace(parts.Emails[i], parts.Clients[i]).second)
      return std::nullopt;
  const auto rest = canonicalWithout(*members, {UsersKey(inbound)});
  if (!rest) return std::nullopt;
  parts.Rest = *rest;
  return parts;
}

// A running inbound and the one that takes its place.
struct InboundPair {
  // If the settings are the same text, nothing is split, and HaveEqualSettings compares them
  // whole. Both inbounds are held by reference and must outlive the pair.
  InboundPair(const InboundConfig& old, const InboundConfig& next) : Old(old), Next(next) {
    if (old.Settings == next.Settings) return;
    Before = split(old);
    After = split(next);
  }

  // A copy would share the trouble of SplitSettings: its map would point into the emails of the
  // first pair.
  InboundPair(const InboundPair&) = delete;

  bool IsSplit() const { return Before && After; }

  // The order of clients counts here. If [a, b] becomes [b, a], this returns false, but
  // diffInboundUsers then matches them by email and finds no user to change.
  bool HaveEqualSettings() const {
    if (!IsSplit()) return EqualNormalized(Old.Settings.Text, Next.Settings.Text);
    return Before->Rest == After->Rest &&
           std::ranges::equal(Before->Clients, After->Clients, EqualNormalized);
  }

  // A field that isn't compared here can change without any effect on the diff. So whatever else
  // of an inbound matters to the core must be added to this list.
  bool DifferInSettingsOnly() const {
    return Old.Port == Next.Port && Old.Protocol == Next.Protocol && Old.Tag == Next.Tag &&
           EqualNormalized(Old.Listen.Text, Next.Listen.Text) &&
           EqualNormalized(Old.StreamSettings.Text, Next.StreamSettings.Text) &&
           EqualNormalized(Old.Sniffing.Text, Next.Sniffing.Text);
  }

  const InboundConfig& Old;
  const InboundConfig& Next;
  std::optional<SplitSettings> Before;  // only if the settings differ
  std::optional<SplitSettings> After;  // only if the settings differ
};

// A Shadowsocks user inherits the method of its inbound.
json::object userWithCipher(std::string_view client, const std::string& cipher) {
  json::object user = ParseJsonObject(client).value_or(json::object());
  // This replaces a cipher that the client's own JSON may have.
  if (!cipher.empty()) user["cipher"] = cipher;
  return user;
}

// See HasReverseClient.
bool hasReverse(std::string_view client) {
  // The text search spares most clients the parsing. A "reverse" that is null counts as none.
  const auto parsed = client.contains("\"reverse\"") ? ParseJson(client) : Fail("no reverse proxy");
  return parsed && !At(*parsed, "reverse").is_null();
}

// Returns true if changing users is enough, and false if the inbound must be replaced. The diff is
// written to only at the end, so a false leaves it as it was.
bool diffInboundUsers(HotDiff& diff, const InboundPair& pair) {
  const InboundConfig& next = pair.Next;
  if (!ProtocolOf(next.Protocol).UsersChangeLive() || !pair.DifferInSettingsOnly()) return false;
  if (!pair.IsSplit() || pair.Before->Rest != pair.After->Rest) return false;

  const json::value rest = ParseJson(pair.After->Rest).value_or(json::value());
  std::vector<UserOp> removed;
  std::vector<UserOp> added;
  const std::string cipher(next.Protocol == "shadowsocks" ? FindText(rest, "method") : "");
  const auto add = [&](const std::string& email, std::string_view client) {
    added.push_back({next.Tag, next.Protocol, email, userWithCipher(client, cipher)});
  };
  // A changed client is removed and added again. If a, b, c become a, a new b and d, then b and c
  // are removed and b and d added: four operations.
  for (std::size_t i = 0; i < pair.Before->Emails.size(); ++i) {
    const std::string& email = pair.Before->Emails[i];
    const auto changed = pair.After->ByEmail.find(email);
    const bool stays = changed != pair.After->ByEmail.end();
    if (stays && EqualNormalized(pair.Before->Clients[i], changed->second)) continue;
    // A client that stays but changes, with a reverse proxy before or after, makes the whole
    // inbound be replaced. One that merely leaves or joins doesn't.
    if (stays && (hasReverse(pair.Before->Clients[i]) || hasReverse(changed->second))) return false;
    removed.push_back({next.Tag, next.Protocol, email, {}});
    if (stays) add(email, changed->second);
  }
  for (std::size_t i = 0; i < pair.After->Emails.size(); ++i)
    if (!pair.Before->ByEmail.contains(pair.After->Emails[i]))
      add(pair.After->Emails[i], pair.After->Clients[i]);
  // Both lists count, so a changed client weighs twice as much as one that joins or leaves.
  if (IsCheaperToReplace(next.Protocol, rest, removed.size() + added.size())) return false;
  std::ranges::move(removed, std::back_inserter(diff.RemovedUsers));
  std::ranges::move(added, std::back_inserter(diff.AddedUsers));
  return true;
}

using InboundsByTag = std::unordered_map<std::string_view, const InboundConfig*>;

// Fails on an empty tag or one used twice, as inbounds are matched by tag alone. The map points
// into the configuration and must not outlive it.
std::optional<InboundsByTag> indexByTag(const Config& config) {
  InboundsByTag inbounds;
  for (const InboundConfig& inbound : config.InboundConfigs)
    if (inbound.Tag.empty() || !inbounds.emplace(inbound.Tag, &inbound).second) return std::nullopt;
  return inbounds;
}

void addInbound(HotDiff& diff, const InboundConfig& next) {
  diff.AddedInbounds.push_back({next.Tag, ToJson(next)});
}

// The core takes any inbound live, except for the one that serves its API.
Result<void> diffInbounds(HotDiff& diff, const Config& running, const Config& next) {
  const auto before = indexByTag(running);
  const auto after = indexByTag(next);
  if (!before || !after) return FailAs(NeedsRestart, "the tags of inbounds are not unique");
  // Either configuration would do, as ComputeHotDiff has already found their "api" sections equal.
  // If the section names no tag, the empty text matches no inbound, since indexByTag has ruled out
  // empty tags.
  const json::object api = readObject(next.API);
  const auto checkChange = [&](const InboundConfig& inbound) -> Result<void> {
    if (inbound.Tag != "api" && inbound.Tag != FindText(api, "tag")) return {};
    return FailAs(NeedsRestart, "inbound [{}] serves the core's API", inbound.Tag);
  };
  for (const InboundConfig& old : running.InboundConfigs) {
    const auto found = after->find(old.Tag);
    if (found == after->end()) {
      TRY(checkChange(old));
      diff.RemovedInboundTags.push_back(old.Tag);
      continue;
    }
    const InboundPair pair(old, *found->second);
    // This comes before checkChange, so an API inbound that stays the same doesn't force a
    // restart.
    if (pair.DifferInSettingsOnly() && pair.HaveEqualSettings()) continue;
    TRY(checkChange(old));
    // If users alone won't do, the inbound goes into both lists: the old one is removed by its
    // tag, and the new one added under the same tag.
    if (diffInboundUsers(diff, pair)) continue;
    diff.RemovedInboundTags.push_back(old.Tag);
    addInbound(diff, pair.Next);
  }
  // Those in both configurations were dealt with above, so what is left here is new.
  for (const InboundConfig& inbound : next.InboundConfigs) {
    if (before->contains(inbound.Tag)) continue;
    TRY(checkChange(inbound));
    addInbound(diff, inbound);
  }
  return {};
}

struct Outbound {
  std::string Tag;
  // A view into the section's text. This is what gets sent to the core, while Canonical serves for
  // comparison.
  std::string_view Text;
  std::string Canonical;
  std::vector<std::string> Tunnels;  // see TunnelsOf
};

// An empty section gives an empty list. It is a failure if an outbound has no tag, shares one with
// another or can't be parsed.
std::optional<std::vector<Outbound>> parseOutbounds(const RawJson& section) {
  std::vector<Outbound> outbounds;
  if (section.Text.empty()) return outbounds;
  const auto elements = SplitJsonArray(section.Text);
  if (!elements) return std::nullopt;
  std::unordered_set<std::string> tags;
  for (const std::string_view element : *elements) {
    const auto outbound = ParseJsonObject(element);
    const auto canonical = CanonicalJson(element);
    std::string tag(outbound ? FindText(*outbound, "tag") : "");
    if (tag.empty() || !canonical || !tags.insert(tag).second) return std::nullopt;
    outbounds.push_back({std::move(tag), element, *canonical, TunnelsOf(*outbound)});
  }
  return outbounds;
}

bool diffOutbounds(HotDiff& diff, const Config& running, const Config& next) {
  if (running.OutboundConfigs == next.OutboundConfigs) return true;
  const auto before = parseOutbounds(running.OutboundConfigs);
  const auto after = parseOutbounds(next.OutboundConfigs);
  // Going from no outbounds to some, or back, isn't done live.
  if (!before || !after || before->empty() != after->empty()) return false;
  if (before->empty()) return true;
  // The first outbound is the default route. While the core has none, it takes the next one that is added:
  // the new first outbound here, unless a reverse client connects and brings an outbound of its own.
  const Outbound& first = after->front();
  const std::string& oldFirst = before->front().Tag;
  const bool changesRoute = before->front().Canonical != first.Canonical;
  if (changesRoute && std::ranges::any_of(running.InboundConfigs, HasReverseClient)) return false;

  // Starts with all the next outbounds. The loop takes out each one whose tag was there before, so
  // those that remain are new.
  std::unordered_map<std::string_view, const Outbound*> unseen;
  for (const Outbound& outbound : *after) unseen.emplace(outbound.Tag, &outbound);
  std::vector<const Outbound*> changed;
  for (const Outbound& old : *before) {
    const auto now = unseen.extract(old.Tag);
    // When the default changes, the old and the new first outbound are both taken out, even if
    // their own JSON is the same. With [a, b, c] turned into [b, a, c], a and b are removed and c
    // stays; then b is added as the default, and a after it.
    const bool stays = !changesRoute || (old.Tag != oldFirst && old.Tag != first.Tag);
    if (stays && now && now.mapped()->Canonical == old.Canonical) continue;
    // The core leaves the old tunnel open.
    if (std::ranges::any_of(*after, [&](const Outbound& next) {
          return std::ranges::find_first_of(old.Tunnels, next.Tunnels) != old.Tunnels.end();
        }))
      return false;
    diff.RemovedOutboundTags.push_back(old.Tag);
    if (now) changed.push_back(now.mapped());
  }
  // The order of these calls is kept when the diff is applied, where the outbounds are added one
  // by one.
  const auto add = [&](const Outbound& outbound) {
    diff.AddedOutbounds.push_back({outbound.Tag, {std::string(outbound.Text)}});
  };
  // The new ones first, as the others may dial through them.
  for (const Outbound& outbound : *after)
    if (unseen.contains(outbound.Tag) && &outbound != &first) add(outbound);
  // ApplyHotDiff removes the old default right before it adds the new one, so these two tags must
  // be set along with the addition.
  if (changesRoute) {
    diff.OldDefaultTag = oldFirst;
    diff.NewDefaultTag = first.Tag;
    add(first);
  }
  for (const Outbound* outbound : changed)
    if (outbound != &first) add(*outbound);
  return true;
}

// Returns the parts of the routing that the core can't reload.
std::optional<std::string> fixedRouting(const RawJson& routing) {
  const auto members = SplitJsonObject(routing.Text);
  return members ? canonicalWithout(*members, {"rules", "balancers"}) : std::nullopt;
}

// Returns false if something other than rules and balancers differs, or if just one side has a
// routing section. Otherwise the diff gets the entire next routing, not merely what has changed.
bool diffRouting(HotDiff& diff, const Config& running, const Config& next) {
  if (running.RouterConfig == next.RouterConfig) return true;
  if (running.RouterConfig.Text.empty() || next.RouterConfig.Text.empty()) return false;
  const auto before = fixedRouting(running.RouterConfig);
  // If the next routing can't be parsed, it yields nullopt, which differs from the value in before
  // and so fails here, too.
  if (!before || before != fixedRouting(next.RouterConfig)) return false;
  diff.RoutingConfig = next.RouterConfig;
  return true;
}

}  // namespace

bool HotDiff::Empty() const { return ChangesUsersOnly() && RemovedUsers.empty() && AddedUsers.empty(); }

// This is also true of a diff without any changes.
bool HotDiff::ChangesUsersOnly() const {
  return RemovedInboundTags.empty() && AddedInbounds.empty() && RemovedOutboundTags.empty() &&
         AddedOutbounds.empty() && !RoutingConfig;
}

Result<HotDiff> ComputeHotDiff(const Config& running, const Config& next) {
  // This check must stay ahead of diffInbounds, which relies on equal "api" sections.
  for (const Section& section : fixedSections)
    if (!EqualNormalized((running.*section.Text).Text, (next.*section.Text).Text))
      return FailAs(NeedsRestart, "its section \"{}\" has changed", section.Name);
  HotDiff diff;
  TRY(diffInbounds(diff, running, next));
  if (!diffOutbounds(diff, running, next))
    return FailAs(NeedsRestart, "its first outbound or the tags of outbounds have changed");
  if (!diffRouting(diff, running, next))
    return FailAs(NeedsRestart, "its routing has changed in more than rules and balancers");
  return diff;
}

// Compares a single inbound, without the check for the one that serves the API. An empty diff
// means that nothing has to be done, and nullopt that changing users isn't enough.
std::optional<HotDiff> InboundUserOps(const InboundConfig& old, const InboundConfig& next) {
  HotDiff diff;
  const InboundPair pair(old, next);
  const bool equal = pair.DifferInSettingsOnly() && pair.HaveEqualSettings();
  if (equal || diffInboundUsers(diff, pair)) return diff;
  return std::nullopt;
}

}  // namespace core
