#include "net/certificates.h"

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "base/process/child_process.h"

namespace {

using testing::HasSubstr;

std::string described(const std::string& pem) {
  return RunCommand({}, {.Program = "openssl", .Arguments = {"x509", "-noout", "-text"}, .Input = pem})
      ->Output;
}

TEST(Certificates, AnAuthorityIssuesClientCertificates) {
  const UnixMs now = 1'700'000'000'000;
  const net::KeyPair authority = net::GenerateNodeCA("korvo node mTLS CA", now).value();
  EXPECT_THAT(authority.KeyPem, testing::StartsWith("-----BEGIN EC PRIVATE KEY-----"));
  const std::string root = described(authority.CertificatePem);
  for (const char* line : {"CA:TRUE, pathlen:0", "Certificate Sign, CRL Sign", "NIST CURVE: P-256",
                           "Not Before: Nov 14 21:13:20 2023 GMT", "Not After : Nov 11 22:13:20 2033 GMT"})
    EXPECT_THAT(root, HasSubstr(line));

  const net::KeyPair client = net::IssueClientCert(authority, "korvo master", now).value();
  const std::string leaf = described(client.CertificatePem);
  for (const char* line : {"Issuer: CN = korvo node mTLS CA", "Subject: CN = korvo master",
                           "TLS Web Client Authentication", "Digital Signature"})
    EXPECT_THAT(leaf, HasSubstr(line));

  EXPECT_EQ(net::IssueClientCert({"", authority.KeyPem}, "x").error().Text, "invalid CA certificate PEM");
  EXPECT_EQ(net::IssueClientCert({authority.CertificatePem, "x"}, "x").error().Text, "invalid CA key PEM");
  EXPECT_FALSE(net::IssueClientCert({authority.CertificatePem, client.KeyPem}, "x"));

  EXPECT_TRUE(net::CheckPairPem(client));
  EXPECT_EQ(net::CheckPairPem({client.CertificatePem, authority.KeyPem}).error().Text,
            "tls: private key does not match public key");
  EXPECT_FALSE(net::CheckPairPem({client.KeyPem, client.KeyPem}));
  EXPECT_FALSE(net::CheckPairPem({client.CertificatePem, client.CertificatePem}));
}

TEST(Certificates, ChecksBundles) {
  const net::KeyPair a = net::SelfSigned({"a.org", "::1"}).value();
  const net::KeyPair b = net::SelfSigned({"b.org"}).value();
  EXPECT_THAT(described(a.CertificatePem), HasSubstr("DNS:a.org, IP Address:0:0:0:0:0:0:0:1"));

  const std::string broken = "-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n";
  const struct {
    std::string Bundle;
    const char* Failure;
  } cases[] = {
      {"\n" + a.CertificatePem + "\n\n" + b.CertificatePem, ""},
      {" \n", "certificate bundle is empty"},
      {"text", "certificate bundle contains malformed or non-PEM data"},
      {"text\n" + a.CertificatePem, "certificate bundle contains malformed or non-PEM data"},
      {a.CertificatePem + "text", "certificate bundle contains malformed or non-PEM data"},
      {a.CertificatePem + a.KeyPem, "certificate bundle contains a non-certificate PEM block"},
      {a.CertificatePem + broken, "certificate bundle contains an invalid certificate"},
  };
  for (const auto& one : cases) {
    const auto result = net::CheckCertificateBundle(one.Bundle);
    EXPECT_EQ(result ? "" : result.error().Text, one.Failure);
  }
  EXPECT_TRUE(net::CertificateSha256(a.CertificatePem + "\n"));
  for (const std::string& text : {a.CertificatePem + b.CertificatePem, a.KeyPem, std::string()})
    EXPECT_EQ(net::CertificateSha256(text).error().Text, "client certificate is not valid PEM");
}

TEST(Certificates, ReadsPinsInEveryUsualForm) {
  const std::string bytes(32, '\xab');
  const std::string hex = HexEncode(bytes);
  std::string colons = "AB";
  for (int i = 1; i < 32; ++i) colons += ":AB";
  for (const std::string& text :
       {hex, " " + hex + "\n", colons, Base64Encode(bytes), Base64Encode(bytes, Base64::UrlUnpadded)})
    EXPECT_EQ(net::DecodeCertPin(text).value(), hex) << text;
  EXPECT_EQ(net::DecodeCertPin(" ").error().Text, "certificate pin is empty");
  for (const std::string& text : {hex + "ab", hex.substr(2), Base64Encode(bytes + "x"), std::string("pin")})
    EXPECT_EQ(net::DecodeCertPin(text).error().Text,
              "certificate pin must be a SHA-256 hash (base64 or hex)");
}

}  // namespace
