#include <gtest/gtest.h>

#include "core/config/names.h"
#include "core/config/users.h"
#include "core/connections/visits.h"

namespace {

// "email at inbound from address port", with "udp" if the line says so.
std::string tell(std::string_view line) {
  const auto read = core::ReadAccessLine(line);
  if (!read) return "";
  const std::string address = read->From.Ip.IsUnspecified() ? "?" : read->From.Ip.Text();
  return fmt::format("{} at {} from {} {}{}", read->Name, read->InboundTag, address, read->From.Port,
                     read->IsDatagram ? " udp" : "");
}

TEST(AccessLine, TellsWhoseAConnectionIs) {
  const std::pair<const char*, const char*> cases[] = {
      {"from 198.51.100.7:41900 accepted tcp:203.0.113.9:443 [in-443-tcp >> direct] email: ann",
       "ann at in-443-tcp from 198.51.100.7 41900"},
      {"from [2001:db8::7]:41900 accepted tcp:[2001:db8::9]:443 [in -> out] email: ann",
       "ann at in from 2001:db8::7 41900"},
      {"from [::ffff:198.51.100.7]:1 accepted example.org:443 [in ==> out] email: ann",
       "ann at in from 198.51.100.7 1"},
      {"from tcp:198.51.100.7:1 accepted udp:8.8.8.8:53 [in -> out] email: ann",
       "ann at in from 198.51.100.7 1"},
      {"from udp:198.51.100.7:1 accepted udp:8.8.8.8:53 [in -> out] email: ann",
       "ann at in from 198.51.100.7 1 udp"},
      {"from 198.51.100.7:0 accepted tcp:a:1 [in -> out] email: ann", "ann at in from 198.51.100.7 0"},
      {"from [fe80::1%eth0]:5 accepted tcp:a:1 [in -> out] email: ann", "ann at in from fe80::1 5"},
      {"from @ accepted tcp:a:1 [in -> out] email: ann", "ann at in from ? 0"},
      {"from  accepted tcp:a:1 [in -> out] email: ann", "ann at in from ? 0"},
      {"from 198.51.100.7:1 accepted tcp:a:1 [my in -> my out [DE]] email: Ann Lee",
       "Ann Lee at my in from 198.51.100.7 1"},
      {"from 198.51.100.7:1 accepted tcp:a:1 [in >> relay [DE -> NL]] email: ann[DE]",
       "ann[DE] at in from 198.51.100.7 1"},
      {"from 198.51.100.7:1 accepted tcp:a [other >> x] [in >> NL]] email: ann",
       "ann at in from 198.51.100.7 1"},
      {"from 198.51.100.7:1 accepted tcp:a [other >> out] email: bob:1 [in >> out] email: ann",
       "ann at in from 198.51.100.7 1"},
      {"from 198.51.100.7:1 accepted tcp:a [other >> out] email: bob:1 [socks >> out]",
       " at socks from 198.51.100.7 1"},
      {"from 198.51.100.7:1 accepted tcp:a [other >> out] email: [socks >> out]",
       " at socks from 198.51.100.7 1"},
      {"from 198.51.100.7:1 accepted tcp:a\n2026/01/02 15:04:05 from 1.2.3.4:5 accepted b [in >> out] email: "
       "bob:1 [in >> out] email: ann",
       "ann at in from 198.51.100.7 1"},
      {"from 198.51.100.7:1 accepted tcp:a:1 [api -> api]", " at api from 198.51.100.7 1"},
      {"from 198.51.100.7:1 accepted tcp:a:1 email: ann", ""},
      {"from 198.51.100.7:1 rejected  proxy/vless/encoding: invalid request user id: [a -> b] email: x", ""},
      {"from DNS accepted", ""},
      {"localhost got answer: example.org -> [192.0.2.1] 12ms", ""},
      {"from", ""},
  };
  for (const auto& [line, told] : cases)
    EXPECT_EQ(tell(std::string("2026/01/02 15:04:05.279923 ") + line), told) << line;
  for (const char* line : {"", " ", "panic: from 1.2.3.4:5 accepted x [a -> b] email: ann"})
    EXPECT_EQ(tell(line), "") << line;
}

TEST(AccessLine, TellsClientsAndInboundsApartWhateverTheyAreCalled) {
  core::Config stored;
  core::People people;
  for (const char* called : {"DE -> NL", "home [DE]", "[a >> b]", "x [a ==> b]", "a >>", "a >> ", ":]",
                             "a\nb", " a", "a email: b", "a_b", "a b", "ann"}) {
    const std::int64_t id = std::ssize(stored.InboundConfigs) + 1;
    people[called] = id;
    stored.InboundConfigs.push_back(
        {.Protocol = "vless",
         .Settings = {CompactJson({{"clients", json::array{{{"email", called}}}}})},
         .Tag = called,
         .InboundID = id});
  }
  stored.People = std::make_shared<const core::People>(people);
  core::Names names;
  for (const core::InboundConfig& inbound : names.InCore(stored).InboundConfigs)
    core::VisitUsers(inbound, [&](const std::string& name, auto) {
      const std::string line =
          fmt::format("2026/01/02 15:04:05 from 198.51.100.7:1 accepted tcp:a:1 [{} -> out] email: {}",
                      inbound.Tag, name);
      const auto read = core::ReadAccessLine(line);
      ASSERT_TRUE(read) << line;
      EXPECT_EQ(names.PayerOf(std::string(read->Name)), inbound.InboundID) << line;
      EXPECT_EQ(names.InboundOf(std::string(read->InboundTag)), inbound.InboundID) << line;
    });
}

}  // namespace
