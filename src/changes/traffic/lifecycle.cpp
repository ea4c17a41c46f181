/*
 * Takes clients through their terms: the first traffic starts a delayed one, a due one is renewed,
 * one that is out of time or quota is ended, and one that is within its limits again is resumed.
 * Rows in the database are written first and the JSON entries of the inbounds follow, except for
 * new member values, where the row is taken from the changed entry. The batch gathers the edited
 * inbounds and whom to enable or disable in them. Where the clock is uncertain, clients are
 * renewed and ended by the earliest possible moment but resumed by the latest, so that nobody is
 * switched back and forth.
 */
#include "changes/traffic/lifecycle.h"

#include "base/json/json_members.h"
#include "changes/clients/inbound_clients.h"
#include "core/assembly/inbound_config.h"
#include "model/clients/dates.h"
#include "model/clients/emails_of.h"
#include "model/clients/shared.h"
#include "model/protocols/shadowsocks.h"
#include "model/traffic/renewal.h"
#include "store/inbounds/earlier.h"
#include "store/nodes/pending.h"
#include "store/traffic/calendars.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

using Emails = std::vector<std::string>;
using People = std::unordered_set<std::string>;

// How long a client whom his nodes renew waits for their report. Then he is renewed here, too: nobody may
// lose paid time, or be told that it is over, because a node is down.
constexpr UnixMs nodePatience = 15'000;

// How long after its expiry a client is left to its renewal. That works in whole seconds, and may round the
// expiry up by one.
constexpr UnixMs renewalDelay = 2'000;
// 17 seconds: this panel steps in for the nodes after 15, and its own renewal may take 2 more.
constexpr UnixMs nodeRenewalDelay = nodePatience + renewalDelay;

// Cuts off the milliseconds: 5'999 becomes 5'000.
UnixMs wholeSeconds(UnixMs moment) { return moment / 1000 * 1000; }

// By whose calendar and clock clients are renewed and ended.
class Leaders {
 public:
  // Finds out once which of `clients` a master leads. Pass everybody who will be asked about, as a
  // client who isn't in the list counts as led by this panel.
  static Result<Leaders> Of(store::Write& write, const store::Settings& settings, const Emails& clients) {
    auto calendars = TRY(store::Calendars::Read(write, settings, write.Now));
    People led = TRY(calendars.LedClients(write, clients));
    return Leaders(std::move(calendars), std::move(led));
  }

  const Calendar& CalendarOf(const std::string& email) const { return calendars_.Of(leaderOf(email)); }
  UnixMs TimeOf(const std::string& email, UnixMs now) const {
    return calendars_.TimeOf(leaderOf(email), now);
  }

 private:
  // Private, so that an object only comes from `Of`, with both parts read in the same write.
  Leaders(store::Calendars calendars, People led) : calendars_(std::move(calendars)), led_(std::move(led)) {}

  store::Leader leaderOf(const std::string& email) const {
    return led_.contains(email) ? store::Leader::Master : store::Leader::ThisPanel;
  }

  store::Calendars calendars_;
  People led_;
};

// Returns the clients that advance by at least one period, with their new expiry and count. Who has missed
// several periods was due when the first of them ended.
std::vector<store::Renewal> catchUp(std::vector<ClientTraffic> due, UnixMs now, const Leaders& leaders) {
  std::vector<store::Renewal> renewals;
  for (ClientTraffic& client : due) {
    const CaughtUp reached =
        CatchUpClientRenewal(client, leaders.TimeOf(client.Email, now), leaders.CalendarOf(client.Email));
    // The clients passed in are only candidates. By the time and calendar of his own leader, one
    // may not be due yet, and then he is left as he is.
    if (!reached.Renewals) continue;
    // Puts the new expiry into the row and keeps the old one as the moment he was due. With 3
    // periods caught up at once, the count grows by 3, but `dueAt` is still the end of the first.
    const UnixMs dueAt = std::exchange(client.ExpiryTime, reached.Expiry);
    client.ResetCount += reached.Renewals;
    renewals.push_back({std::move(client), dueAt});
  }
  return renewals;
}

Result<void> renewEntries(store::Write& write, const std::vector<store::Renewal>& renewals,
                          const People& enabled, TrafficBatch& batch) {
  // Holds views and pointers into `renewals`, which must therefore stay unchanged until the
  // inbounds are edited.
  std::unordered_map<std::string_view, const store::Renewal*> byEmail;
  Emails clients;
  for (const store::Renewal& renewal : renewals) {
    byEmail[renewal.Client.Email] = &renewal;
    clients.push_back(renewal.Client.Email);
  }
  const auto attachments = TRY(store::AttachmentsOf(write, clients));
  return batch.EditInbounds(write, attachments, [&](TrafficBatch::Edited& inbound, const People& emails) {
    People admitted;  // an inbound may list an email twice
    inbound.ChangeEntries(emails, [&](const std::string& email, json::object& entry) {
      const auto& [client, dueAt] = *byEmail.at(email);
      entry["expiryTime"] = client.ExpiryTime;
      // Dated by when the renewal was due and not by the present, so that the date doesn't depend
      // on how late this panel got to it.
      TakeDates(entry, {"expiryTime", "enable"}, ValueDates(dueAt));
      // Clients who were enabled all along, or whose new expiry has passed already, only get the
      // new expiry and dates.
      if (!enabled.contains(email)) return true;
      entry["enable"] = true;
      // The core refuses the account of a malformed entry, and then catches up from the directory.
      if (admitted.insert(email).second)
        inbound.Enabled.push_back(FromJson<Client>(entry).value_or(Client{.Email = email}));
      return true;
    });
  });
}

// Whether the client has other credentials, or anything else new that the core reads of him.
bool changesAccount(std::string_view protocol, const json::object& before, const json::object& now) {
  // Null and "" count as the same, so a member that goes from one to the other doesn't make the
  // account a new one. A change from "" to "abc" does.
  const auto isNew = [&](std::string_view key) {
    const json::value &old = At(before, key), &next = At(now, key);
    const auto isBlank = [](const json::value& value) { return value.is_null() || value == ""; };
    return !EqualJson(old, next) && !(isBlank(old) && isBlank(next));
  };
  // The shared credentials are compared whatever the protocol, the other members only if the core
  // reads them for this one.
  return std::ranges::any_of(SharedCredentials, isNew, &SharedCredential::Key) ||
         std::ranges::any_of(core::ClientMembersOf(protocol), isNew);
}

// Returns the clients that are depleted only by an expiry which their renewal has yet to see.
Result<People> awaitingRenewal(store::Write& write, const std::vector<ClientTraffic>& depleted,
                               const std::vector<store::Attachment>& attachments) {
  // Only clients with renewals left can be waiting for one. For the others, the expiry is final.
  People renewable;
  for (const ClientTraffic& client : depleted)
    if (HasRenewalsLeft(client)) renewable.insert(client.Email);
  People here;
  People byNodes;
  for (const store::Attachment& attachment : attachments)
    if (renewable.contains(attachment.Email))
      (attachment.IsRenewedHere ? here : byNodes).insert(attachment.Email);
  // Who is on both kinds of inbounds is renewed here, so the shorter wait holds for him.
  std::erase_if(byNodes, [&](const std::string& email) { return here.contains(email); });

  People spared;
  for (const auto& [people, delay] : {std::pair(&here, renewalDelay), {&byNodes, nodeRenewalDelay}}) {
    if (people->empty()) continue;
    const Emails emails(people->begin(), people->end());
    // Asks who was already depleted `delay` ago. Such a client has waited longer than his renewal
    // may take, or has used up his quota, and isn't spared. Someone who expired 5 seconds ago is
    // spared if nodes renew him (17 seconds), but not if this panel does (2 seconds).
    for (const std::string& email : TRY(store::DepletedEmails(write, emails, write.Present.Earliest - delay)))
      people->erase(email);
    spared.merge(*people);
  }
  return spared;
}

// Returns those of the depleted clients who aren't by the clock of the master that leads them.
Result<People> withTimeLeft(store::Write& write, const store::Settings& settings, Emails depleted) {
  const UnixMs now = write.Present.Earliest;
  const Leaders leaders = TRY(Leaders::Of(write, settings, depleted));
  // Where the leader's time equals this panel's, asking again would give the same answer, so these
  // clients stay depleted.
  std::erase_if(depleted, [&](const std::string& email) { return leaders.TimeOf(email, now) == now; });
  People left(depleted.begin(), depleted.end());
  // Must come before `depleted[0]` is read below.
  if (left.empty()) return left;
  // The time depends only on the leader. All who are left are led by a master, so the time of the
  // first one serves for all of them.
  for (const std::string& email :
       TRY(store::DepletedEmails(write, depleted, leaders.TimeOf(depleted[0], now))))
    left.erase(email);
  return left;
}

}  // namespace

Result<std::vector<store::ClientLimits>> FindDelayedStarts(store::Write& write,
                                                           const store::TrafficSums& used) {
  std::vector<store::ClientLimits> starts;
  // A term that begins now would begin at a wrong moment. The clients stay delayed, and a later
  // call finds them when they have traffic again.
  if (!write.Present.IsCertain()) return starts;
  for (auto& [email, expiry] : TRY(store::DelayedClients(write))) {
    // Traffic in this batch is the sign that the client has begun to use his account.
    if (!used.ByName().contains(email)) continue;
    // A delayed term is stored as a negative duration: -2'592'000'000 means 30 days from the first
    // use. It is bounded before the sign is turned, so that even the smallest integer can be
    // negated.
    const UnixMs duration = -std::max(expiry, -LatestRenewal);
    starts.push_back({.Email = std::move(email), .ExpiryTime = write.Now + duration});
  }
  return starts;
}

Result<void> StartDelayedClients(store::Write& write, std::vector<store::ClientLimits> clients,
                                 TrafficBatch& batch) {
  const auto attachments = TRY(store::AttachmentsOf(write, EmailsOf(clients)));
  if (attachments.empty()) return {};
  People attached;
  for (const store::Attachment& attachment : attachments) attached.insert(attachment.Email);
  // Clients on no inbound are dropped before any row is written. They stay delayed, as their term
  // must begin in the row and in the entries together.
  std::erase_if(clients, [&](const store::ClientLimits& client) { return !attached.contains(client.Email); });
  TRY(store::SetClientLimits(write, clients));

  std::unordered_map<std::string_view, UnixMs> expiries;
  // Each client must come with an ExpiryTime, as `FindDelayedStarts` provides it.
  for (const store::ClientLimits& client : clients) expiries[client.Email] = *client.ExpiryTime;
  return batch.EditInbounds(write, attachments, [&](TrafficBatch::Edited& inbound, const People& emails) {
    inbound.ChangeEntries(emails, [&](const std::string& email, json::object& entry) {
      entry["expiryTime"] = expiries.at(email);
      return true;
    });
  });
}

Result<void> SetClientStates(store::Write& write, const std::vector<ClientState>& clients,
                             TrafficBatch& batch) {
  if (clients.empty()) return {};
  // The keys are views into `clients`, which has to stay unchanged while the map is in use.
  std::unordered_map<std::string_view, const ClientState*> states;
  std::vector<store::ClientLimits> limits;
  for (const ClientState& client : clients) {
    states[client.Email] = &client;
    limits.push_back({.Email = client.Email, .ExpiryTime = client.ExpiryTime, .Total = client.Total});
  }
  // The new limits must be stored before `DepletedEmails` is asked below, which would otherwise
  // judge by the old expiry and quota.
  TRY(store::SetClientLimits(write, limits));
  Emails on;
  Emails off;
  for (const auto& [email, state] : states) (state->Enable ? on : off).emplace_back(email);
  // Tells those who are off because their time or quota is over from those who were switched off
  // on purpose. Only the former are marked as ended, so that `ResumeClients` may let them in again
  // later.
  const Emails ended = TRY(store::DepletedEmails(write, off, write.Present.Latest));
  if (!on.empty()) TRY(store::SetClientsEnabled(write, on, true));
  if (!off.empty()) TRY(store::SetClientsEnabled(write, off, false));
  if (!ended.empty()) TRY(store::EndClients(write, ended, write.Present.Latest));
  const auto attachments = TRY(store::AttachmentsOf(write, EmailsOf(clients)));
  return batch.EditInbounds(write, attachments, [&](TrafficBatch::Edited& inbound, const People& emails) {
    inbound.ChangeEntries(emails, [&](const std::string& email, json::object& entry) {
      const ClientState& state = *states.at(email);
      // Has to be asked before "enable" is overwritten below. Only a real switch is passed on, not
      // a state that the entry already had.
      if (IsEnabled(entry) != state.Enable) {
        if (state.Enable) inbound.Enabled.push_back(FromJson<Client>(entry).value_or(Client{.Email = email}));
        else inbound.Disabled.push_back(email);
      }
      // The copy shows at the end whether anything has changed, be it only a date.
      const json::object before = entry;
      entry["expiryTime"] = state.ExpiryTime;
      entry["enable"] = state.Enable;
      if (state.Total) entry["totalGB"] = *state.Total;
      TakeDates(entry, {"expiryTime", "enable", "totalGB"}, state.Dates);
      return entry != before;
    });
  });
}

Result<void> SetClientValues(store::Write& write, const std::vector<ClientValues>& clients,
                             TrafficBatch& batch) {
  if (clients.empty()) return {};
  // A client may come with several sets of values. They are applied in the given order, so that a
  // later one wins for the same member.
  std::unordered_map<std::string_view, std::vector<const ClientValues*>> values;
  for (const ClientValues& client : clients) values[client.Email].push_back(&client);
  std::unordered_map<std::string, Client> changed;
  const auto attachments = TRY(store::AttachmentsOf(write, EmailsOf(clients)));
  TRY(batch.EditInbounds(write, attachments, [&](TrafficBatch::Edited& inbound, const People& emails) {
    // With a Shadowsocks 2022 method, the length of a key depends on the method. Such an inbound
    // keeps its own passwords, and a given one is passed over below.
    const bool hasOwnKeys =
        inbound.Settings && Shadowsocks2022KeyBytes(FindText(inbound.Settings->Root(), "method"));
    inbound.ChangeEntries(emails, [&](const std::string& email, json::object& entry) {
      const json::object before = entry;
      bool hasNew = false;
      for (const ClientValues* given : values.at(email)) {
        hasNew |= !given->Members.empty();
        // Confirmed members get a new date though their value stays. Each member that is written
        // joins them, while a password that is passed over doesn't.
        ValueKeys keys = given->Confirmed;
        for (const auto& [key, value] : given->Members)
          if (key != "password" || !hasOwnKeys) entry[keys.emplace_back(key)] = value;
        TakeDates(entry, keys, given->Dates);
      }
      // The failure here is no error, but the short way out when no member was given. An entry
      // that can't be read as a client takes the same way: its changes are kept, but no row is
      // updated from it.
      auto client = hasNew ? FromJson<Client>(entry) : Fail("only the dates are new");
      if (!client) return entry != before;
      // A client who is off isn't passed on, and neither is a change that the core doesn't read,
      // such as one of a comment.
      if (client->Enable && changesAccount(inbound.Inbound.Protocol, before, entry))
        inbound.Enabled.push_back(*client);
      changed[email] = *std::move(client);
      return entry != before;
    });
  }));
  // Done after all the inbounds, so that each client's row is written once. If he is on several,
  // the entry that was edited last counts.
  for (const auto& [email, client] : changed) TRY(store::UpdateClientStat(write, email, client));
  return {};
}

Result<void> AutoRenewClients(store::Write& write, const store::Settings& settings, TrafficBatch& batch) {
  // The earliest moment, in whole seconds: nobody is renewed before his term is surely over.
  const UnixMs now = wholeSeconds(write.Present.Earliest);
  // The second moment lies 15 seconds back and is for clients whom nodes renew, so that their own
  // report can come first.
  auto due = TRY(store::ClientsDueForRenewal(write, now, now - nodePatience));
  if (due.empty()) return {};
  // Must come before `catchUp`, which takes the rows out of `due`.
  const Leaders leaders = TRY(Leaders::Of(write, settings, EmailsOf(due)));
  const std::vector<store::Renewal> renewals = catchUp(std::move(due), now, leaders);
  if (renewals.empty()) return {};

  Emails enabled;
  std::map<std::string, UnixMs> resets;
  for (const auto& [client, dueAt] : renewals) {
    batch.RenewedEmails.push_back(client.Email);
    resets[client.Email] = dueAt;
    // After catching up, the expiry may still lie in the past, for instance if the renewals have
    // run out. Such a client is saved with the new expiry but not enabled.
    const bool isValid = client.ExpiryTime > leaders.TimeOf(client.Email, now);
    if (isValid && !client.Enable) enabled.push_back(client.Email);
  }
  TRY(store::SaveRenewals(write, renewals));
  TRY(store::ZeroRenewedClients(write, batch.RenewedEmails));
  // A node that gets the new expiry before its own charge has run renews nothing, and would keep its
  // counters.
  TRY(store::QueueRenewalResets(write, resets));
  if (!enabled.empty()) TRY(store::SetClientsEnabled(write, enabled, true));
  return renewEntries(write, renewals, People(enabled.begin(), enabled.end()), batch);
}

// The counterpart of `DisableInvalidClients`. It asks only for clients who were marked as ended,
// so one who was switched off on purpose stays off. He must be within his limits even at the
// latest moment that the clock allows.
Result<void> ResumeClients(store::Write& write, TrafficBatch& batch) {
  const Emails emails = TRY(store::EndedClientsWithinLimits(write, write.Present.Latest));
  if (emails.empty()) return {};
  TRY(store::SetClientsEnabled(write, emails, true));
  const auto attachments = TRY(store::AttachmentsOf(write, emails));
  return batch.EditInbounds(write, attachments, [&](TrafficBatch::Edited& inbound, const People& there) {
    inbound.ChangeEntries(there, [&](const std::string& email, json::object& entry) {
      // Set before the entry is read as a client, so that the one handed on is already enabled.
      entry["enable"] = true;
      inbound.Enabled.push_back(FromJson<Client>(entry).value_or(Client{.Email = email}));
      return true;
    });
  });
}

Result<void> DisableInvalidClients(store::Write& write, const store::Settings& settings,
                                   TrafficBatch& batch) {
  auto depleted = TRY(store::EnabledDepletedClients(write, write.Present.Earliest));
  if (depleted.empty()) return {};
  auto attachments = TRY(store::AttachmentsOf(write, EmailsOf(depleted)));
  // Needs the attachments of all the depleted clients, because they tell whether this panel or a
  // node renews each one.
  People spared = TRY(awaitingRenewal(write, depleted, attachments));
  spared.merge(TRY(withTimeLeft(write, settings, EmailsOf(depleted))));
  // Serves for both lists, as the rows of each have an Email. Were only one filtered, a spared
  // client would lose his access in the row or in the inbounds alone.
  const auto isSpared = [&](const auto& row) { return spared.contains(row.Email); };
  std::erase_if(depleted, isSpared);
  std::erase_if(attachments, isSpared);
  if (depleted.empty()) return {};

  TRY(store::EndClients(write, EmailsOf(depleted), write.Present.Earliest));
  // Counts clients and not entries: one who is on three inbounds counts once.
  batch.DisabledClients = depleted.size();
  return batch.EditInbounds(write, attachments, [&](TrafficBatch::Edited& inbound, const People& emails) {
    // Names everybody who has ended here, even if his entry already says that he is off. Only the
    // entries that still say otherwise are changed below.
    inbound.Disabled.assign(emails.begin(), emails.end());
    inbound.ChangeEntries(emails, [&](const std::string&, json::object& entry) {
      if (!IsEnabled(entry)) return false;
      entry["enable"] = false;
      return true;
    });
  });
}

Result<void> SwitchInbounds(store::Write& write, const Hooks& hooks, TrafficBatch& batch) {
  // Resuming goes by the latest moment and disabling by the earliest. If the present lies between
  // second 100 and 110, an inbound that expires at 105 is neither resumed nor disabled, and stays
  // as it is until the clock is clearer.
  batch.ResumedInbounds = TRY(store::ResumeInbounds(write, wholeSeconds(write.Present.Latest)));
  batch.DisabledInbounds = TRY(store::DisableDepletedInbounds(write, wholeSeconds(write.Present.Earliest)));
  for (const Inbound& inbound : batch.ResumedInbounds)
    TRY(store::NoteSwitch(write, inbound, true, hooks.ToldOf));
  for (const Inbound& inbound : batch.DisabledInbounds)
    TRY(store::NoteSwitch(write, inbound, false, hooks.ToldOf));
  return {};
}

}  // namespace changes
