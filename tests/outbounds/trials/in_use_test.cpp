/*
 * Checks how WayToTest decides where an outbound can be tried without cutting off a tunnel that is
 * in use. A table gives the outbound, the other outbounds sent with it and the expected way, and
 * each row is compared with the same list of running outbounds.
 */
#include "outbounds/trials/in_use.h"

#include <gtest/gtest.h>

#include "core/assembly/outbound_config.h"
#include "support/json.h"

namespace outbounds {
namespace {

using test::Json;

constexpr const char* key = "yAnz5TF+lXXJte14tji3zlMNq+hd2rYUIgJBgB3fBmk=";
// The same key in the URL alphabet: "-" stands for "+", and the padding is left out. A comparison
// of the texts would take it for another device.
constexpr const char* keyInUrls = "yAnz5TF-lXXJte14tji3zlMNq-hd2rYUIgJBgB3fBmk";

// The text in more lands behind the list of peers, so it must start with a comma.
std::string tunnel(const std::string& tag, const std::string& secretKey, const std::string& more = "") {
  return fmt::format(R"({{"tag": "{}", "protocol": "wireguard", "settings": {{"secretKey": "{}", "peers": [
      {{"publicKey": "{}", "endpoint": "a:1"}}]{}}}}})",
                     tag, secretKey, key, more);
}

TEST(TrialWayTest, NobodyIsCutByATest) {
  const std::string warp = tunnel("warp", key), edited = tunnel("warp", key, R"(, "mtu": 1300)");
  const std::string over =
      R"({"tag": "over", "protocol": "vless", "streamSettings": {"sockopt": {"dialerProxy": "warp"}}})";
  const std::string direct = R"({"tag": "direct", "protocol": "freedom"})";
  const auto running = [&] {
    json::array list = Json(fmt::format("[{},{},{}]", warp, over, direct)).as_array();
    // The running list holds outbounds in the form the core gets, while the cases pass them as
    // they are stored. WayToTest has to find them equal all the same.
    for (json::value& outbound : list) outbound = core::OutboundForCore(outbound);
    // Makes the running "direct" differ from the one sent. Its case still expects OwnCore, as a
    // difference matters only where a tunnel is involved.
    list.back().as_object()["settings"] = {{"finalRules", json::array{1}}};
    return list;
  };
  // Others decides what a dialerProxy leads to. "over" is the same in two rows, but with the
  // edited "warp" beside it the result changes from RunningCore to Interrupting.
  const struct {
    const char* What;
    std::string Outbound;
    std::string Others;
    TrialWay Way;
  } cases[] = {
      {"no tunnel", direct, warp, TrialWay::OwnCore},
      {"a tunnel in use, as it stands", warp, "", TrialWay::RunningCore},
      {"a tunnel in use, edited", edited, "", TrialWay::Interrupting},
      {"its key, written otherwise", tunnel("new", keyInUrls), "", TrialWay::Interrupting},
      {"another device", tunnel("warp", "another"), "", TrialWay::OwnCore},
      {"one that goes through a tunnel in use", over, warp, TrialWay::RunningCore},
      {"one that goes through an edited tunnel", over, edited, TrialWay::Interrupting},
      {"a tunnel of the panel's own with other settings", R"({"tag": "a", "protocol": "amneziawg"})", "",
       TrialWay::NotStored},
  };
  // HasTunnel denies every tunnel, which is what leads the amneziawg case to NotStored.
  const RunningOutbounds outbounds{.List = running, .HasTunnel = [](const json::value&) { return false; }};
  for (const auto& one : cases)
    EXPECT_EQ(WayToTest(Json(one.Outbound), Json("[" + one.Others + "]").as_array(), outbounds), one.Way)
        << one.What;
}

}  // namespace
}  // namespace outbounds
