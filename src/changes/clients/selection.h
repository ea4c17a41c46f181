// The clients that a bulk request names, and the outcome for each. A client that is "left out" has failed and
// takes no part in the remaining steps. Not thread-safe.
#pragma once

#include <map>
#include <unordered_set>

#include "changes/clients/inbound_clients.h"
#include "model/clients/record.h"
#include "model/emails.h"

namespace changes {

struct SkippedClient {
  std::string Email;
  std::string Reason;
  ::Fault Fault;
  bool Changed = false;  // whether he got the rest of what the request asked for

  // 0 if he is unknown. By the time that the answer is read, he may have another name.
  std::int64_t ClientId = 0;

  static std::span<const Field> Fields();
};

// Blames an inbound for an error that blames no value of the client.
SkippedClient SkippedFor(Error reason, std::string email);

class Selection {
 public:
  using Emails = std::vector<std::string>;
  using People = std::unordered_set<std::string>;

  explicit Selection(const Emails& emails) : emails_(TrimmedUniqueEmails(emails)) {}

  // What becomes of the clients. Like those of ClientsOperation, its functions may run several times.
  struct Operation {
    // Optional. Decides by Clients(), which are as stored, and may Report some.
    std::function<void()> Plan = {};

    // Optional. Returns on which of a client's inbounds he changes; otherwise it is all.
    std::function<InboundIds(const ClientRecord&, const InboundIds& attached)> Where = {};

    // Changes these clients on one inbound, and returns whom it has. Several run in parallel.
    std::function<Result<People>(ClientsEdit& edit, const People& emails)> Edit;

    // Runs at the end of the write.
    store::Writer::Work Finish;
  };

  // Carries the operation out in one write. Unknown emails are left out with the reason "client not found".
  // If an inbound refuses, its clients are left out and change nowhere. A client whose entry is missing from
  // an inbound is left out too, but changes on its others.
  Result<void> Change(const ClientLocks::Turn& turn, InboundClients& inbounds, const Operation& operation);

  // Returns the clients that exist, in the order of the request.
  const std::vector<ClientRecord>& Clients() const { return clients_; }

  // Returns the clients that are not left out.
  std::vector<ClientRecord> Remaining() const;

  // Returns the clients whose rows must get the new values: those that remain, and those that are left out
  // although one of their entries has changed.
  std::vector<ClientRecord> Affected() const;

  // Lists the client in Skipped without leaving it out, once for each report.
  void Report(const std::string& email, const Error& reason) { reports_.emplace(email, reason); }

  // Returns the date that the client's row gets with a decision, or 0 if an entry of his tells it.
  UnixMs DateWithoutEntry(const ClientRecord& client, UnixMs now) const;

  bool IsLeftOut(const std::string& email) const { return leftOut_.contains(email); }

  // Returns the clients that are left out or reported, sorted by email. `changed` are those who have got
  // something of what the request asks for.
  std::vector<SkippedClient> Skipped(const People& changed) const;

  // Like the above, for a request that asks for one thing: only those have it whom an inbound lacks, and who
  // are on others.
  std::vector<SkippedClient> Skipped() const;

 private:
  InboundIds plan(const store::StoredClients& stored, const Operation& operation);
  void noteMissing();

  const Emails emails_;
  std::map<std::string, Error> leftOut_;  // with the reasons

  // What the latest plan has found.
  std::vector<ClientRecord> clients_;
  std::multimap<std::string, Error> reports_;
  std::map<std::int64_t, People> wanted_;  // by inbound
  std::map<std::int64_t, std::optional<People>> found_;  // by inbound; nullopt if that is gone
};

}  // namespace changes
