// What one write of the charge does to inbounds, and what the servers must be told after its commit. Each
// inbound is read, parsed and stored once, however many clients and steps touch it.
//
//   TRY(batch.EditInbounds(write, attachments, [](TrafficBatch::Edited& inbound, const auto& emails) {...}));
//   TRY(batch.Store(write));
#pragma once

#include <map>
#include <unordered_set>

#include "model/inbounds/document.h"
#include "store/traffic/lifecycle.h"

namespace changes {

class TrafficBatch {
 public:
  struct Edited {
    ::Inbound Inbound;  // its settings text has been moved into Settings
    std::optional<SettingsDocument> Settings;  // nullopt if they don't parse
    std::vector<Client> Enabled;
    std::vector<std::string> Disabled;

    // Calls `change` for the entries with one of the emails; it returns whether it modified the entry.
    void ChangeEntries(const std::unordered_set<std::string>& emails,
                       const std::function<bool(const std::string& email, json::object& entry)>& change);

    bool SwitchesClients() const { return !Enabled.empty() || !Disabled.empty(); }
  };
  using Edit = std::function<void(Edited& inbound, const std::unordered_set<std::string>& emails)>;

  // Calls `edit` once for each inbound of the attachments, with the emails attached to it. An inbound whose
  // settings don't parse is logged, and its entries stay as they are.
  Result<void> EditInbounds(db::Handle& handle, const std::vector<store::Attachment>& attachments,
                            const Edit& edit);

  // Stores the settings that changed, and marks the nodes dirty whose clients were enabled or disabled.
  Result<void> Store(store::Write& write) const;

  // Whether any client or inbound was renewed or switched, or has begun.
  bool HasChanges() const {
    return !Inbounds.empty() || !DisabledInbounds.empty() || !ResumedInbounds.empty() ||
           !RenewedEmails.empty() || DisabledClients;
  }

  std::map<std::int64_t, Edited> Inbounds;  // by id
  std::vector<Inbound> DisabledInbounds;
  std::vector<Inbound> ResumedInbounds;
  std::vector<std::string> RenewedEmails;
  std::size_t DisabledClients = 0;
};

}  // namespace changes
