#include "model/stream/checks.h"

#include <gmock/gmock.h>

#include "support/json.h"

namespace {

TEST(InboundStreamTest, TlsNeedsACertificateWithItsKey) {
  const auto with = [](const std::string& certificates) {
    return R"({"security":"TLS","tlsSettings":{"certificates":)" + certificates + "}}";
  };
  const struct {
    std::string Stream;
    const char* Refusal;  // its beginning, null for none
  } cases[] = {
      {" ", nullptr},
      {R"({"security":"none","tlsSettings":7})", nullptr},
      {with(R"([{"certificate":["c"],"usage":"Verify"},{"certificateFile":"c","key":["k"]}])"), nullptr},
      {with(R"([{"certificate":["c"],"usage":"verify"}])"), "TLS requires a server certificate"},
      {with(R"([{"certificate":[" "],"keyFile":"k"}])"), "TLS certificate 1 is missing. "},
      {with(R"([{"certificateFile":"c","keyFile":"k"},{"certificateFile":"c"}])"),
       "TLS certificate 2 is missing its private key. "},
      {with("7"), "Invalid inbound TLS settings:  "},
      {"{", "Invalid inbound stream settings:  "},
      {"[]", "Invalid inbound stream settings:  "},
      {R"({"security":["tls"]})", "Invalid inbound stream settings:  "},
  };
  for (const auto& [stream, refusal] : cases) {
    const auto checked = ValidateInboundTLSCertificates(stream);
    ASSERT_EQ(checked.has_value(), !refusal) << stream;
    if (refusal) {
      EXPECT_THAT(checked.error().Text, testing::StartsWith(refusal));
    }
  }
}

TEST(InboundStreamTest, EarlierNamesAreReplaced) {
  json::value stream =
      test::Json(R"({"network":"tcp","method":"xdrive","xdriveSettings":{"service":"Google Drive"}})");
  EXPECT_TRUE(NormalizeStreamSettings(stream));
  EXPECT_EQ(stream, test::Json(R"({"network":"xdrive","xdriveSettings":{"service":"google-drive"}})"));
  EXPECT_FALSE(NormalizeStreamSettings(stream));
}

}  // namespace
