/*
 * Turns a user's JSON into the protobuf account of his protocol and compares the outcome as text.
 * The account arrives as a type name and serialized bytes, so accountOf looks the type up among
 * the compiled messages, parses the bytes into it and prints it as JSON. Errors and the absence of
 * an account come back as text too, which lets one table cover all outcomes.
 */
#include "core/api/accounts.h"

#include <google/protobuf/util/json_util.h>
#include <gtest/gtest.h>

#include "support/json.h"
#include "xray/accounts/hysteria.pb.h"
#include "xray/accounts/masque.pb.h"
#include "xray/accounts/shadowsocks.pb.h"
#include "xray/accounts/shadowsocks_2022.pb.h"
#include "xray/accounts/trojan.pb.h"
#include "xray/accounts/vless.pb.h"
#include "xray/accounts/vmess.pb.h"
#include "xray/accounts/wireguard.pb.h"

namespace {

// Returns the name of the account's message followed by its JSON, or the error.
std::string accountOf(const char* protocol, const char* user) {
  const auto built = core::BuildUserAccount(protocol, test::Json(user).as_object());
  if (!built) return built.error().Text;
  // Success with nothing inside is an outcome of its own: the protocol, such as socks, has no
  // account to build.
  if (!*built) return "none";
  const auto* pool = google::protobuf::DescriptorPool::generated_pool();
  const auto* type = pool->FindMessageTypeByName((*built)->Type);
  // The type is known only by name at run time, so an empty message is made from the prototype.
  // New hands over ownership, which the unique_ptr takes.
  const std::unique_ptr<google::protobuf::Message> message(
      google::protobuf::MessageFactory::generated_factory()->GetPrototype(type)->New());
  message->ParseFromString((*built)->Bytes);
  std::string text;
  // Fields at their default are not printed, which is why an empty id gives "{}".
  google::protobuf::util::MessageToJsonString(*message, &text);
  // Cuts the 11 characters of "xray.proxy." so that the table can say "vless.Account".
  return type->full_name().substr(11) + " " + text;
}

// A null id counts as missing, while one of a wrong type is an error that names the type. Optional
// fields of vless are treated more gently: fractions are cut, so 500.9 becomes 500, a text within
// testseed becomes 0, and a testseed of three numbers, a negative testpre or a reverse that is no
// object is dropped.
TEST(Accounts, AreBuiltByProtocol) {
  // Where two fields can hold one value, an empty first one gives way to the second: pass before
  // password, cipher before method. A pass of a wrong type fails even though a password is there.
  // WireGuard keys come in as base64 and go out as hex, and empty allowedIPs are dropped, which is
  // an error if none remain. Cipher names match in any case, and a 2022 cipher leads to another
  // message type, whose key is the password.
  const struct {
    const char* Protocol;
    const char* User;
    const char* Account;
  } cases[] = {
      {"vless", R"({"id":""})", "vless.Account {}"},
      {"vless", R"({"id":"x","flow":"xtls-rprx-vision-udp443"})",
       R"(vless.Account {"id":"x","flow":"xtls-rprx-vision"})"},
      {"vless", R"({"id":"x","reverse":{"tag":"r1"},"testseed":[900,500.9,"a",256],"testpre":2.9})",
       R"(vless.Account {"id":"x","reverse":{"tag":"r1"},"testpre":2,"testseed":[900,500,0,256]})"},
      {"vless", R"({"id":"x","reverse":"r1","testseed":[1,2,3],"testpre":-1,"flow":null})",
       R"(vless.Account {"id":"x"})"},
      {"vless", "{}", R"(missing required user field "id")"},
      {"vless", R"({"id":null})", R"(missing required user field "id")"},
      {"vless", R"({"id":1})", R"(invalid type for user field "id": int64)"},
      {"vmess", R"({"id":"x","security":"auto"})", R"(vmess.Account {"id":"x"})"},
      {"trojan", R"({"password":"p"})", R"(trojan.Account {"password":"p"})"},
      {"hysteria", R"({"auth":"a"})", R"(hysteria.account.Account {"auth":"a"})"},
      {"masque", R"({"pass":"a","password":"b"})", R"(masque.Account {"password":"a"})"},
      {"masque", R"({"pass":"","password":"b"})", R"(masque.Account {"password":"b"})"},
      {"masque", R"({"pass":1,"password":"b"})", R"(invalid type for user field "pass": int64)"},
      {"wireguard",
       R"({"publicKey":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAE=","allowedIPs":["","10.0.0.2/32"],"keepAlive":"25"})",
       R"(wireguard.PeerConfig {"publicKey":"0000000000000000000000000000000000000000000000000000000000000001","keepAlive":"25","allowedIps":["10.0.0.2/32"]})"},
      {"wireguard", R"({"publicKey":"AAAA"})", "wireguard publicKey: wireguard: key must decode to 32 bytes"},
      {"wireguard", R"({"publicKey":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAE=","allowedIPs":[""]})",
       "wireguard: allowedIPs required\n"},
      {"shadowsocks", R"({"password":"p","cipher":"","method":"AES-256-GCM"})",
       R"(shadowsocks.Account {"password":"p","cipherType":"AES_256_GCM"})"},
      {"shadowsocks", R"({"password":"p","method":"2022-BLAKE3-AES-128-GCM"})",
       R"(shadowsocks_2022.Account {"key":"p"})"},
      {"shadowsocks", R"({"password":"p","method":"None"})",
       R"(shadowsocks: unknown cipher "None", cannot build an account for the running inbound)"},
      {"socks", "{}", "none"},
  };
  for (const auto& expected : cases)
    EXPECT_EQ(accountOf(expected.Protocol, expected.User), expected.Account) << expected.User;
}

}  // namespace
