/*
 * Checks the rules for a request before it becomes a node, without a database or a network. ToNode
 * brings the fields into one form or refuses them, while ValidateCredentials judges the token
 * separately, since that depends on whether a node is created or changed. Most cases start from
 * one valid request and spoil a single thing, so the error can be put down to that.
 */
#include "nodes/request.h"

#include <gmock/gmock.h>

#include "base/json/copy_fields.h"

namespace {

using nodes::NodeMutationRequest;
using nodes::Purpose;

// Valid, but not yet in the stored form: it has spaces around values, brackets and capitals in the
// address, and a path without slashes.
NodeMutationRequest valid() {
  return {
      .Name = " far ", .Address = " [2001:DB8::1] ", .Port = 2053, .BasePath = "panel", .ApiToken = " t "};
}

TEST(NodeRequestTest, ANodeIsStoredInOneForm) {
  NodeMutationRequest request = valid();
  // Scheme and mode are compared with their case: neither "HTTP" nor "MTLS" is recognised, so they
  // fall back to https and verify. The tag is dropped because the sync mode isn't "selected".
  request.Scheme = "HTTP";
  request.TlsVerifyMode = "MTLS";
  request.InboundTags = {"a"};
  Node node = nodes::ToNode(request).value();
  EXPECT_EQ(fmt::format("{} {}://{}:{}{} {} {} {}", node.Name, node.Scheme, node.Address, node.Port,
                        node.BasePath, node.ApiToken, node.TlsVerifyMode, node.InboundTags.size()),
            "far https://2001:db8::1:2053/panel/ t verify 0");
  request.InboundSyncMode = "selected";
  // The tags are trimmed first, so " a " and "a" are one; the empty tag goes, and the order stays.
  request.InboundTags = {" a ", "a", "", "b"};
  EXPECT_THAT(nodes::ToNode(request)->InboundTags, testing::ElementsAre("a", "b"));
}

TEST(NodeRequestTest, EveryWishHasTheSameKeyAsInTheNode) {
  const auto wishes = NodeMutationRequest::Fields();
  // Fields are paired by key, so a single renamed key would make the number of pairs one too
  // small.
  EXPECT_EQ(PairFields(wishes, Node::Fields()).size(), wishes.size() - 2)
      << "whatever has another key is lost, but for the token and what clears it";
}

TEST(NodeRequestTest, RefusesWhatCantBeReached) {
  struct Case {
    const char* Error;
    std::function<void(NodeMutationRequest&)> Spoil;
  };
  for (const auto& [error, spoil] : {
           Case{"node name is required\n", [](auto& request) { request.Name = " "; }},
           Case{"address is required\n", [](auto& request) { request.Address = ""; }},
           Case{"node port must be 1-65535\n", [](auto& request) { request.Port = 65536; }},
           Case{"certificate pin is empty\n", [](auto& request) { request.TlsVerifyMode = "pin"; }},
           Case{"mtls requires the node scheme to be https\n",
                [](auto& request) {
                  // Written in small letters both values are recognised, so they contradict each
                  // other and no default hides that.
                  request.TlsVerifyMode = "mtls";
                  request.Scheme = "http";
                }},
       }) {
    NodeMutationRequest request = valid();
    spoil(request);
    const auto node = nodes::ToNode(request);
    EXPECT_EQ(node ? "" : node.error().Text, error);
  }
}

TEST(NodeRequestTest, AnEnabledNodeNeedsACredential) {
  // Returns "" if the credentials are accepted, or else the text of the error.
  const auto verdict = [](Purpose purpose, const std::string& token, bool clears, const std::string& mode,
                          bool enable) {
    NodeMutationRequest request{
        .ApiToken = token, .ClearApiToken = clears, .Enable = enable, .TlsVerifyMode = mode};
    const auto valid = nodes::ValidateCredentials(request, purpose);
    return valid ? "" : valid.error().Text;
  };
  EXPECT_EQ(verdict(Purpose::Create, "t", false, "", true), "");
  // A token of spaces counts as empty, and a new node needs one even if it is disabled.
  EXPECT_EQ(verdict(Purpose::Create, " ", false, "", false), "apiToken is required unless mtls is enabled\n");
  EXPECT_EQ(verdict(Purpose::Create, "", false, "mtls", true), "");
  EXPECT_EQ(verdict(Purpose::Create, "", true, "mtls", true),
            "credentials cannot be cleared while creating a node\n");
  // When a node is changed, an empty token is accepted because it asks for no change. Clearing is
  // another matter: without mtls the node has to be disabled in the same request, as the last two
  // cases show.
  EXPECT_EQ(verdict(Purpose::Change, "", false, "", true), "");
  EXPECT_EQ(verdict(Purpose::Change, "t", true, "", false),
            "apiToken and clearApiToken are mutually exclusive\n");
  EXPECT_EQ(verdict(Purpose::Change, "", true, "", true),
            "disable the node or enable mtls before clearing its apiToken\n");
  EXPECT_EQ(verdict(Purpose::Change, "", true, "", false), "");
}

}  // namespace
