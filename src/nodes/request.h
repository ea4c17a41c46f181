// What a request may say about a node: to add or change it, or to try it out before it is stored.
#pragma once

#include "model/node.h"

namespace nodes {

struct NodeMutationRequest {
  std::int64_t Id = 0;
  std::string Name;
  std::string Remark;
  std::string Scheme;
  std::string Address;
  std::int64_t Port = 0;
  std::string BasePath;
  std::string ApiToken;  // blank: the stored one stays
  bool ClearApiToken = false;
  bool Enable = false;
  bool AllowPrivateAddress = false;
  std::string TlsVerifyMode;
  std::string PinnedCertSha256;
  std::string InboundSyncMode;
  std::vector<std::string> InboundTags;
  std::string OutboundTag;

  static std::span<const Field> Fields();
};

enum class Purpose { Create, Change };

// Checks that the request's token, its mode and its other wishes go together, and trims the token.
Result<void> ValidateCredentials(NodeMutationRequest& request, Purpose purpose);

// Returns the node that the request describes in the form in which it is stored, except that its token is in
// plain text. Fails if it can't be reached as it is described.
Result<Node> ToNode(const NodeMutationRequest& request);

}  // namespace nodes
