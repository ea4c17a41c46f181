/*
 * Checks how certificate pins, the SHA-256 sums of certificates, are found for a pasted text, a
 * file on disk or a remote server. The fixture makes two self-signed certificates and works out
 * their pins beforehand. Files are read only if a panel setting or an inbound refers to them, so
 * the test asks for one before and after it is referred to. The remote cases check what is told
 * when dialing or the TLS handshake fails.
 */
#include "host/cert_pins.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "support/small_server.h"
#include "support/store_fixture.h"
#include "support/temporary_folder.h"

namespace {

using testing::StartsWith;

// Gives pins and errors as one text, so that a table of cases can hold either.
std::string told(const Result<std::vector<std::string>>& pins) {
  return pins ? Join(*pins, " ") : pins.error().Text;
}

class CertPinsTest : public test::StoreTest {
 protected:
  store::Settings Settings() { return {Database(), Writer(), codec, Environment()}; }
  std::string PinsOf(const std::string& file, const std::string& text) {
    return told(host::GetCertHash(Database(), Settings(), file, text));
  }

  const Codec codec;
  const net::KeyPair one = net::SelfSigned({"one.example"}).value();
  const net::KeyPair two = net::SelfSigned({"two.example"}).value();
  // Calculated from the key pairs above, which therefore have to be declared first.
  const std::string first = net::CertificateSha256(one.CertificatePem).value();
  const std::string second = net::CertificateSha256(two.CertificatePem).value();
};

TEST_P(CertPinsTest, PinsEachCertificateOfAText) {
  const std::string chain = "a remark\n" + one.CertificatePem + two.CertificatePem;
  // DER certificates follow one another without a separator, so a single byte too many spoils the
  // whole text.
  const std::string der = Join(net::ReadPemCertificates(chain).value(), "");
  const std::pair<std::string, std::string> cases[] = {
      {chain, first + " " + second},
      {der, first + " " + second},
      {der + "x", "unable to parse certificates: "},
      {one.CertificatePem + one.KeyPem, "unable to decode certificate: "},
      {"BEGIN", "no certificates found\n"},
      {" \n", "no certificate provided\n"},
  };
  // A file name of blanks counts as none, so the text is used.
  for (const auto& [text, expected] : cases) EXPECT_THAT(PinsOf(" ", text), StartsWith(expected));
}

TEST_P(CertPinsTest, ReadsOnlyFilesThatAreInUse) {
  const test::TemporaryFolder folder;
  ASSERT_TRUE(WriteFile(folder / "panel.pem", one.CertificatePem));
  ASSERT_TRUE(WriteFile(folder / "inbound.pem", two.CertificatePem));
  // The file name goes before the text: the text alone would have given a pin.
  EXPECT_EQ(PinsOf(folder / "panel.pem", one.CertificatePem),
            "certificate file is not referenced by any inbound or panel setting\n");

  ASSERT_TRUE(Settings().SetString("webCertFile", folder / "panel.pem"));
  Inbound inbound;
  // fmt turns doubled braces into single ones. The blanks around the path are deliberate, as the
  // file has to be recognised in spite of them.
  inbound.StreamSettings.Text = fmt::format(
      R"({{"tlsSettings": {{"certificates": [{{"certificateFile": " {} "}}]}}}})", folder / "inbound.pem");
  ASSERT_TRUE(db::Insert(Database(), inbound));
  EXPECT_EQ(PinsOf(folder / "panel.pem", ""), first);
  // There is no folder "nowhere", so the path has to be simplified as text before it is compared
  // and opened.
  EXPECT_EQ(PinsOf(folder / "/./nowhere/../inbound.pem", ""), second);
}

TEST_ON_BOTH_ENGINES(CertPinsTest);

TEST(RemoteCertPinTest, SaysWhereItFailed) {
  const test::SmallServer plain([](test::Peer& peer) { peer.Write(test::HttpAnswer("no TLS here")); });
  EXPECT_THAT(
      told(host::GetRemoteCertHash({}, fmt::format("127.0.0.1:{}", plain.Port()), net::Reach::Private)),
      StartsWith("tls handshake with 127.0.0.1 failed: "));

  // A missing port becomes 443, and a bare IPv6 address gets brackets. 65979 is 65536 + 443, so a
  // port cut down to 16 bits would pass for 443.
  const std::pair<std::string, std::string> cases[] = {
      {" ", "no server provided\n"},
      {" 10.0.0.1 ", "failed to dial 10.0.0.1:443: blocked"},
      {"::1", "failed to dial [::1]:443: blocked"},
      {"[::1]", "failed to dial [::1]:443: blocked"},
      {"[::1]:8443", "failed to dial [::1]:8443: blocked"},
      {"10.0.0.1:65979", "failed to dial 10.0.0.1:65979: invalid port"},
  };
  for (const auto& [server, expected] : cases)
    EXPECT_THAT(told(host::GetRemoteCertHash({}, server, net::Reach::Public)), StartsWith(expected));
}

}  // namespace
