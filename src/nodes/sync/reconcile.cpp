#include "nodes/sync/reconcile.h"

#include "base/logging/logger.h"
#include "base/random.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/inbounds/document.h"
#include "model/inbounds/settings.h"
#include "model/inbounds/tags.h"
#include "nodes/selection.h"
#include "nodes/sync/entries.h"
#include "nodes/sync/pairs.h"
#include "nodes/sync/people.h"
#include "nodes/sync/plan.h"
#include "runtime/forms.h"
#include "runtime/node/inbound_form.h"
#include "store/directory/rows.h"
#include "store/inbounds/rows.h"
#include "store/nodes/inbounds.h"
#include "store/nodes/pending.h"
#include "store/nodes/seen.h"

namespace nodes {
namespace {

using runtime::RemoteInboundOption;
using store::NodeClient;
using store::NodeInbound;

InboundPlace placeOf(const NodeInbound& inbound, const Node& node) {
  const std::string& origin = inbound.OriginNodeGuid;
  const bool isNodes = origin == node.Guid || origin == NodeKey(node.Id);
  return {.Id = inbound.Id,
          .Tag = inbound.Tag,
          .Listen = inbound.Listen,
          .Protocol = inbound.Protocol,
          .Port = inbound.Port,
          .Origin = !origin.empty() && isNodes ? std::optional("") : std::nullopt};
}

class Reconcile {
 public:
  Reconcile(db::Database& database, store::Writer& writer, runtime::Remote& remote, const Node& node)
      : database_(database), writer_(writer), remote_(remote), node_(node) {}

  Result<Reconciled> Run(const Context& context) {
    // The node is asked first, so that whatever it has from this panel is among the inbounds read after that.
    there_ = TRY(remote_.ListInboundOptions(context));
    inbounds_ = TRY(store::GetInboundsOfNode(database_, node_.Id));
    seen_ = TRY(store::SeenInbounds(database_, node_.Id));
    pair();

    // Deletions come before pushes, as a new inbound may take the port of a deleted one.
    deleteOthers(context);
    TRY(freeEmails(context));
    std::ranges::stable_partition(inbounds_, [this](const auto& inbound) { return !waits(inbound); });
    for (const NodeInbound& inbound : inbounds_)
      note(push(context, inbound), "reconcile inbound", inbound.Id, inbound.Tag);
    return std::move(done_);
  }

 private:
  void pair() {
    std::vector<InboundPlace> here, there;
    for (const NodeInbound& inbound : inbounds_) here.push_back(placeOf(inbound, node_));
    for (const RemoteInboundOption& other : there_)
      there.push_back({other.Id, other.Tag, other.Listen, other.Protocol, other.Port});
    const Pairs pairs = FindPairs(node_.Id, seen_, here, there);
    for (std::size_t i = 0; i < there_.size(); ++i) {
      if (!pairs.Here[i]) continue;
      pairs_[pairs.Here[i]] = &there_[i];
      owners_[there_[i].Tag] = pairs.Here[i];
    }
    for (const auto& [id, index] : pairs.Unclear) unclear_.insert(id);
  }

  void note(const Result<void>& done, const char* what, std::int64_t inboundId, const std::string& tag) {
    if (done) return;
    if (done.error().Is(runtime::ChangedOnNode)) {
      done_.IsOvertaken = true;
      return;
    }
    done_.Pending.insert(inboundId);
    done_.Refusals.push_back(Wrap(done.error(), "{} {}", what, Quoted(tag)).value());
    done_.Reasons.push_back({inboundId, done.error().Text});
  }

  const SeenInbound* seenOf(std::int64_t inboundId) const {
    const auto seen = std::ranges::find(seen_, inboundId, &SeenInbound::InboundId);
    return seen == seen_.end() ? nullptr : &*seen;
  }

  // Whether an inbound that the node lacks was deleted there. A node without any inbound has lost them all,
  // and one that is disabled here may be missing there.
  bool wasDeletedThere(const NodeInbound& inbound) const {
    return !there_.empty() && inbound.Enable && !inbound.OriginNodeGuid.empty() && seenOf(inbound.Id);
  }

  const RemoteInboundOption* findThere(std::int64_t inboundId) const {
    const auto pair = pairs_.find(inboundId);
    return pair == pairs_.end() ? nullptr : pair->second;
  }

  std::string wantedTag(const NodeInbound& inbound) const {
    const RemoteInboundOption* there = findThere(inbound.Id);
    return WantedTag(node_.Id, seen_, placeOf(inbound, node_), there ? there->Tag : "");
  }

  // Whether the node still has another inbound of this panel under the tag that this one is to get.
  bool waits(const NodeInbound& inbound) const {
    const auto owner = owners_.find(wantedTag(inbound));
    return owner != owners_.end() && owner->second != inbound.Id;
  }

  void deleteOthers(const Context& context) {
    for (const auto& [id, there] : pairs_)
      if (std::ranges::find(inbounds_, id, &NodeInbound::Id) == inbounds_.end() &&
          selection_.Manages(there->Tag))
        note(remove(context, *there), "reconcile delete", id, there->Tag);
  }

  Result<void> remove(const Context& context, const RemoteInboundOption& there) {
    const auto deleted = remote_.Delete(context, there.Id);
    if (!deleted && !deleted.error().Is(runtime::MissingOnNode)) return deleted;
    owners_.erase(there.Tag);
    done_.HasPushed = true;
    return {};
  }

  Result<void> push(const Context& context, const NodeInbound& place) {
    const auto inbound = store::GetInbound(database_, place.Id);
    if (!inbound && inbound.error().Is(db::NotFound)) return {};  // deleted meanwhile
    if (!inbound) return tl::unexpected(inbound.error());
    if (unclear_.contains(place.Id)) return Fail("ambiguous compatible remote inbounds");
    if (waits(place)) return Fail("the node still has another inbound with this tag");
    const auto form = runtime::BuildInboundForNodePush(database_, *inbound);
    const RemoteInboundOption* there = findThere(place.Id);
    if (there) return replace(context, *there, place, form.value_or(*inbound));
    if (wasDeletedThere(place)) return {};
    TRY(noteAddition(*inbound));
    TRY(noteClients(*inbound));
    TRY(remote_.PushNew(context, form.value_or(*inbound), TagOnNode(place.Tag, node_.Id)));
    done_.HasPushed = true;
    return {};
  }

  Result<void> replace(const Context& context, const RemoteInboundOption& there, const NodeInbound& place,
                       const Inbound& inbound) {
    if (place.OriginNodeGuid.empty() && !seenOf(place.Id)) TRY(checkOwner(context, there, inbound));
    const std::string tag = wantedTag(place);
    if (tag == there.Tag && isAsSeen(inbound)) {
      remote_.NotePushed(inbound, tag);
      return {};
    }
    if (freed_.contains(inbound.Id))
      return FailAs(runtime::ChangedOnNode, "its state after the new names isn't known yet");
    TRY(noteClients(inbound));
    if (!TRY(remote_.Push(context, there.Id, inbound, tag, stateSeen(inbound.Id)))) return {};
    owners_.erase(there.Tag);
    owners_[tag] = place.Id;
    done_.HasPushed = true;
    return {};
  }

  // Returns what the push may overwrite, or "" if nothing is known of it.
  std::string stateSeen(std::int64_t inboundId) const {
    const SeenInbound* seen = seenOf(inboundId);
    auto there = FromJson<Inbound>(seen ? seen->Form : "");
    if (!there) return "";
    there->Settings.Text = seen->Settings;
    return runtime::StateOf(*there);
  }

  // Whether the node has reported exactly what it is to have, as after a call whose answer came too late. A
  // large inbound isn't pushed for nothing then.
  bool isAsSeen(const Inbound& inbound) const {
    const SeenInbound* seen = seenOf(inbound.Id);
    if (!seen || seen->Form != AsSeen(node_.Id, inbound, inbound).Form) return false;
    const auto ours = SettingsDocument::Parse(inbound.Settings.Text);
    const auto theirs = SettingsDocument::Parse(seen->Settings);
    return ours && theirs && HaveSameClients(*ours, *theirs) &&
           EqualJson(SettingsWithoutClients(inbound.Settings.Text), SettingsWithoutClients(seen->Settings));
  }

  // Reads whom the node knows by another email than this panel. All is read at one moment, or whoever gets
  // his former email back meanwhile would be deleted there for having it.
  Result<std::vector<NodeClient>> readRenamed() {
    std::vector<NodeClient> renamed;
    TRY(database_.Snapshot([&](db::Handle& handle) -> Result<void> {
      clients_ = TRY(store::ClientsOfNode(handle, node_.Id));
      for (const NodeClient& client : clients_) {
        // Until the node has reported him, somebody else may have his email there.
        const bool wasReported = client.Row.RowId || client.Row.IsBaseline;
        if (wasReported && client.Email != client.Row.Email) renamed.push_back(client);
      }
      if (!renamed.empty()) attached_ = TRY(store::AttachmentsOfNode(handle, node_.Id));
      return {};
    }));
    return renamed;
  }

  // Has the node rename the clients who were renamed here, and delete those who have left if others have got
  // their emails. Otherwise what they have used since would be lost with a push, or count for the others.
  Result<void> freeEmails(const Context& context) {
    std::vector<NodeClient> renamed = TRY(readRenamed());
    if (renamed.empty()) return {};
    const auto hasLeft = [&](const NodeClient& client) { return !client.Email || !findHome(*client.Email); };
    for (const NodeClient& client : renamed)
      if (hasLeft(client) && findHome(client.Row.Email))
        TRY(unlessRefused(client, deleteClient(context, client.Row)));
    std::erase_if(renamed, hasLeft);
    return renameAll(context, std::move(renamed));
  }

  // A node that refuses gets the inbounds all the same. If it doesn't answer, nobody knows who has the email.
  Result<void> unlessRefused(const NodeClient& client, const Result<void>& done) const {
    if (done) return {};
    if (!done.error().Is(runtime::NodeRefused)) return done;
    logger::Debug("reconcile: freeing the email {} on node {} failed: {}", client.Row.Email, node_.Name,
                  done.error().Text);
    return {};
  }

  // Returns an inbound that the client is on, here and on the node; 0 if there is none.
  std::int64_t findHome(const std::string& email) const {
    for (const auto& [inboundId, emails] : attached_)
      if (emails.contains(email) && findThere(inboundId)) return inboundId;
    return 0;
  }

  // Clients may have swapped their emails. Then one of them gets another one for a moment.
  Result<void> renameAll(const Context& context, std::vector<NodeClient> clients) {
    const auto isFree = [&](const NodeClient& client) {
      return std::ranges::none_of(clients,
                                  [&](const auto& other) { return other.Row.Email == client.Email; });
    };
    while (!clients.empty()) {
      const auto free = std::ranges::find_if(clients, isFree);
      if (free != clients.end()) {
        TRY(unlessRefused(*free, rename(context, free->Row.Email, *free->Email, *free->Email)));
        clients.erase(free);
        continue;
      }
      NodeClient& first = clients.front();
      const std::string between = fmt::format("{}-{}", *first.Email, RandomLowerText(8));
      TRY(unlessRefused(first, rename(context, first.Row.Email, *first.Email, between)));
      first.Row.Email = between;
    }
    return {};
  }

  // `email` is what the client is called here.
  Result<void> rename(const Context& context, const std::string& from, const std::string& email,
                      const std::string& to) {
    const std::int64_t home = findHome(email);
    if (!home) return {};
    const Inbound inbound = TRY(store::GetInbound(database_, home));
    const auto settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
    const json::object* entry = settings.FindClient(email);
    if (!entry) return {};
    Client client = TRY(FromJson<Client>(*entry));
    client.Email = to;
    // The node takes no earlier name than the one that it has, even if its clock is ahead.
    const SeenInbound* seen = seenOf(home);
    const SettingsDocument there = ParseOrNone(seen ? seen->Settings : "");
    ValueDates dates = DatesOf(client);
    if (const json::object* known = there.FindClient(from))
      dates.Set("email", std::max(dates.Of("email"), DatesOf(*known).Of("email")));
    SetDates(client, dates);
    TRY(remote_.UpdateClient(context, inbound, {.Email = from}, client));
    for (const auto& [inboundId, emails] : attached_)
      if (emails.contains(email)) freed_.insert(inboundId);
    return {};
  }

  // The node may have somebody else under this email by now. If nobody on its inbounds has it, the client has
  // left them all, and keeps his email there until he is deleted.
  Result<void> deleteClient(const Context& context, const NodeClientTraffic& client) {
    Client known{.Email = client.Email, .CreatedAt = client.CreatedAt};
    if (!inboundsThere_) inboundsThere_ = TRY(remote_.ListInbounds(context));
    const auto hasEmail = [&](const Inbound& inbound) {
      return std::ranges::count(inbound.ClientStats, client.Email, &ClientTraffic::Email) > 0;
    };
    if (std::ranges::none_of(*inboundsThere_, hasEmail)) return remote_.DeleteClient(context, known);
    for (const Inbound& inbound : *inboundsThere_)
      for (const ClientTraffic& row : inbound.ClientStats)
        if (row.Id == client.RowId) known.SubID = row.SubId;
    const auto isThere = [&](const Inbound& inbound) {
      return std::ranges::any_of(inbound.ClientStats, [&](const ClientTraffic& row) {
        return row.Email == client.Email && row.Id == client.RowId;
      });
    };
    for (const auto& [inboundId, there] : pairs_) {
      const auto inbound = std::ranges::find(*inboundsThere_, there->Id, &Inbound::Id);
      if (inbound == inboundsThere_->end() || !isThere(*inbound)) continue;
      freed_.insert(inboundId);
      // The node may have the client on inbounds of its own, too.
      if (node_.InboundSyncMode != "selected") return remote_.DeleteClient(context, known);
      TRY(remote_.DetachClient(context, {.Id = inboundId}, known));
    }
    return {};
  }

  // Notes before the push whom the node is about to have, and to lose.
  Result<void> noteClients(const Inbound& inbound) {
    const SeenInbound* seen = seenOf(inbound.Id);
    SettingsDocument before = ParseOrNone(seen ? seen->Settings : "");
    TakeNames(NamesSince(clients_), before);
    const SettingsDocument now = ParseOrNone(inbound.Settings.Text);
    const std::string move = fmt::format(",{}/", inbound.Id);
    std::unordered_set<std::string_view> moved;  // as noted before
    for (const NodeClient& client : clients_)
      if (client.Email && ("," + client.Row.Moved).contains(move)) moved.insert(*client.Email);
    // The node may also have people of its own there who only have the names of clients.
    const auto attached = TRY(store::AttachedEmails(database_, inbound.Id));
    const std::unordered_set<std::string_view> ours(attached.begin(), attached.end());
    std::vector<store::PushedClient> clients;
    const auto compare = [&](const SettingsDocument& settings, const SettingsDocument& other,
                             bool isJoining) {
      for (const json::value& entry : settings.Entries())
        if (entry.is_object() && !other.FindClient(EmailOf(entry)) &&
            ours.contains(EmailOf(entry)) == isJoining)
          clients.push_back({.Email = std::string(EmailOf(entry)),
                             .CreatedAt = CreationIn(entry.get_object()),
                             .IsNamed = isJoining,
                             .IsMoved = !moved.contains(EmailOf(entry))});
    };
    compare(now, before, true);
    compare(before, now, false);
    if (clients.empty()) return {};
    return writer_.Run(
        [&](store::Write& write) { return store::NoteClientsOfNode(write, node_.Id, inbound.Id, clients); });
  }

  // Notes before the push what the node is about to have, as the answer may get lost.
  Result<void> noteAddition(const Inbound& inbound) {
    const std::string tag = TagOnNode(inbound.Tag, node_.Id);
    const SeenInbound* known = seenOf(inbound.Id);
    if (known && known->Tag == tag && inbound.OriginNodeGuid.empty()) return {};
    const SeenInbound seen{
        .NodeId = node_.Id, .InboundId = inbound.Id, .Tag = tag, .Settings = inbound.Settings.Text};
    return writer_.Run([&](store::Write& write) { return store::NoteAddedInbound(write, seen); });
  }

  // An inbound that was created here may have the tag of one that the node had already. An update would
  // delete that one's clients.
  Result<void> checkOwner(const Context& context, const RemoteInboundOption& there, const Inbound& inbound) {
    if (!inboundsThere_) inboundsThere_ = TRY(remote_.ListInbounds(context));
    const auto other = std::ranges::find(*inboundsThere_, there.Id, &Inbound::Id);
    if (other == inboundsThere_->end()) return {};
    const bool isAlike = other->Remark == inbound.Remark && other->Port == inbound.Port &&
                         other->Protocol == inbound.Protocol && Trim(other->Listen) == Trim(inbound.Listen) &&
                         EqualJson(ParseJson(other->StreamSettings.Text).value_or(nullptr),
                                   ParseJson(inbound.StreamSettings.Text).value_or(nullptr));
    const auto settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
    const auto clients = SettingsDocument::Parse(other->Settings.Text);
    const auto isOurs = [&](const json::value& entry) { return settings.FindClient(EmailOf(entry)); };
    if (isAlike || !clients || std::ranges::all_of(clients->Entries(), isOurs)) return {};
    return Fail("the node has an inbound of its own with this tag");
  }

  db::Database& database_;
  store::Writer& writer_;
  runtime::Remote& remote_;
  const Node& node_;
  const Selection selection_{node_};

  std::vector<NodeInbound> inbounds_;
  std::vector<RemoteInboundOption> there_;
  std::vector<SeenInbound> seen_;
  std::optional<std::vector<Inbound>> inboundsThere_;  // there_ with the settings, if needed
  std::map<std::int64_t, const RemoteInboundOption*> pairs_;  // by id here, also of inbounds deleted here
  std::unordered_set<std::int64_t> unclear_;
  std::map<std::string, std::int64_t> owners_;  // ids here by tags there, as of now
  std::vector<NodeClient> clients_;
  std::unordered_map<std::int64_t, std::unordered_set<std::string>>
      attached_;  // emails by inbound id, if needed
  std::unordered_set<std::int64_t>
      freed_;  // ids here of inbounds whose clients were renamed or deleted there
  Reconciled done_;
};

}  // namespace

Result<Reconciled> ReconcileNode(const runtime::Remote::Hold&, const Context& context, db::Database& database,
                                 store::Writer& writer, runtime::Remote& remote, const Node& node) {
  return Reconcile(database, writer, remote, node).Run(context);
}

}  // namespace nodes
