/*
 * Fetches the fingerprint of a local server's self-signed certificate twice; just
 * AllowPrivateAddress changes in between, so that flag decides whether the second call fails.
 */
#include "nodes/probe.h"

#include <gtest/gtest.h>

#include "net/certificates.h"
#include "support/small_node.h"

namespace {

TEST(FetchCertFingerprintTest, ReachesPrivateAddressesOnlyWhereTheNodeMayHaveOne) {
  const test::SmallNode server(net::SelfSigned({"a"}).value());
  Node node = server.Record();
  EXPECT_TRUE(nodes::FetchCertFingerprint(Context(), node));
  node.AllowPrivateAddress = false;
  EXPECT_FALSE(nodes::FetchCertFingerprint(Context(), node));
}

}  // namespace
