// External links: share links and subscriptions of other servers that are added to a client's subscription.
#pragma once

#include "model/clients/rows.h"
#include "store/writer.h"

namespace store {

struct ExternalLinkInput {
  std::string Kind;  // "link" or "subscription"; "" means "link"
  std::string Value;
  std::string Remark;
  bool Enable = true;
  UnixMs ExpiryTime = 0;
  std::string NamePrefix;

  static std::span<const Field> Fields();
};

Result<std::vector<ClientExternalLink>> GetExternalLinksForRecord(db::Handle& handle, std::int64_t clientId);

// Validates the links and replaces the client's list with them, skipping those with a blank value. A link
// that was in the list before keeps the time and error of its last fetch. Fails with db::NotFound if there is
// no such client.
Result<void> SetExternalLinksByEmail(Write& write, const std::string& email,
                                     const std::vector<ExternalLinkInput>& links);

// The address of a subscription of another server, which several clients may have.
struct ExternalSubscription {
  std::string Url;
  bool Enable = false;  // for any of them
  bool HasDelivered = false;  // the latest fetch succeeded
};
Result<std::vector<ExternalSubscription>> ListExternalSubscriptions(db::Handle& handle);

// Stores the time and the error, "" for none, of a fetch in every external subscription with this URL.
Result<void> RecordExternalSubscriptionFetch(Write& write, const std::string& url, const std::string& error);

}  // namespace store
