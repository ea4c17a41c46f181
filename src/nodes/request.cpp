/*
 * Checks what an operator enters for a node and brings it into one form. ValidateCredentials
 * judges the token fields, which depend on whether the node is new; ToNode then copies the request
 * and normalizes the rest. ToNode doesn't check that a token is there, so callers have to run
 * ValidateCredentials first. Both stop at the first fault and name the field where there is one to
 * blame.
 */
#include "nodes/request.h"

#include "base/json/copy_fields.h"
#include "base/text/text.h"
#include "net/address_guard.h"
#include "net/certificates.h"
#include "net/url.h"

namespace nodes {
namespace {

constexpr const char* tokenRequired = "apiToken is required unless mtls is enabled\n";

// Keeps the order of first mention: " a ", "b", "a" and "" become "a" and "b". Tags are compared
// after trimming, and case matters.
std::vector<std::string> trimmedUnique(const std::vector<std::string>& tags) {
  std::vector<std::string> unique;
  for (const std::string& text : tags)
    if (std::string tag = Trim(text); !tag.empty() && std::ranges::find(unique, tag) == unique.end())
      unique.push_back(std::move(tag));
  return unique;
}

Result<void> normalize(Node& node) {
  node.Name = Trim(node.Name);
  if (node.Name.empty()) return FailAt({"name", "required"}, "node name is required\n");
  node.ApiToken = Trim(node.ApiToken);
  auto host = net::NormalizeHost(node.Address);
  if (!host) return FailAt({"address"}, "{}\n", host.error().Text);
  node.Address = *std::move(host);
  if (node.Port < 1 || node.Port > 65535) return FailAt({"port"}, "node port must be 1-65535\n");
  if (node.Scheme != "http") node.Scheme = "https";
  // A reference, so the checks below see the mode as it is after the next line has replaced an
  // unknown one.
  const std::string& mode = node.TlsVerifyMode;
  if (mode != "skip" && mode != "pin" && mode != "mtls") node.TlsVerifyMode = "verify";
  // Client certificates exist only within TLS, so plain HTTP can't go with this mode.
  if (mode == "mtls" && node.Scheme != "https")
    return FailAt({"tlsVerifyMode"}, "mtls requires the node scheme to be https\n");
  node.PinnedCertSha256 = Trim(node.PinnedCertSha256);
  // A pin left over from another mode is stored trimmed but not checked, so it doesn't block a
  // node that doesn't use it.
  if (mode == "pin")
    if (const auto pin = net::DecodeCertPin(node.PinnedCertSha256); !pin)
      return FailAt({"pinnedCertSha256"}, "{}\n", pin.error().Text);
  // Decided before the tags: with "all" they are dropped, so an old selection doesn't come back
  // when the mode changes later.
  if (node.InboundSyncMode != "selected") node.InboundSyncMode = "all";
  node.InboundTags =
      node.InboundSyncMode == "all" ? std::vector<std::string>() : trimmedUnique(node.InboundTags);
  node.BasePath = net::NormalizeBasePath(node.BasePath);
  return {};
}

}  // namespace

std::span<const Field> NodeMutationRequest::Fields() {
  using Request = NodeMutationRequest;
  // With omitempty, an empty scheme or mode passes; normalize then fills in https, verify and all.
  static constexpr Field fields[] = {
      Key<&Request::Id>("id"),
      Key<&Request::Name>("name").Must("required"),
      Key<&Request::Remark>("remark"),
      Key<&Request::Scheme>("scheme").Must("omitempty,oneof=http https"),
      Key<&Request::Address>("address").Must("required"),
      Key<&Request::Port>("port").Must("min=1,max=65535"),
      Key<&Request::BasePath>("basePath"),
      Key<&Request::ApiToken>("apiToken"),
      Key<&Request::ClearApiToken>("clearApiToken"),
      Key<&Request::Enable>("enable"),
      Key<&Request::AllowPrivateAddress>("allowPrivateAddress"),
      Key<&Request::TlsVerifyMode>("tlsVerifyMode").Must("omitempty,oneof=verify skip pin mtls"),
      Key<&Request::PinnedCertSha256>("pinnedCertSha256"),
      Key<&Request::InboundSyncMode>("inboundSyncMode").Must("omitempty,oneof=all selected"),
      Key<&Request::InboundTags>("inboundTags"),
      Key<&Request::OutboundTag>("outboundTag"),
  };
  return fields;
}

// A change without a token is no fault here, as one may be stored already. The request is
// modified: its token is trimmed first, so one of spaces counts as empty.
Result<void> ValidateCredentials(NodeMutationRequest& request, Purpose purpose) {
  request.ApiToken = Trim(request.ApiToken);
  const bool isMtls = request.TlsVerifyMode == "mtls";
  if (!request.ApiToken.empty() && request.ClearApiToken)
    return Fail("apiToken and clearApiToken are mutually exclusive\n");
  if (purpose == Purpose::Create && request.ClearApiToken)
    return Fail("credentials cannot be cleared while creating a node\n");
  if (purpose == Purpose::Create && request.ApiToken.empty() && !isMtls)
    return FailAt({"apiToken", "required"}, "{}", tokenRequired);
  // Clearing the token of an enabled node in "verify" mode fails, while the same request with
  // "mtls" passes.
  if (request.ClearApiToken && request.Enable && !isMtls)
    return FailAt({"apiToken"}, "disable the node or enable mtls before clearing its apiToken\n");
  return {};
}

Result<Node> ToNode(const NodeMutationRequest& request) {
  Node node;
  CopyCommon(request, node);
  // Set apart from the common fields, and before normalize, which trims it.
  node.ApiToken = request.ApiToken;
  TRY(normalize(node));
  return node;
}

}  // namespace nodes
