/*
 * Checks how the PIA region list is verified and read. VerifyPiaList splits the signed answer and
 * returns the JSON if the signature fits the key, and ReadPiaRegions turns such JSON into regions
 * with usable servers. The helpers build small documents and boil the result down to one line of
 * text, so that an expectation shows the order, the country, the hosts or the error.
 */
#include "outbounds/vpn/pia/server_list.h"

#include <gtest/gtest.h>

#include "outbounds/vpn/providers_fixture.h"

namespace outbounds {
namespace {

// A version must bring its own comma at the end, as it stands before the groups.
std::string documentOf(const std::string& regions, const std::string& version = "") {
  return "{" + version + R"("groups": {"wg": []}, "regions": [)" + regions + "]}";
}

// The text in more follows "offline": false. A second "offline" there replaces the first, since
// the later of two equal names wins.
std::string region(const std::string& id, const std::string& more, const std::string& servers) {
  return fmt::format(R"({{"id": "{}", "name": "N-{}", "country": "de", "geo": false, "offline": false{},)"
                     R"( "servers": {{"wg": [{}]}}}})",
                     id, id, more, servers);
}

const std::string good = R"({"ip": "10.0.0.1", "cn": "a1"})";

// Returns the regions with their hosts, or the error.
std::string read(const std::string& document, int hint = 0) {
  // The hint is the version to assume when the document has none. The tests use 0 for no hint.
  const auto regions = ReadPiaRegions(document, hint);
  if (!regions) return regions.error().Text;
  std::string text;
  for (const PiaRegion& region : *regions) {
    text += region.Country + " " + region.Id;
    for (const PiaServer& server : region.Servers) text += " " + server.Host;
    text += ";";
  }
  return text;
}

TEST(PiaServerListTest, OnlyTheSignedBytesPass) {
  test::Providers provider;
  const net::HttpClient http;
  const std::string key = ReadFile(provider.KeysFolder() + "/pia-servers.pem").value();
  const std::string body = http.Send({}, {.Url = provider.Url("/servers/v6"), .AllowPrivate = true})->Body;
  EXPECT_EQ(VerifyPiaList(body, key).value(), provider.PiaList);

  const auto refusal = [&](const std::string& signedList) {
    return VerifyPiaList(signedList, key).error().Text;
  };
  const std::string missing = "The PIA region list signature is missing or invalid.";
  const std::string wrong = "The PIA region list signature does not match its content.";
  EXPECT_EQ(refusal(""), missing);
  EXPECT_EQ(refusal(" " + body), missing);
  // The bare list without a signature. Blanks after it, or text that is no Base64, count as
  // missing too.
  EXPECT_EQ(refusal(provider.PiaList), missing);
  EXPECT_EQ(refusal(provider.PiaList + " \r\n"), missing);
  EXPECT_EQ(refusal(provider.PiaList + "no base64!"), missing);
  // A blank behind the first brace leaves the JSON's meaning as it was, but the signature covers
  // the bytes, so it no longer matches.
  EXPECT_EQ(refusal("{ " + body.substr(1)), wrong);
  EXPECT_EQ(VerifyPiaList(body, "no key").error().Text, "The region-list public key is invalid.");
}

TEST(PiaServerListTest, LeavesOutWhatCantBeUsed) {
  const std::string other = R"({"ip": "10.0.0.2", "hostname": "b2"})";
  // Without a version only "cn" names a host, so b2 is dropped. The regions come out as a, b
  // although b was written first, and "de" becomes "DE".
  EXPECT_EQ(read(documentOf(region("b", "", good + "," + other) + "," + region("a", "", good))),
            "DE a a1;DE b a1;");
  // With 7 as the hint, "hostname" is accepted beside "cn", and b2 appears.
  EXPECT_EQ(read(documentOf(region("b", "", good + "," + other)), 7), "DE b a1 b2;");
  // Each server has one flaw: an IPv6 or unspecified address, or a host that is empty, an IP
  // address, or has an underscore, a dot at its end or a slash. As it is the region's only server,
  // the region goes too, and an empty list is an error.
  for (const char* bad :
       {R"({"ip": "::1", "cn": "c"})", R"({"ip": "0.0.0.0", "cn": "c"})", R"({"ip": "10.0.0.1", "cn": ""})",
        R"({"ip": "10.0.0.1", "cn": "10.0.0.1"})", R"({"ip": "10.0.0.1", "cn": "a_b"})",
        R"({"ip": "10.0.0.1", "cn": "a."})", R"({"ip": "10.0.0.1", "cn": "a/b"})"})
    EXPECT_EQ(read(documentOf(region("x", "", bad))),
              "The PIA region list contains no available WireGuard regions.")
        << bad;
  // Of two with the same id the later one is left out, even if the first is offline.
  EXPECT_EQ(read(documentOf(region("X", R"(, "offline": true)", good) + "," + region("x", "", good) + "," +
                            region("y", "", good))),
            "DE y a1;");
}

TEST(PiaServerListTest, KnowsTwoVersions) {
  // Region a names its host by "hostname" and b by "cn", so the regions that come out tell which
  // version was applied.
  const std::string regions =
      region("a", "", R"({"ip": "10.0.0.2", "hostname": "b2"})") + "," + region("b", "", good);
  const auto of = [&](const std::string& version) {
    return read(documentOf(regions, R"("version": )" + version + ", "));
  };
  for (const char* version : {"7", R"("7")", R"("v7")", R"("V7")"})
    EXPECT_EQ(of(version), "DE a b2;DE b a1;");
  // null counts like a version that knows only "cn", and is no error.
  for (const char* version : {"6", "null"}) EXPECT_EQ(of(version), "DE b a1;");
  // Zero, a sign, a fraction, a leading zero and words are malformed. The 8 below is well formed
  // but unknown and gets another error.
  for (const char* version : {"0", "-7", "7.5", "true", R"("07")", R"("seven")"})
    EXPECT_EQ(of(version), "PIA returned an invalid server-list version.") << version;
  EXPECT_EQ(of("8"), "This PIA server-list schema is not supported.");
  EXPECT_EQ(read("{}"), "The PIA region list is missing required fields.");
  EXPECT_EQ(read("[]"), "PIA returned an invalid region list.");
}

}  // namespace
}  // namespace outbounds
