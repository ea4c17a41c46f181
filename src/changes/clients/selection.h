// The clients that a request names, and what becomes of each.
#pragma once

#include <map>
#include <unordered_set>

#include "changes/clients/bulk.h"
#include "model/clients/record.h"

namespace changes {

class Selection {
 public:
  using Emails = std::vector<std::string>;

  // Emails that nobody has are left out: "client not found".
  static Result<Selection> Of(db::Handle& handle, const Emails& emails);

  const std::vector<ClientRecord>& Clients() const { return clients_; }

  // Calls the step once for each inbound that has any of the clients, several at the same time. Clients of an
  // inbound that fails are left out.
  using Step = std::function<Result<void>(std::int64_t inboundId, const Emails& emails)>;
  Result<void> OnTheirInbounds(db::Handle& handle, const std::vector<ClientRecord>& clients,
                               const Step& step);

  // The same with an edit of each inbound. Clients that its settings lack are left out too. The edit hands
  // over the clients' entries and answers whether it changed one.
  using Change = std::function<bool(const std::string& email, json::object& client)>;
  using Edit = std::function<Change(ClientsEdit& edit)>;
  Result<void> ChangeOnInbounds(db::Handle& handle, InboundClients& inbounds,
                                const std::vector<ClientRecord>& clients, const Edit& edit);

  // The first reason of a client is the one that is reported.
  void Report(const std::string& email, const std::string& reason) { reasons_.try_emplace(email, reason); }
  void LeaveOut(const std::string& email, const std::string& reason);

  bool IsLeftOut(const std::string& email) const { return leftOut_.contains(email); }
  bool IsReported(const std::string& email) const { return reasons_.contains(email); }
  std::vector<ClientRecord> Remaining() const;
  std::vector<SkippedClient> Skipped() const;

 private:
  std::vector<ClientRecord> clients_;  // as they were, in the order of the request
  std::map<std::string, std::string> reasons_;
  std::unordered_set<std::string> leftOut_;
};

std::vector<std::string> EmailsOf(const std::vector<ClientRecord>& clients);

}  // namespace changes
