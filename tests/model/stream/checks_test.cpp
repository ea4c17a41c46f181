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

TEST(InboundStreamTest, AWebSocketPathThatNoAppReachesIsRefused) {
  const auto isAccepted = [](std::string_view network, std::string_view path) {
    return ValidateStreamSettings({{"network", network}, {"wsSettings", {{"path", path}}}}).has_value();
  };
  for (const char* path : {"", "/", "/a+b/ü c", "/ü?ed=2048"}) EXPECT_TRUE(isAccepted("ws", path)) << path;
  for (const char* path : {"/a%20b", "/a#b", "/a?b=c", "/a b?ed=2048"}) {
    EXPECT_FALSE(isAccepted("ws", path)) << path;
    EXPECT_TRUE(isAccepted("tcp", path)) << "left over from another transport";
  }
}

TEST(InboundStreamTest, EarlierAndOtherNamesAreReplaced) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"network": "tcp", "method": "xdrive", "xdriveSettings": {"service": "Google Drive"}})",
       R"({"network": "xdrive", "xdriveSettings": {"service": "google-drive"}})"},
      {R"({"network": "RAW", "rawSettings": {"a": 1}, "tcpSettings": {}})",
       R"({"network": "tcp", "tcpSettings": {"a": 1}})"},
      {R"({"network": "tcp", "rawSettings": null, "tcpSettings": {"a": 1}})",
       R"({"network": "tcp", "tcpSettings": {"a": 1}})"},
      {R"({"method": "splithttp", "splithttpSettings": {"path": "/"}})",
       R"({"network": "xhttp", "xhttpSettings": {"path": "/"}})"},
      {R"({"splithttpSettings": {"path": "/old"}, "xhttpSettings": {"path": "/"}})",
       R"({"xhttpSettings": {"path": "/"}})"},
      {R"({"network": "websocket", "wsSettings": {}})", R"({"network": "ws", "wsSettings": {}})"},
      {R"({"network": "mkcp"})", R"({"network": "kcp"})"},
      {R"({"xhttpSettings": {"scMaxEachPostBytes": 50000, "extra": {"xPaddingBytes": 9, "uplinkChunkSize": 5}}})",
       R"({"xhttpSettings": {"scMaxEachPostBytes": "50000", "extra": {"xPaddingBytes": "9", "uplinkChunkSize": 5}}})"},
      {R"({"realitySettings": {"privateKey": "CFHjWcTbZ0NHVapF_KWlq45mVakzRtXU8Y-fk55MI1A", "settings": {"publicKey": "another"}}})",
       R"({"realitySettings": {"privateKey": "CFHjWcTbZ0NHVapF_KWlq45mVakzRtXU8Y-fk55MI1A", "settings": {"publicKey": "sqKn4SSQU-U6H47R0dFtjCaMASz5_LGqH4qH97WAdUI"}}})"},
  };
  for (const auto& [given, stored] : cases) {
    json::value stream = test::Json(given);
    EXPECT_TRUE(NormalizeStreamSettings(stream)) << given;
    EXPECT_EQ(test::Written(stream), test::Written(stored));
    EXPECT_FALSE(NormalizeStreamSettings(stream)) << given;
  }
}

}  // namespace
