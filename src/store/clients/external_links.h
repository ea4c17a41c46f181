// Links and subscriptions of others that a client gets with its own.
#pragma once

#include <functional>

#include "model/clients/rows.h"
#include "store/writer.h"

namespace store {

struct ExternalLinkInput {
  std::string Kind;  // "link", "subscription", "" for a link
  std::string Value;
  std::string Remark;
  bool Enable = true;
  UnixMs ExpiryTime = 0;
  std::string NamePrefix;

  static std::span<const Field> Fields();
};

// Whether a text is a share link.
using IsShareLink = std::function<bool(const std::string& text)>;

Result<std::vector<ClientExternalLink>> GetExternalLinksForRecord(db::Handle& handle, std::int64_t clientId);

// Replaces the list. Links that stay keep what their last fetch brought.
Result<void> SetExternalLinksForRecord(Write& write, std::int64_t clientId,
                                       const std::vector<ExternalLinkInput>& links,
                                       const IsShareLink& isShareLink);
Result<void> SetExternalLinksByEmail(Write& write, const std::string& email,
                                     const std::vector<ExternalLinkInput>& links,
                                     const IsShareLink& isShareLink);

}  // namespace store
