#include "model/stream/rules.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/json.h"

namespace {

using test::Json;

TEST(StreamSettingsTest, TellsWhoMayUseATlsFlow) {
  const auto may = [](const char* protocol, const char* stream, const char* settings) {
    return InboundCanEnableTlsFlow(protocol, Json(stream), Json(settings));
  };
  const char* plain = R"({"decryption": "none"})";
  const char* encrypted = R"({"decryption": "mlkem768x25519plus.native"})";
  EXPECT_TRUE(may("vless", R"({"network": "tcp", "security": "reality"})", plain));
  EXPECT_FALSE(may("vless", R"({"network": "tcp", "security": "none"})", plain));
  const char* old = R"({"network": "tcp", "security": "tls", "tlsSettings": {"maxVersion": "1.2"}})";
  EXPECT_FALSE(may("vless", old, plain));
  EXPECT_TRUE(may("vless", old, encrypted));
  EXPECT_TRUE(may("vless", R"({"network": "ws"})", encrypted));
  EXPECT_TRUE(may("vless", "null", encrypted));
  EXPECT_FALSE(may("vless", R"({"network": "xdrive", "security": "tls"})", encrypted));
  EXPECT_FALSE(may("trojan", R"({"network": "tcp", "security": "tls"})", encrypted));
}

TEST(StreamSettingsTest, TellsWhoExpectsTheProxyProtocol) {
  const auto accepts = [](const char* stream) { return AcceptsProxyProtocol(Json(stream)); };
  EXPECT_TRUE(accepts(R"({"sockopt": {"acceptProxyProtocol": true}})"));
  EXPECT_TRUE(accepts(R"({"network": "WS", "wsSettings": {"acceptProxyProtocol": true}})"));
  EXPECT_TRUE(accepts(R"({"network": "raw", "tcpSettings": {"acceptProxyProtocol": true}})"));
  EXPECT_FALSE(accepts(R"({"network": "tcp", "wsSettings": {"acceptProxyProtocol": true}})"));
  EXPECT_FALSE(accepts(R"({"network": "ws", "wsSettings": {"acceptProxyProtocol": "true"}})"));
}

TEST(StreamSettingsTest, XDriveCarriesEncryptedVlessThroughCompleteStorage) {
  const json::value stream = Json(R"({"network": "xdrive"})");
  EXPECT_TRUE(ValidateXDriveInbound("vless", Json(R"({"decryption": "x"})"), stream));
  EXPECT_FALSE(ValidateXDriveInbound("vless", Json(R"({"decryption": "none"})"), stream));
  EXPECT_FALSE(ValidateXDriveInbound("vless", Json("{}"), stream));
  EXPECT_EQ(ValidateXDriveInbound("vmess", Json("{}"), stream).error().Text,
            "XDRIVE carries only VLESS, not vmess.\n");
  EXPECT_TRUE(ValidateXDriveInbound("vmess", Json("{}"), Json(R"({"network": "tcp"})")));

  const auto fault = [](const std::string& storage) {
    const auto checked =
        ValidateXDriveStorage(Json(R"({"network": "xdrive", "xdriveSettings": )" + storage + "}"));
    return checked ? "" : checked.error().Text;
  };
  const auto request = [&](const char* names) {
    return fault(R"({"service": "template", "template": {"put": {"url": "p"}, "get": {"url": "g"},
        "delete": {"url": "d"}, "list": {"url": "l", "namesRegex": )" +
                 std::string(names) + "}}}");
  };
  EXPECT_EQ(fault(R"({"service": "local", "remoteFolder": "/srv"})"), "");
  EXPECT_THAT(fault(R"({"service": "local", "remoteFolder": " "})"), testing::HasSubstr("local folder"));
  EXPECT_EQ(fault(R"({"service": "google-drive", "remoteFolder": "x", "secrets": ["a", "b", "c"]})"), "");
  EXPECT_THAT(fault(R"({"service": "Google Drive", "remoteFolder": "x", "secrets": ["a", " ", "c"]})"),
              testing::HasSubstr("3 secrets"));
  EXPECT_EQ(fault(R"({"service": "ftp\n"})"),
            "unsupported XDRIVE service \"ftp\\n\": use local, google-drive or template.\n");
  EXPECT_THAT(fault(R"({"service": "template", "template": {}})"), testing::HasSubstr("each with a url"));
  EXPECT_EQ(request(R"("<name>(.*)</name>")"), "");
  EXPECT_THAT(request(R"("<name>.*</name>")"), testing::HasSubstr("capture group"));
  EXPECT_THAT(request(R"("(")"), testing::HasSubstr("does not compile"));
  EXPECT_THAT(request(R"("")"), testing::HasSubstr("needs a namesRegex"));
}

TEST(StreamSettingsTest, PathsLoseNothingButTheirEarlyData) {
  for (const auto& [path, bare] : std::initializer_list<std::pair<const char*, const char*>>{
           {"", ""}, {"/p", "/p"}, {"/p?a=b&ed=2048", "/p?a=b"}, {"/p?ed=2048", "/p"}, {"?ed=2048", "/"}})
    EXPECT_EQ(WithoutEarlyData(path), bare) << path;
}

TEST(StreamSettingsTest, NewNamesOfSessionKeysWin) {
  json::value stream = Json(R"({"xhttpSettings": {"sessionKey": "old", "sessionIDKey": "new",
                                                  "sessionPlacement": "cookie"}})");
  EXPECT_TRUE(LiftXhttpSessionIDKeys(stream.get_object()));
  EXPECT_EQ(test::Written(stream),
            test::Written(R"({"xhttpSettings": {"sessionIDKey": "new", "sessionIDPlacement": "cookie"}})"));
  EXPECT_FALSE(LiftXhttpSessionIDKeys(stream.get_object()));
}

}  // namespace
