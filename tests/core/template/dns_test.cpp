/*
 * Checks how ParseDNS turns the text of a DNS setting into a section of the template, or into a
 * message for the user. The result has two layers: an error for bad text, and an optional that is
 * empty when there is nothing to set.
 */
#include "core/template/dns.h"

#include <gtest/gtest.h>

#include "support/json.h"

namespace {

TEST(DnsTest, TakesASectionOrItsServersAlone) {
  const std::pair<const char*, const char*> cases[] = {
      {R"(["1.1.1.1"])", R"({"servers": ["1.1.1.1"]})"},
      {R"({"servers": [{"address": "fd00::1", "clientIp": "10.0.0.1"}], "queryStrategy": "UseIP", "other": 1})",
       R"({"servers": [{"address": "fd00::1", "clientIp": "10.0.0.1"}], "queryStrategy": "UseIP", "other": 1})"},
  };
  // Both sides go through Written, so only the JSON content counts and not its spacing. The
  // unknown member "other" has to come through as well.
  for (const auto& [text, section] : cases)
    EXPECT_EQ(test::Written(core::ParseDNS(text).value().value()), test::Written(section));
  // Blank text is no fault: it succeeds without a section.
  EXPECT_EQ(core::ParseDNS(" \n").value(), std::nullopt);
}

TEST(DnsTest, NamesWhatTheCoreWouldRefuse) {
  // Messages with "#" count servers from one, while a path such as servers[0].port counts from
  // zero. A port of 70000 is a number but is above 65535, so it is reported as a wrong type.
  const std::pair<const char*, const char*> cases[] = {
      {"{}", "\"servers\" must list at least one DNS server"},
      {"[]", "\"servers\" must list at least one DNS server"},
      {"5", "DNS config must be a JSON object or an array of servers"},
      {"{", "invalid DNS JSON: line 1, column 2: incomplete JSON"},
      {R"(["a", " "])", "DNS server #2 is empty"},
      {R"([{"port": 53}])", "DNS server #1 needs a non-empty \"address\""},
      {R"([5])", "DNS server #1 must be a string or an object"},
      {R"({"servers": ["a"], "clientIp": "host.example"})", "dns clientIp must be an IP address"},
      {R"(["a", "b", {"address": "c", "clientIp": "host.example"}])",
       "DNS server #3 clientIp must be an IP address"},
      {R"({"servers": [{"address": "a", "port": 70000}]})",
       "invalid DNS config: servers[0].port has a value of the wrong type"},
      {R"({"servers": ["a"], "disableCache": 1})",
       "invalid DNS config: disableCache has a value of the wrong type"},
  };
  for (const auto& [text, fault] : cases) EXPECT_EQ(core::ParseDNS(text).error().Text, fault) << text;
}

}  // namespace
