/*
 * Creates, attaches, detaches and deletes a client across its inbounds, and replaces its external
 * links. Apart from the links, the operations run inside ChangingClients and hold the client's
 * turn while they write. Joining goes through JoinInbounds, which reports a refusal in the Joiner
 * rather than as its own error. Leaving goes through inbounds_.Change: the plan checks the stored
 * client and picks the inbounds, the edit removes the entries, and finish updates the other tables
 * in the same write.
 */
#include "changes/clients/directory.h"

#include "base/text/text.h"
#include "changes/clients/admission.h"
#include "changes/clients/targets.h"
#include "db/record.h"
#include "model/clients/dates.h"
#include "store/clients/deletion.h"
#include "store/directory/names.h"
#include "store/directory/rows.h"
#include "store/traffic/ips.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

// Refusals of a single client end with a line break, those in the report of a list don't.
tl::unexpected<Error> refusalOf(const Joiner& joiner) {
  // Needs a joiner that has a refusal. Without a refusing inbound, the error is copied, as the
  // joiner is const, and gets its line break.
  if (joiner.RefusedBy) return Wrap(*joiner.Refusal, "inbound {}", joiner.RefusedBy);
  Error refusal = *joiner.Refusal;
  refusal.Text += '\n';
  return tl::unexpected(std::move(refusal));
}

}  // namespace

// Apart from the hooks and the clock, the arguments are kept as references, so they must outlive
// the directory.
Directory::Directory(db::Database& database, store::Writer& writer, InboundClients& inbounds,
                     ClientLocks& locks, store::ClientTombstones& tombstones, core::Template& coreTemplate,
                     Hooks hooks, Clock clock)
    : database_(database),
      writer_(writer),
      inbounds_(inbounds),
      locks_(locks),
      tombstones_(tombstones),
      template_(coreTemplate),
      hooks_(std::move(hooks)),
      clock_(std::move(clock)) {}

Result<Joiner> Directory::Create(ClientCreatePayload payload, Sender sender, std::vector<std::string> named) {
  return ChangingClients(hooks_, [&]() -> Result<Joiner> {
    Client& client = payload.Client;
    const UnixMs now = clock_();
    // Taken before PrepareNewcomer works on the client, so that the dates of a sender other than
    // the panel can be put back afterwards. If it sent none, those of PrepareNewcomer stay.
    const ValueDates sent = DatesOf(client);
    TRY(PrepareNewcomer(client, now));
    if (sender == Sender::Panel) TRY(CheckNewcomersLimits(database_, client));
    else if (sent.Latest()) SetDates(client, sent);
    if (payload.InboundIds.empty())
      return FailAt({"inboundIds", "required"}, "at least one inbound is required\n");
    TRY(TRY(Targets::Find(database_, payload.InboundIds)).CheckGiven(payload.InboundIds, client));
    // Locks the email as PrepareNewcomer has left it, which is the one that is stored.
    const auto turn = locks_.LockClients({client.Email});
    if (sender == Sender::Master) {
      // A write of its own, done before the lookup below, so that a namesake on no inbound is out
      // of the way by then.
      TRY(writer_.Run([&](store::Write& write) { return store::MakeWayFor(write, {client}); }));
      // Until the master has heard of his other name, there would be two of him.
      if (TRY(store::ClientNames::Find(database_, {}, {client.SubID})).HasUnderOtherEmail(client))
        return Fail("{} has another email here\n", client.Email);
    }

    payload.InboundIds = EachOnce(payload.InboundIds);
    std::vector<Joiner> joiners{{.Wish = std::move(payload), .Named = std::move(named)}};
    TRY(JoinInbounds(turn, inbounds_, joiners, sender));
    Joiner& joiner = joiners.front();
    // JoinInbounds can succeed although this client was refused, so its result alone isn't enough.
    if (joiner.Refusal) return refusalOf(joiner);
    if (joiner.MayGoOn) hooks_.EnforceLimits();
    return std::move(joiner);
  });
}

Result<void> Directory::AttachByEmail(const std::string& email, const InboundIds& inboundIds) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    const auto turn = locks_.LockClients({email});
    if (email.empty()) return Fail("client email is required\n");
    const ClientRecord client = TRY(store::GetRecordByEmail(database_, email));
    // The wish is made from the stored record, so he joins the new inbounds with the values he has
    // already.
    std::vector<Joiner> joiners{{.Wish = {.Client = ToClient(client), .InboundIds = EachOnce(inboundIds)}}};
    TRY(JoinInbounds(turn, inbounds_, joiners, Sender::Panel));
    if (joiners.front().Refusal) return refusalOf(joiners.front());
    return {};
  });
}

Result<void> Directory::DetachByEmailMany(const std::string& email, const InboundIds& inboundIds,
                                          Sender sender, const Client& known) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    const auto turn = locks_.LockClients({email});
    const auto plan = [&](db::Handle& handle, const store::StoredClients& stored) -> Result<InboundIds> {
      const ClientRecord* client = stored.Find(email);
      if (!client) return FailAs(db::NotFound, "record not found");
      TRY(CheckIsMeant(*client, known));
      // A date of 0 means that the sender doesn't tell one, and skips this comparison.
      if (known.UpdatedAt && DatesOf(*client).HasLater(DatesOf(known)))
        return FailAs(ChangedSince, "client {} has been changed meanwhile", email);
      // Asked for 3, 5 and 9, a client on 3 and 5 leaves these two. If 5 no longer exists, the
      // next check fails the whole operation instead of leaving 3 alone.
      const InboundIds leaving = EachOnce(Among(inboundIds, stored.InboundsOf(*client)));
      if (TRY(Targets::Find(handle, leaving)).Existing(leaving) != leaving)
        return FailAs(db::NotFound, "record not found");
      return leaving;
    };
    const auto finish = [&](store::Write& write) -> Result<void> {
      return sender == Sender::Master ? store::MarkSyncOrphans(write, {email}) : Result<void>();
    };
    const auto edit = [&](ClientsEdit& inbound) { return RemoveClients(inbound, {email}); };
    return NoneRefused(
        TRY(inbounds_.Change(turn, {.Emails = {email}, .Plan = plan, .Edit = edit, .Finish = finish})));
  });
}

Result<void> Directory::DeleteByEmail(const std::string& email, bool keepsTraffic, const Client& known) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    if (email.empty()) return Fail("client email is required\n");
    const auto turn = locks_.LockClients({email});
    std::vector<ClientRecord> leaving;
    const auto plan = [&](db::Handle& handle, const store::StoredClients& stored) -> Result<InboundIds> {
      // The plan may run again, and finish must see only the records of the last run.
      leaving.clear();
      if (const ClientRecord* client = stored.Find(email)) {
        TRY(CheckIsMeant(*client, known));
        leaving.push_back(*client);
        return stored.InboundsOf(*client);
      }
      // Without a directory row, entries in the inbounds can still name the client. It is unknown
      // only if there are none of these either.
      const InboundIds ids = TRY(store::FindInboundIdsByClientEmail(handle, email));
      if (ids.empty())
        return FailAs(db::NotFound, "client {} not found in any inbound or client record\n", Quoted(email));
      return ids;
    };
    const auto edit = [&](ClientsEdit& inbound) {
      // Tells the edit that the client goes for good; DetachByEmailMany leaves this unset.
      inbound.DeletesClients = true;
      return RemoveClients(inbound, {email});
    };
    const auto finish = [&](store::Write& write) -> Result<void> {
      if (!leaving.empty()) {
        // Only a committed deletion may leave tombstones. The callback refers to `leaving`, which
        // is declared outside the change and so outlives the commit.
        write.OnCommit([&] { tombstones_.Add(leaving); });
        return store::DeleteClientRecords(
            write, leaving, keepsTraffic ? store::TrafficData::Kept : store::TrafficData::Deleted);
      }
      // Without a record there is nothing to hand to DeleteClientRecords, so the traffic and the
      // IPs are deleted by email.
      if (keepsTraffic) return {};
      TRY(store::DelClientStats(write, {email}));
      return store::DelClientIPs(write, {email});
    };
    return NoneRefused(
        TRY(inbounds_.Change(turn, {.Emails = {email}, .Plan = plan, .Edit = edit, .Finish = finish})));
  });
}

Result<void> Directory::SetExternalLinksByEmail(const std::string& email,
                                                const std::vector<store::ExternalLinkInput>& links) {
  // Runs outside ChangingClients, so it notifies the pages itself, and a failed write returns
  // before that.
  TRY(writer_.Run([&](store::Write& write) { return store::SetExternalLinksByEmail(write, email, links); }));
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

}  // namespace changes
