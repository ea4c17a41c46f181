/*
 * Drives the creation, storage and checking of the node mTLS authority and the master's client
 * certificate against a real settings table. Calls go through NodeMtls, while stored() looks at
 * the raw rows, so the tests see both what callers get and what is kept on disk. A pair is either
 * created whole or left as found: a half, a mismatch or an unexpected certificate ends in an
 * error.
 */
#include "store/nodes/mtls.h"

#include <gmock/gmock.h>

#include "base/threads/parallel.h"
#include "support/store_fixture.h"

namespace {

using testing::StartsWith;

class MtlsTest : public test::StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    // A skip in the base SetUp does not end this one, so it has to return by itself before it
    // touches the database.
    if (IsSkipped()) return;
    settings_.emplace(Database(), Writer(), codec_, environment_);
    mtls_.emplace(*settings_, Writer());
  }
  // Reads past Settings, so an encrypted value shows up as its ciphertext.
  std::string stored(const std::string& key) {
    const auto values =
        Database().Query<std::string>("SELECT value FROM settings WHERE key = ?", key).value();
    // A missing row and an empty value look the same here, which is what the tests for half a pair
    // need.
    return values.empty() ? "" : values.front();
  }
  void set(const std::string& key, const std::string& value) {
    EXPECT_TRUE(settings_->SetString(key, value));
  }

  // The environment and the codec are declared before settings_, and that before mtls_, so that
  // each outlives what was built from it.
  const Environment environment_;
  const Codec codec_{"k1", {{"k1", std::string(32, 'k')}}};
  std::optional<store::Settings> settings_;
  std::optional<store::NodeMtls> mtls_;
};

// Empty on success, so comparing with "" asserts success and prints the error text if there is
// one.
std::string textOf(const auto& done) { return done ? "" : done.error().Text; }

TEST_P(MtlsTest, TheFirstCallsCreateOneAuthorityAndOneCertificate) {
  std::vector<std::string> certificates(8);
  // Eight calls race for the first creation. Each writes only its own element of a vector that is
  // already full size, so no lock is needed.
  Parallel(8, 8, [&](std::size_t i) { certificates[i] = mtls_->EnsureMasterClientCert()->CertificatePem; });
  for (const std::string& certificate : certificates) EXPECT_EQ(certificate, certificates[0]);
  const std::string authority = mtls_->NodeMtlsCaCert().value();
  EXPECT_EQ(stored("nodeMtlsCaCertPem"), authority);
  EXPECT_EQ(mtls_->NodeMtlsCaCert(), authority);
  for (const char* key : {"nodeMtlsCaKeyPem", "nodeMtlsClientKeyPem"})
    EXPECT_THAT(stored(key), StartsWith("enc:v1:k1:")) << key;
  EXPECT_EQ(textOf(mtls_->CheckMasterClientCert()), "");
  EXPECT_TRUE(net::CheckPairPem(mtls_->EnsureMasterClientCert().value()));
}

TEST_P(MtlsTest, AFailedWriteLeavesNoHalfOfAPair) {
  // Fails statement 0 of the call, then statement 1 and so on, until a run gets through without
  // meeting the fault. Half a pair would be permanent, since the next call refuses to complete it.
  for (int statement = 0;; ++statement) {
    FailAt(statement);
    (void)mtls_->NodeMtlsCaCert();
    if (!FailNoMore()) break;
    for (const auto& [certificate, key] : {std::pair("nodeMtlsCaCertPem", "nodeMtlsCaKeyPem"),
                                           std::pair("nodeMtlsClientCertPem", "nodeMtlsClientKeyPem")})
      EXPECT_EQ(stored(certificate).empty(), stored(key).empty()) << certificate << " after " << statement;
  }
  EXPECT_EQ(textOf(mtls_->NodeMtlsCaCert()), "");
}

TEST_P(MtlsTest, NothingThatIsStoredIsReplaced) {
  const net::KeyPair first = mtls_->EnsureMasterClientCert().value();
  const std::string key = "nodeMtlsClientKeyPem";
  set(key, "");
  EXPECT_THAT(textOf(mtls_->EnsureMasterClientCert()), StartsWith("master client cert is incomplete"));
  EXPECT_THAT(textOf(mtls_->CheckMasterClientCert()), StartsWith("master client certificate is not fully"));
  set(key, "garbage");
  EXPECT_THAT(textOf(mtls_->EnsureMasterClientCert()),
              StartsWith("stored master client certificate/key pair"));
  set(key, first.KeyPem);
  EXPECT_EQ(textOf(mtls_->EnsureMasterClientCert()), "");

  // Another valid pair is taken only if the operator clears the hash too.
  const net::KeyPair other = net::SelfSigned({"localhost"}).value();
  set("nodeMtlsClientCertPem", other.CertificatePem);
  set(key, other.KeyPem);
  EXPECT_THAT(textOf(mtls_->EnsureMasterClientCert()), testing::HasSubstr("refusing to rotate"));
  set("nodeMtlsClientCertSha256", "");
  EXPECT_EQ(textOf(mtls_->EnsureMasterClientCert()), "");
  // With the hash blank, the call accepts the pair it finds and notes that certificate's hash, to
  // which later calls are held.
  EXPECT_EQ(stored("nodeMtlsClientCertSha256"), net::CertificateSha256(other.CertificatePem));

  set("nodeMtlsCaCertPem", "");
  EXPECT_THAT(textOf(mtls_->NodeMtlsCaCert()), StartsWith("node mTLS CA is incomplete"));
}

TEST_P(MtlsTest, ANodeTakesOnlyAuthoritiesThatItsListenerCanRead) {
  // The white space around the PEM text is deliberate: it is accepted, and the stored value begins
  // with the PEM header.
  const std::string bundle = "\n " + mtls_->NodeMtlsCaCert().value() + "\n\n";
  EXPECT_EQ(textOf(mtls_->SetNodeMtlsTrustCA(bundle)), "");
  EXPECT_EQ(textOf(mtls_->SetNodeMtlsTrustCA(bundle + "x")),
            "invalid trust CA certificate bundle:  certificate bundle contains malformed or non-PEM data\n");
  // Looked at after the refused bundle, so it also shows that the refusal did not blank the
  // earlier value.
  EXPECT_THAT(stored("nodeMtlsClientCAPem"), StartsWith("-----BEGIN"));
  // A blank bundle is no error; it clears the stored authorities.
  EXPECT_EQ(textOf(mtls_->SetNodeMtlsTrustCA(" ")), "");
  EXPECT_EQ(stored("nodeMtlsClientCAPem"), "");
}

TEST_ON_BOTH_ENGINES(MtlsTest);

}  // namespace
