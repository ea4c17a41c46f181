#include "net/served_certificates.h"

#include <filesystem>

#include <gmock/gmock.h>

#include "net/certificates.h"
#include "support/trusted_certificate.h"

namespace net {
namespace {

class ServedCertificatesTest : public testing::Test {
 protected:
  static KeyPair make(const std::string& name) { return SelfSigned({name, "2001:DB8::1"}).value(); }
  std::string write(const std::string& name, const KeyPair& pair) {
    const std::string path = folder_ / name;
    EXPECT_TRUE(WriteFile(path, pair.CertificatePem));
    return path;
  }

  UnixMs now_ = SystemClock();
  const test::TemporaryFolder folder_;
  ServedCertificates certificates_{[this] { return now_; }};
};

TEST_F(ServedCertificatesTest, TellsNamesAndHashOfFilesAndTexts) {
  const KeyPair pair = make("panel.example");
  for (const std::string& source : {write("c.pem", pair), pair.CertificatePem}) {
    const auto found = certificates_.Find(source);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->Sha256, CertificateSha256(pair.CertificatePem).value());
    EXPECT_THAT(found->Names, testing::ElementsAre("panel.example", "2001:db8::1"));
    EXPECT_GT(found->NotAfter, now_);
    EXPECT_FALSE(found->IsTrusted);
  }
  for (const char* missing : {"/no/file", "/dev/zero", "/tmp", "", "-----BEGIN CERTIFICATE-----\n"})
    EXPECT_FALSE(certificates_.Find(missing)) << missing;
}

TEST_F(ServedCertificatesTest, FollowsARenewalByRenameAndByLink) {
  const KeyPair first = make("a.example"), second = make("b.example"), third = make("c.example");
  const std::string file = folder_ / "live.pem";
  std::filesystem::create_symlink(write("1.pem", first), file);
  EXPECT_EQ(certificates_.Find(file)->Names.front(), "a.example");
  std::filesystem::create_symlink(write("2.pem", second), folder_ / "next");
  std::filesystem::rename(folder_ / "next", file);
  EXPECT_EQ(certificates_.Find(file)->Names.front(), "b.example");
  std::filesystem::rename(write("3.pem", third), file);
  EXPECT_EQ(certificates_.Find(file)->Names.front(), "c.example");
}

// Good for six days.
constexpr const char* shortLived = R"(-----BEGIN CERTIFICATE-----
MIIBnzCCAUWgAwIBAgIUEcwJf4GZrPasQ5FgCo7dK7LSsacwCgYIKoZIzj0EAwIw
GDEWMBQGA1UEAwwNc2hvcnQuZXhhbXBsZTAeFw0yNjEyMzExMjI0MjBaFw0yNzAx
MDYxMjI0MjBaMBgxFjAUBgNVBAMMDXNob3J0LmV4YW1wbGUwWTATBgcqhkjOPQIB
BggqhkjOPQMBBwNCAATtj5IOxokOi6TrOZj1C3zGIv4zu/yUBbLDf9SRc85RylqB
8CgufJeQxP06ha78BlVKPneqZeLTamE8EpUud3gNo20wazAdBgNVHQ4EFgQUoaFq
R3xuAiFLPHrzdgRYlLdUhUYwHwYDVR0jBBgwFoAUoaFqR3xuAiFLPHrzdgRYlLdU
hUYwDwYDVR0TAQH/BAUwAwEB/zAYBgNVHREEETAPgg1zaG9ydC5leGFtcGxlMAoG
CCqGSM49BAMCA0gAMEUCIDQOpB7krQmup6H8LD8CH0ko5kqph4rwRRCbVJzK9AIC
AiEAxS11tNAd1DW7dtRtdVf33c3B92DhsL9zdwKB5hYkYw0=
-----END CERTIFICATE-----
)";

TEST_F(ServedCertificatesTest, ARenewalIsDueTwoWeeksBeforeTheEndOrWithAQuarterOfAShortLife) {
  constexpr UnixMs hour = 3'600'000;
  for (const auto& [pem, hours] :
       {std::pair<std::string, int>(make("a.example").CertificatePem, 14 * 24), {shortLived, 36}}) {
    const ServedCertificate found = certificates_.Find(pem).value();
    EXPECT_EQ((found.NotAfter - found.RenewBy) / hour, hours);
  }
}

TEST_F(ServedCertificatesTest, NoticesWithinAMinuteWhoVouches) {
  const KeyPair pair = make("panel.example");
  const std::string file = write("c.pem", pair);
  EXPECT_FALSE(certificates_.Find(file)->IsTrusted);
  const test::TrustedCertificate authority(pair);
  now_ += 60'000;
  EXPECT_TRUE(certificates_.Find(file)->IsTrusted);
}

TEST_F(ServedCertificatesTest, TellsWhoVouchedForOneThatHasEnded) {
  const std::string ended = SelfSigned({"panel.example"}, 1'000'000'000'000).value().CertificatePem;
  EXPECT_FALSE(certificates_.Find(ended)->IsTrusted);
  const test::TrustedCertificate authority({ended, ""});
  now_ += 60'000;
  EXPECT_TRUE(certificates_.Find(ended)->IsTrusted);
}

TEST(ServedCertificateTest, IsForItsNamesAndAddresses) {
  const ServedCertificate certificate{.Names = {"*.Example.org", "b.test", "::1"}};
  for (const char* host : {"a.example.org", "B.TEST", "[::1]", "0:0::1"})
    EXPECT_TRUE(certificate.IsFor(host));
  for (const char* host : {"example.org", "a.b.example.org", "a.b.test", "test", "", "::2"})
    EXPECT_FALSE(certificate.IsFor(host)) << host;
}

}  // namespace
}  // namespace net
