#include "model/stream/finalmask.h"

#include <gtest/gtest.h>

#include "support/json.h"

namespace {

using test::Json;
using test::Written;

struct Upgrade {
  const char* Before;
  const char* After;  // null: not touched, and no change reported
};

void check(bool (*upgrade)(json::value&), std::initializer_list<Upgrade> cases) {
  for (const auto& [before, after] : cases) {
    json::value mask = Json(before);
    EXPECT_EQ(upgrade(mask), after != nullptr) << before;
    EXPECT_EQ(Written(mask), Written(after ? after : before)) << before;
  }
}

TEST(FinalmaskTest, SalamanderPasswordsNeedFourBytes) {
  const auto accepts = [](const char* mask) { return CheckSalamanderPasswords(Json(mask)).has_value(); };
  EXPECT_TRUE(accepts(R"({"udp": [{"type": "salamander", "settings": {"password": "four"}}]})"));
  EXPECT_FALSE(accepts(R"({"udp": [{"type": "Salamander", "settings": {"password": "abc"}}]})"));
  EXPECT_FALSE(accepts(R"({"udp": [{"type": "salamander"}]})"));
  EXPECT_TRUE(accepts(R"({"udp": [7, {"type": "other", "settings": {"password": "abc"}}]})"));
  EXPECT_TRUE(accepts("null"));
}

TEST(FinalmaskTest, PortHoppingMovesFromItsOldPlaceToAMask) {
  check(UpgradeLegacyUDPHop,
        {{R"({"quicParams": {"udpHop": {"ports": "20000-30000", "interval": "10-30"}}})",
          R"({"udp": [{"type": "udphop", "settings": {"mode": "intervalRemote", "remotePorts": "20000-30000",
              "interval": "10-30"}}]})"},
         {R"({"quicParams": {"udpHop": {"ports": 443, "interval": 0}, "x": 1}, "udp": [{"type": "a"}]})",
          R"({"quicParams": {"x": 1}, "udp": [{"type": "a"}, {"type": "udphop", "settings":
              {"mode": "intervalRemote", "remotePorts": 443}}]})"},
         {R"({"quicParams": {"udpHop": {"ports": "  "}}})", "{}"},
         {R"({"quicParams": {"udpHop": null}})", "{}"},
         {R"({"quicParams": {"udpHop": {"ports": "1-2"}}, "udp": [{"type": "UdpHop"}]})",
          R"({"udp": [{"type": "UdpHop"}]})"},
         {R"({"quicParams": {"x": 1}})", nullptr},
         {"[]", nullptr}});
}

TEST(FinalmaskTest, OnePortHoppingMaskStaysAtTheEnd) {
  check(NormalizeUDPHop,
        {{R"({"udp": [{"type": "udphop", "n": 1}, {"type": "salamander"}, {"type": "udphop", "n": 2}]})",
          R"({"udp": [{"type": "salamander"}, {"type": "udphop", "n": 2}]})"},
         {R"({"udp": [{"type": "udphop"}, 5]})", R"({"udp": [5, {"type": "udphop"}]})"},
         {R"({"udp": [{"type": "salamander"}, {"type": "udphop"}]})", nullptr},
         {R"({"udp": [{"type": "salamander"}]})", nullptr}});
  EXPECT_EQ(Written(WithoutUDPHop(Json(R"({"tcp": [], "udp": [{"type": "udphop"}, 5]})"))),
            Written(R"({"tcp": [], "udp": [5]})"));
}

TEST(FinalmaskTest, PortHoppingTakesTheFormThatPublishedCoresKnow) {
  constexpr Upgrade cases[] = {
      {R"({"udp": [{"type": "udphop", "settings": {"mode": "intervalremote", "interval": "5-10", "remotePorts": "1-9"}},
                   {"type": "noise"}], "quicParams": {"x": 1}})",
       R"({"udp": [{"type": "noise"}], "quicParams": {"x": 1, "udpHop": {"ports": "1-9", "interval": "5-10"}}})"},
      {R"({"udp": [{"type": "UdpHop"}]})", "{}"},
      {R"({"udp": [{"type": "noise"}]})", nullptr},
      {"[]", nullptr}};
  for (const auto& [before, after] : cases) {
    json::value masks = Json(before);
    DowngradeUDPHop(masks);
    EXPECT_EQ(Written(masks), Written(after ? after : before)) << before;
  }
}

TEST(FinalmaskTest, XdnsTextsBecomeObjects) {
  const auto mask = [](const std::string& settings) {
    return R"({"udp": [{"type": "XDNS", "settings": )" + settings + "}]}";
  };
  const std::pair<const char*, const char*> cases[] = {
      {R"({"domains": ["example.com", " t.example.com.:AAAA ", "example.com:mx", "EXAMPLE.com", 7]})",
       R"({"domains": [{"names": ["example.com"], "types": [16], "edns0": 1232},
                       {"names": ["t.example.com"], "types": [28], "edns0": 1232}]})"},
      {R"({"domains": [{"name": "a.b", "names": ["c.d"]}, {"name": " ", "types": [1]}]})",
       R"({"domains": [{"names": ["a.b", "c.d"]}, {"names": [], "types": [1]}]})"},
      {R"({"domains": [{"names": ["Example.com"]}], "resolvers": ["example.com+udp://1.1.1.1:53", "x", 5]})",
       R"({"domains": [{"names": ["Example.com"]}], "resolvers": [{"addrs": ["udp://1.1.1.1:53"]}, 5]})"},
      {R"({"resolvers": [{"type": "TCP", "settings": {"addr": "8.8.8.8:53"}}, {"addrs": ["a"]}]})",
       R"({"domains": [], "resolvers": [{"addrs": ["tcp://8.8.8.8:53"]}, {"addrs": ["a"]}]})"},
      {R"({"resolvers": [{"type": "quic", "settings": {"addr": "8.8.8.8:53"}}]})", R"({"domains": []})"},
  };
  for (const auto& [before, after] : cases)
    check(UpgradeLegacyXdns, {{mask(before).c_str(), mask(after).c_str()}});
  check(UpgradeLegacyXdns,
        {{mask(R"({"domains": [{"names": ["a"]}], "resolvers": [{"addrs": ["b"]}]})").c_str(), nullptr}});
}

TEST(FinalmaskTest, EmptyPacketsGoWhereTheLengthIsRandom) {
  json::value value = Json(R"([{"packet": [], "rand": "10-20", "in": {"packet": [], "rand": 5}},
      {"packet": [], "rand": "0-0"}, {"packet": [], "rand": "0"}, {"packet": [1], "rand": 5}, {"packet": []}])");
  EXPECT_EQ(DropEmptyRandPackets(value), 2);
  EXPECT_EQ(Written(value), Written(R"([{"rand": "10-20", "in": {"rand": 5}},
      {"packet": [], "rand": "0-0"}, {"packet": [], "rand": "0"}, {"packet": [1], "rand": 5}, {"packet": []}])"));
}

TEST(FinalmaskTest, MinecraftMasksNeedCompleteProfiles) {
  const std::string complete = R"({"type": "xmc", "settings": {"profiles": [{"username": "Alex_1",
      "uuid": "069a79f444e94726a5befca90e38aaf5", "texturesValue": "v", "texturesSignature": "s"}]}})";
  std::string shortName = complete;
  shortName.replace(shortName.find("Alex_1"), 6, "Al");
  const std::pair<std::string, int> masks[] = {
      {complete, 0},
      {shortName, 1},
      {R"({"type": "xmc", "settings": {"profiles": []}})", 1},
      {R"({"type": "xmc"})", 1},
      {R"({"type": "XMC"})", 0},
  };
  for (const auto& [mask, incomplete] : masks) {
    json::value stream = Json(R"({"finalmask": {"tcp": [)" + mask + "]}}");
    EXPECT_EQ(IncompleteXmcMaskCount(stream), incomplete) << mask;
    EXPECT_EQ(StripIncompleteXmcMasks(stream.get_object()), incomplete) << mask;
    EXPECT_EQ(stream.get_object().empty(), incomplete == 1) << mask;
  }
  json::value stream = Json(R"({"finalmask": {"tcp": [{"type": "xmc"}, {"type": "other"}], "udp": []}})");
  EXPECT_EQ(StripIncompleteXmcMasks(stream.get_object()), 1);
  EXPECT_EQ(Written(stream), Written(R"({"finalmask": {"tcp": [{"type": "other"}], "udp": []}})"));
}

}  // namespace
