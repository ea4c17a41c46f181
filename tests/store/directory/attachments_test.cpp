/*
 * Checks what the directory knows about clients of several inbounds: which emails other inbounds
 * use, whether an email is free for a client, and who holds a tunnel address. Each test fills the
 * inbounds through AddInbound and then asks a single query.
 */
#include "store/directory/attachments.h"

#include "store/clients_fixture.h"

namespace {

using Emails = std::unordered_set<std::string>;

class InboundClientsTest : public test::ClientsTest {};

TEST_P(InboundClientsTest, KnowWhoIsUsedElsewhere) {
  AddInbound(1, "vless", R"([{"email": "Иван"}, {"email": "bob"}])");
  AddInbound(2, "vless", R"([{"email": "Иван"}, {"email": "Carl"}])");
  // Names are trimmed and compared in lower case, also beyond ASCII, and come back that way. bob
  // is missing because only inbound 1, which is left out, has him.
  EXPECT_EQ(store::EmailsUsedByOtherInbounds(Database(), {" Иван ", "BOB", "carl", "", "x"}, 1),
            (Emails{"иван", "carl"}));
  EXPECT_EQ(store::EmailsUsedByOtherInbounds(Database(), {}, 1), Emails());
}

TEST_P(InboundClientsTest, RefuseEmailsOfOthers) {
  AddInbound(1, "vless", R"([{"email": "Иван", "subId": "s"}, {"email": "old"}])");
  const auto check = [&](const std::vector<std::pair<const char*, const char*>>& clients) {
    std::vector<Client> list;
    for (const auto& [email, subId] : clients) list.push_back({.Email = email, .SubID = subId});
    const auto checked = store::CheckEmailsAreFree(Database(), list);
    return checked ? "" : checked.error().Text;
  };
  // An email may be used again by a client with the same subscription id. Two empty ids do not
  // count as the same, which is why the last check refuses "A" beside "a".
  EXPECT_EQ(check({{"Иван", "s"}, {"new", ""}, {"", ""}}), "");
  EXPECT_EQ(check({{"new", ""}, {"Иван", "t"}}), "Duplicate email: Иван\n");
  EXPECT_EQ(check({{"Иван", ""}}), "Duplicate email: Иван\n");
  EXPECT_EQ(check({{"OLD", "s"}}), "Duplicate email: OLD\n");
  EXPECT_EQ(check({{"a", "s"}, {"A", "s"}}), "");
  EXPECT_EQ(check({{"a", ""}, {"A", ""}}), "Duplicate email: A\n");
}

TEST_P(InboundClientsTest, TellAddressesOfOtherTunnels) {
  AddInbound(1, "wireguard", R"([{"email": "a", "allowedIPs": ["10.0.0.2/32"]}])");
  AddInbound(
      2, "amneziawg",
      R"([{"email": "Ann", "allowedIPs": ["10.0.0.3/32"]}, {"email": "b", "allowedIPs": ["10.0.0.4/32"]}])");
  AddInbound(3, "vless", R"([{"email": "c", "allowedIPs": ["10.0.0.5/32"]}])");
  // Inbound 1 and the client ann are left out, the latter whatever the case, and a vless inbound
  // is no tunnel. That leaves only the address of b.
  const auto others = store::OtherTunnelAllowedIPs(Database(), {0}, 1, {"ann"}).value();
  for (const char* free : {"10.0.0.2", "10.0.0.3", "10.0.0.5"})
    EXPECT_FALSE(others.FindOverlap({free})) << free;
  EXPECT_EQ(others.FindOverlap({"10.0.0.4"})->Holder, "inbound 'no 2' (#2)");
}

TEST_ON_BOTH_ENGINES(InboundClientsTest);

}  // namespace
