// The clients that a bulk request names, and the outcome for each. A client that is "left out" has failed and
// takes no part in the remaining steps. Not thread-safe.
#pragma once

#include <map>
#include <unordered_set>

#include "changes/clients/bulk.h"
#include "model/clients/record.h"

namespace changes {

class Selection {
 public:
  using Emails = std::vector<std::string>;

  // Loads the clients. Unknown emails are left out with the reason "client not found".
  static Result<Selection> Of(db::Handle& handle, const Emails& emails);

  const std::vector<ClientRecord>& Clients() const { return clients_; }

  using Step = std::function<Result<void>(std::int64_t inboundId, const Emails& emails)>;

  // Calls `step` once for each inbound that has any of the clients, several in parallel. If a step fails, the
  // clients of its inbound are left out.
  Result<void> OnTheirInbounds(db::Handle& handle, const Step& step);

  // Edits one client's entry and returns whether it changed it.
  using Change = std::function<bool(const std::string& email, json::object& client)>;

  // Called once for each inbound; returns the function that edits its entries.
  using Edit = std::function<Change(ClientsEdit& edit)>;

  // Edits the entries of `clients` and runs `finish`, all in one write; see InboundClients::ChangeTogether.
  // If an inbound fails, its clients are left out and change nowhere. A client whose entry is missing from an
  // inbound is left out too, but changes on its others.
  Result<void> ChangeOnInbounds(db::Handle& handle, InboundClients& inbounds,
                                std::vector<ClientRecord> clients, const Edit& edit,
                                const store::Writer::Work& finish, const InboundClients::Replan& replan = {});

  // Lists the client in Skipped without leaving it out. Only a client's first reason is kept.
  void Report(const std::string& email, const std::string& reason) { reasons_.try_emplace(email, reason); }

  // Like Report, and also excludes the client from Remaining.
  void LeaveOut(const std::string& email, const std::string& reason);

  bool IsLeftOut(const std::string& email) const { return leftOut_.contains(email); }
  bool IsReported(const std::string& email) const { return reasons_.contains(email); }

  // Returns the clients that are not left out.
  std::vector<ClientRecord> Remaining() const;

  // Returns the clients whose rows must get the new values: those that remain, and those that are left out
  // although ChangeOnInbounds has edited one of their entries.
  std::vector<ClientRecord> Affected() const;

  // Returns the reported clients, sorted by email.
  std::vector<SkippedClient> Skipped() const;

 private:
  std::vector<ClientRecord> clients_;  // as loaded, in the order of the request
  std::map<std::string, std::string> reasons_;
  std::unordered_set<std::string> leftOut_;
  std::unordered_set<std::string> edited_;
};

std::vector<std::string> EmailsOf(const std::vector<ClientRecord>& clients);

}  // namespace changes
