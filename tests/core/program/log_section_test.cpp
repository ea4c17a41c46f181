/*
 * Checks how the log section of the core's configuration is read and rewritten so that the panel
 * writes the log files in the core's place. One part decides where each log goes and what the core
 * is told instead; another drops the files for a trial run. Since the panel then writes the access
 * log, it also has to hide addresses as the core would, which the last test covers.
 */
#include "core/program/log_section.h"

#include <gtest/gtest.h>

namespace {

std::string tell(const core::LogTarget& target) {
  if (target.Is == core::LogTarget::File) return target.Path;
  return target.Is == core::LogTarget::Console ? "console" : "none";
}

TEST(LogSection, LeadsBothLogsToThePanelAndKeepsTheRest) {
  // An empty object sends the access log to the console, but a missing section or null turns it
  // off. The log level "None" switches both logs off. dnsLog is dropped where there is no access
  // log, and maskAddress is not passed to the core. Keys match in any case and the later one wins,
  // so "Access" overrides "access".
  const struct {
    const char* Text;
    const char *Access, *Error, *ForTheCore;
  } cases[] = {
      {"", "none", "console", R"({"access":"","error":""})"},
      {"null", "none", "console", R"({"access":"","error":""})"},
      {"{}", "console", "console", R"({"access":"","error":""})"},
      {R"({"access":"none","dnsLog":true,"loglevel":"info"})", "none", "console",
       R"({"loglevel":"info","access":"","error":""})"},
      {R"({"access":"/a.log","error":"/e.log","dnsLog":true})", "/a.log", "/e.log",
       R"({"dnsLog":true,"access":"","error":""})"},
      {R"({"access":"/a.log","error":"none"})", "/a.log", "none", R"({"access":"","error":"none"})"},
      {R"({"access":"/a.log","loglevel":"None"})", "none", "none", R"({"access":"","error":"none"})"},
      {R"({"access":"/dev/stdout","maskAddress":"half"})", "console", "console",
       R"({"access":"","error":""})"},
      {R"({"access":"none","Access":"/a.log"})", "/a.log", "console", R"({"access":"","error":""})"},
  };
  for (const auto& [text, access, error, forTheCore] : cases) {
    const core::LogSection section(text);
    EXPECT_EQ(tell(section.Access), access) << text;
    EXPECT_EQ(tell(section.Error), error) << text;
    EXPECT_EQ(section.ForCore(), forTheCore) << text;
  }
}

TEST(LogSection, OpensNoFileOnTrial) {
  // Both spellings of the access key have to go, or the trial would still open /a.log. Other
  // settings stay, and text that is no object is passed on for the core to judge.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"Access":"/a.log","error":"/e.log","maskAddress":"half"})",
       R"({"maskAddress":"half","access":"none","error":"none"})"},
      {"", ""},
      {"5", "5"},  // which the core refuses
  };
  for (const auto& [section, tried] : cases) EXPECT_EQ(core::WithoutLogFiles(section), tried);
}

TEST(AddressMask, HidesWhatTheCoreWouldHide) {
  const std::string line =
      "2026/01/02 15:04:05.279923 from [2001:db8:1:2::7]:419 accepted tcp:203.0.113.9:443 [a -> b] email: "
      "ann";
  // The number before the plus is the bits kept of an IPv4 address, the one behind it those of
  // IPv6: "/24+/48" leaves 203.0.113.* and 2001:db8:1::/48. Without a second number, as in "16",
  // IPv6 is hidden altogether.
  const std::pair<const char*, const char*> cases[] = {
      {"half", "from [2001:db8::/32]:419 accepted tcp:203.0.*.*:443 [a -> b] email: ann"},
      {"quarter", "from [2001::/16]:419 accepted tcp:203.*.*.*:443 [a -> b] email: ann"},
      {"full", "from [Masked IPv6]:419 accepted tcp:[Masked IPv4]:443 [a -> b] email: ann"},
      {"/24+/48", "from [2001:db8:1::/48]:419 accepted tcp:203.0.113.*:443 [a -> b] email: ann"},
      {"32+128", "from [2001:db8:1:2::7]:419 accepted tcp:203.0.113.9:443 [a -> b] email: ann"},
      {"16", "from [Masked IPv6]:419 accepted tcp:203.0.*.*:443 [a -> b] email: ann"},
  };
  for (const auto& [setting, masked] : cases) {
    const auto mask = core::AddressMask::Read(setting);
    ASSERT_TRUE(mask) << setting;
    // The date, the time and the space behind them take 27 characters, which stay as they are.
    EXPECT_EQ(mask->Apply(line), line.substr(0, 27) + masked) << setting;
    // A line that is not about a connection keeps its addresses.
    EXPECT_EQ(mask->Apply("Failed to start: 203.0.113.9"), "Failed to start: 203.0.113.9");
  }
  // IPv4 is hidden by whole octets, so 12 bits are refused; 40 and 129 exceed the lengths of the
  // addresses.
  for (const char* refused : {"much", "12", "40", "-8", "16+x", "16+129"})
    EXPECT_FALSE(core::AddressMask::Read(refused)) << refused;
}

}  // namespace
