/*
 * Tests which keepAlive values a client may have. The protocol decides first: WireGuard takes a
 * single number, AmneziaWG a range too, and for VLESS the text isn't checked. The second test
 * covers values stored earlier, which may stay with their client although they would be refused as
 * new.
 */
#include "model/clients/client_keep_alive.h"

#include <gtest/gtest.h>

namespace {

Client withKeepAlive(const char* email, const char* text) {
  return {.KeepAlive = KeepAliveValue{text}, .Email = email};
}

std::string textOf(const Result<void>& result) { return result ? "" : result.error().Text; }

TEST(ClientKeepAliveTest, DependsOnTheProtocol) {
  EXPECT_EQ(textOf(ValidateClientsKeepAlive("vless", {withKeepAlive("a", "soon")})), "");
  EXPECT_EQ(textOf(ValidateClientsKeepAlive("wireguard", {{.Email = "a"}, withKeepAlive("b", "25")})), "");
  EXPECT_EQ(textOf(ValidateClientsKeepAlive("amneziawg", {withKeepAlive("a", "10-20")})), "");
  // The check of a whole list puts the quoted email before the message; the check of a single
  // client, below, returns the message alone.
  EXPECT_EQ(textOf(ValidateClientsKeepAlive("wireguard", {withKeepAlive("a\"b", "10-20")})),
            R"(client "a\"b": keepAlive ranges are supported only for AmneziaWG clients)");
  EXPECT_EQ(textOf(ValidateClientKeepAlive("wireguard", withKeepAlive("a", "65536"))),
            "keepAlive must be an integer from 0 to 65535");
}

TEST(ClientKeepAliveTest, LetsStoredNumbersStay) {
  const std::vector<Client> stored{withKeepAlive("Alice", "70000"), withKeepAlive("bob", "-1"),
                                   withKeepAlive("carl", "070"), withKeepAlive("dora", "10-20")};
  // Here email is the client's name before the change, and if it is empty the client's own is
  // looked up, without regard to case. So "-1" stays with bob when he is renamed to robert, but a
  // robert without that link may not have it. "070" and "10-20" are refused even when they are
  // stored.
  const struct {
    const char* email;
    Client client;
    bool passes;
  } cases[] = {
      {"", withKeepAlive("alice", "70000"), true},  {"", withKeepAlive("alice", "70001"), false},
      {"bob", withKeepAlive("robert", "-1"), true}, {"", withKeepAlive("robert", "-1"), false},
      {"", withKeepAlive("carl", "070"), false},    {"", withKeepAlive("dora", "10-20"), false},
  };
  for (const auto& [email, client, passes] : cases)
    EXPECT_EQ(ValidateClientKeepAliveAgainstExisting("wireguard", stored, email, client).has_value(), passes)
        << client.Email << " " << client.KeepAlive->Text;
  EXPECT_TRUE(ValidateClientsKeepAliveAgainstExisting("wireguard", {withKeepAlive("bob", "-1")}, stored));
  EXPECT_EQ(
      textOf(ValidateClientsKeepAliveAgainstExisting("wireguard", {withKeepAlive("eve", "-1")}, stored)),
      R"(client "eve": keepAlive ranges are supported only for AmneziaWG clients)");
}

}  // namespace
