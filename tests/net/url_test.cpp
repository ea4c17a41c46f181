#include "net/url.h"

#include <gtest/gtest.h>

namespace {

TEST(SanitizeHTTPURL, KeepsWhatARequestNeeds) {
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},
      {"  ", ""},
      {" https://example.org:8443/a/b?x=1&y=%20#top ", "https://example.org:8443/a/b?x=1&y=%20#top"},
      {"HTTP://Example.org", "http://Example.org"},
      {"https://user:pass@example.org/a?", "https://example.org/a"},
      {"https://a@b@example.org", "https://example.org"},
      {"https://[2001:db8::1]:443/", "https://[2001:db8::1]:443/"},
      {"https://example.org?x=http://y/z", "https://example.org?x=http://y/z"},
      {"https://example.org/a b/ü", "https://example.org/a%20b/%C3%BC"},
      {"https://пример.рф:2096/sub/", "https://xn--e1afmkfd.xn--p1ai:2096/sub/"},
  };
  for (const auto& [typed, clean] : cases) EXPECT_EQ(net::SanitizeHTTPURL(typed).value(), clean);
}

TEST(SanitizeHTTPURL, RefusesTheRest) {
  const std::pair<const char*, const char*> cases[] = {
      {"ftp://example.org", "unsupported URL scheme \"ftp\""},
      {"example.org/a", "unsupported URL scheme \"\""},
      {"//example.org", "unsupported URL scheme \"\""},
      {"https://:443/", "URL host is required"},
      {"https:///a", "URL host is required"},
      {"https:example.org", "URL host is required"},
      {"https://example.org:x/", "invalid port \":x\" after host"},
      {"https://example.org:84403/", "invalid port \":84403\" after host"},
      {"https://example,org", "invalid character \",\" in host name"},
      {"https://exa mple.org", "invalid character \" \" in host name"},
      {"https://example.org/%zz", "invalid URL escape \"%zz\""},
      {"https://example.org/\r\nHost: x", "invalid control character in URL"},
  };
  for (const auto& [typed, complaint] : cases)
    EXPECT_EQ(net::SanitizeHTTPURL(typed).error().Text, complaint) << typed;
}

TEST(SanitizePublicHTTPURL, RefusesPrivateTargetsUnlessAllowed) {
  const Context context;
  for (const char* url :
       {"http://127.0.0.1/", "https://[::1]:8443/x", "http://10.0.0.1", "http://localhost/"}) {
    EXPECT_FALSE(net::SanitizePublicHTTPURL(context, url, false)) << url;
    EXPECT_EQ(net::SanitizePublicHTTPURL(context, url, true).value(), url);
  }
  EXPECT_EQ(net::SanitizePublicHTTPURL(context, "http://10.0.0.1", false).error().Text,
            "blocked private/internal address 10.0.0.1");
  EXPECT_EQ(net::SanitizePublicHTTPURL(context, " ", false).value(), "");
  EXPECT_TRUE(net::SanitizePublicHTTPURL(context, "http://nowhere.invalid", false)
                  .error()
                  .Text.starts_with("cannot resolve host nowhere.invalid: "));
}

TEST(ParseRemoteRoutingURL, TellsAnAddressFromRules) {
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},
      {"http://a.org/rules", ""},
      {"https://a.org/one\nhttps://a.org/two", ""},
      {" HTTPS://a.org/rules?v=1#top\n", "https://a.org/rules?v=1"},
      {"https:///rules", "must be an absolute HTTPS URL"},
      {"https://a b/", "must be an absolute HTTPS URL"},
      {"https://ann:secret@a.org/", "must not contain URL credentials"},
  };
  for (const auto& [setting, answer] : cases) {
    const auto url = net::ParseRemoteRoutingURL(setting);
    EXPECT_EQ(url ? *url : url.error().Text, answer) << setting;
  }
}

TEST(HostWithoutPort, TakesHostHeadersAndBareAddresses) {
  const std::pair<const char*, const char*> cases[] = {
      {"example.org", "example.org"},
      {"example.org:443", "example.org"},
      {"10.0.0.1:80", "10.0.0.1"},
      {"[2001:db8::1]:443", "[2001:db8::1]"},
      {"[::1]", "[::1]"},
      {"::1", "[::1]"},
      {"", ""},
  };
  for (const auto& [host, bare] : cases) EXPECT_EQ(net::HostWithoutPort(host), bare);
}

}  // namespace
