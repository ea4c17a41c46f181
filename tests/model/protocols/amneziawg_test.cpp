#include "model/protocols/amneziawg.h"

#include <gmock/gmock.h>

#include "base/secrets/wireguard_keys.h"

namespace {

using testing::HasSubstr;
using O = Obfuscation31;

// Success becomes an empty text, so a row that expects "" is one that must pass.
std::string faultOf(const Result<void>& checked) { return checked ? "" : checked.error().Text; }

struct ObfuscationCase {
  // Gets a fresh default object and changes only what the row is about, so the fault can't come
  // from anything else.
  std::function<void(O&)> Change;
  const char* Fault;
};

TEST(AmneziaWGObfuscationTest, GeneratedParametersAreValidAndNeverAlike) {
  const O first = GenerateObfuscation31();
  // The values are drawn at random, so one draw could miss a broken limit; many draws make that
  // unlikely. Each key is compared with the first one only.
  for (int i = 0; i < 500; ++i) {
    const O parameters = GenerateObfuscation31();
    ASSERT_EQ(faultOf(ValidateServerObfuscation(parameters)), "");
    ASSERT_NE(parameters.HeaderProtectionKey, first.HeaderProtectionKey);
  }
}

TEST(AmneziaWGObfuscationTest, RefusesWhatNoTunnelCanUse) {
  // Members that a row leaves alone still take part: H1 "1-5" collides with the default H2, and
  // the message shows "2-2" because a single value is handled as a range of one. S1 = 10 forbids
  // S2 = 66 exactly, as 10+56 is 66, while 67 passes. Of the two rekey limits the unset one counts
  // with its default: 180 isn't below the default reject time of 180, and the default rekey time
  // of 120 isn't below 100.
  const ObfuscationCase cases[] = {
      {[](O&) {}, ""},
      {[](O& o) { o.Jmin = 5, o.Jmax = 4; }, "invalid Jmin/Jmax: 5 must not exceed 4"},
      {[](O& o) { o.Jc = -5; }, "invalid Jc value -5 (must be 0..4294967295)"},
      {[](O& o) { o.S3 = 65536; }, "invalid S3 value 65536 (must be 0..65535)"},
      {[](O& o) { o.S4 = 33; }, "invalid S4 value 33 (must be 0..32)"},
      {[](O& o) { o.S1 = 10, o.S2 = 66; }, "invalid S1/S2: S1+56 must not equal S2 (10+56 == 66)"},
      {[](O& o) { o.S1 = 10, o.S2 = 67; }, ""},
      {[](O& o) { o.I2 = "text <b 0x00> and <r 8>"; }, ""},
      {[](O& o) { o.I2 = "<r 8><x 1>"; }, "invalid I2: spec \"<r 8><x 1>\" uses unknown tag <x>"},
      {[](O& o) { o.I1 = "<r 8"; }, "invalid I1: spec \"<r 8\" is missing an enclosing '>'"},
      {[](O& o) { o.I1 = "< >"; }, "invalid I1: spec \"< >\" has an empty <> tag"},
      {[](O& o) { o.H1 = "1-5"; }, "invalid H1/H2: 1-5 and 2-2 overlap"},
      {[](O& o) { o.H1 = " +7 - 9 "; }, ""},
      {[](O& o) { o.H1 = "9-7"; }, "invalid H1: range \"9-7\" must satisfy 0 <= low <= high <= 4294967295"},
      {[](O& o) { o.H4 = "-5"; }, "invalid H4: value \"-5\" must be an integer or a low-high range"},
      {[](O& o) { o.H4 = "4294967296"; },
       "invalid H4: range \"4294967296\" must satisfy 0 <= low <= high <= 4294967295"},
      {[](O& o) { o.HeaderProtectionKey = "AAAA"; }, "invalid headerProtectionKey: got 3 bytes, want 32"},
      {[](O& o) {
         // Three sizes sit exactly on the minimum of 12, so S3 is the only one to blame. The
         // minimum applies only together with a key; without one, S1 = 10 passes above.
         o.S1 = o.S2 = o.S4 = 12, o.S3 = 11;
         // Any well-formed key of 32 bytes will do here; a shorter one would be refused for its
         // length, like "AAAA", which decodes to 3 bytes.
         o.HeaderProtectionKey = GenerateWireguardKeypair().PublicKey;
       },
       "invalid S3 value 11: header protection requires S1-S4 >= 12"},
      {[](O& o) { o.ContentPaddingAddition = "0"; }, ""},
      {[](O& o) { o.RekeyTimeout = "0"; },
       "invalid rekeyTimeout: range \"0\" must satisfy 1 <= low <= high <= 4294967295"},
      {[](O& o) { o.RekeyAfterTime = "100-180"; },
       "invalid rekeyAfterTime/rejectAfterTime: max rekey 180 must be below min reject 180"},
      {[](O& o) { o.RejectAfterTime = "100"; },
       "invalid rekeyAfterTime/rejectAfterTime: max rekey 120 must be below min reject 100"},
  };
  for (const auto& [change, fault] : cases) {
    O parameters;
    change(parameters);
    EXPECT_EQ(faultOf(ValidateObfuscation(parameters)), fault);
  }
}

TEST(AmneziaWGObfuscationTest, AServerMustFitEveryClient) {
  // Sizes in a spec add up over its tags: 4000 and 97 make 4097, one byte too many, while 4000 and
  // the single byte 0xff make 4001 and pass.
  const ObfuscationCase cases[] = {
      {[](O& o) { o.S1 = 1553; }, "invalid S1 value 1553 (must be 0..1552 so every client can receive it)"},
      {[](O& o) { o.Jc = 129; }, "invalid Jc value 129 (must be 0..128 so every client can receive it)"},
      {[](O& o) { o.Jmax = 5000; },
       "invalid Jmax value 5000 (must be 0..4096 so every client can receive it)"},
      {[](O& o) { o.I1 = "<r 4000><rd 97>"; },
       "invalid I1: spec \"<r 4000><rd 97>\": the packet has more than 4096 bytes"},
      {[](O& o) { o.I1 = "<r -1>"; }, "invalid I1: spec \"<r -1>\": a tag needs a size from 0 to 4096"},
      {[](O& o) { o.I1 = "<t x>"; }, ""},
      {[](O& o) { o.I1 = "<r 4000><b 0xff>"; }, ""},
  };
  for (const auto& [change, fault] : cases) {
    O parameters;
    change(parameters);
    // The wide check has to accept every row, which proves that a fault on the next line comes
    // from the narrower limits for servers.
    EXPECT_EQ(faultOf(ValidateObfuscation(parameters)), "");
    EXPECT_EQ(faultOf(ValidateServerObfuscation(parameters)), fault);
  }
}

TEST(AmneziaWGObfuscationTest, HasOneFormForDevicesAndApps) {
  // Blank values become empty, spaces and plus signs go, and a range whose ends are equal shrinks
  // to one number, so "12-12" becomes "12". Without one form, equal settings would look different
  // when compared as text.
  const O form = CanonicalForm(
      {.H1 = " ", .H2 = " 5 - 9", .H3 = "+7", .H4 = "12-12", .I1 = " ", .RekeyTimeout = " 3 -+5"});
  EXPECT_EQ(ToJson(form).Text, ToJson(O{.H2 = "5-9", .H3 = "7", .H4 = "12", .RekeyTimeout = "3-5"}).Text);
}

TEST(AmneziaWGServerTest, RefusesSettingsThatNoDeviceCouldRun) {
  using S = AmneziaWGServer;
  // The prefix length meets two limits: 99 fails 0..32, while 32 passes that one and then fails
  // 0..30. The second row holds what must still pass, with every punctuation mark that an
  // interface name may have. A line break in a DNS value is refused, because the text after it
  // would start a line of its own in a configuration made of lines.
  const std::pair<std::function<void(S&)>, const char*> cases[] = {
      {[](S&) {}, ""},
      {[](S& s) { s.SubnetCIDR = 0, s.MTU = 1300, s.ExternalInterface = "eth0.1@a:b-_"; }, ""},
      {[](S& s) { s.SubnetCIDR = 99; }, "amneziawg: invalid subnetCidr 99: must be 0..32"},
      {[](S& s) { s.SubnetCIDR = 32; }, "amneziawg: invalid subnetCidr 32: must be 0..30"},
      {[](S& s) { s.SecondaryDNS = "8.8.8.8, dns"; },
       "amneziawg: invalid secondaryDns \"8.8.8.8, dns\": not an IP address"},
      {[](S& s) { s.SubnetIP = "10.8"; },
       "amneziawg: invalid subnetIp \"10.8\": no address with a prefix length"},
      {[](S& s) { s.SubnetIP = "fd00::"; }, "amneziawg: invalid subnetIp \"fd00::\": not an IPv4 address"},
      {[](S& s) { s.MTU = -1; }, "amneziawg: invalid mtu -1: must be 0 or 576..65535"},
      {[](S& s) { s.IPv6Enabled = true; }, "amneziawg: ipv6Subnet is required when IPv6 is enabled"},
      {[](S& s) { s.IPv6Enabled = true, s.IPv6Subnet = "10.0.0.0/8"; },
       "amneziawg: invalid ipv6Subnet \"10.0.0.0/8\": not an IPv6 prefix"},
      {[](S& s) { s.ExternalInterface = "an interface"; },
       "amneziawg: externalInterface: invalid interface name \"an interface\": must be 1-15 characters of "
       "letters, digits, '.', '_', '@', ':' or '-'"},
      {[](S& s) { s.PrimaryDNS = "8.8.8.8\nPostUp = reboot"; },
       "amneziawg: invalid primaryDns: control characters are not allowed"},
      {[](S& s) { s.Jc = -5; }, "amneziawg: invalid Jc value -5 (must be 0..4294967295)"},
  };
  for (const auto& [change, fault] : cases) {
    // The default brings valid keys along, so null for the earlier settings is enough: no key has
    // to be looked up there.
    AmneziaWGServer server = DefaultAmneziaWGServer();
    change(server);
    EXPECT_EQ(faultOf(NormalizeAmneziaWGServer(nullptr, server)), fault);
  }
  // The bad private key is tested apart from the table because only the beginning of its message
  // is fixed.
  AmneziaWGServer server = DefaultAmneziaWGServer();
  server.PrivateKey = "short";
  EXPECT_THAT(faultOf(NormalizeAmneziaWGServer(nullptr, server)),
              HasSubstr("amneziawg: invalid privateKey: "));
}

TEST(AmneziaWGServerTest, KeepsItsKeysAndCompletesThem) {
  const AmneziaWGServer stored = DefaultAmneziaWGServer();
  // The earlier settings hold the server under "server", the same place from which
  // AmneziaWGServerOf reads it.
  const json::value settings{{"server", ToStoredForm(stored)}};
  // Normalizes a server that has the given private key and no public key, and returns the private
  // key it ends up with. The public key must have been derived from that one, whichever way it was
  // chosen.
  const auto keysAfter = [&](const json::value& before, const std::string& privateKey) {
    AmneziaWGServer server = stored;
    server.PrivateKey = privateKey;
    server.PublicKey.clear();
    EXPECT_TRUE(NormalizeAmneziaWGServer(before, server));
    EXPECT_EQ(PublicKeyFromPrivate(server.PrivateKey).value(), server.PublicKey);
    return server.PrivateKey;
  };
  // An empty private key means "keep the stored one"; with nothing stored a new one is drawn, and
  // a key that is given wins over the stored one.
  EXPECT_EQ(keysAfter(settings, ""), stored.PrivateKey);
  EXPECT_NE(keysAfter(nullptr, ""), stored.PrivateKey);
  const std::string other = GenerateWireguardKeypair().PrivateKey;
  EXPECT_EQ(keysAfter(settings, other), other);
}

TEST(AmneziaWGServerTest, IsStoredInOneForm) {
  // The input strays from the stored form on purpose: another spelling of subnetIp, an unknown
  // member, spaces in a range and a whole number written as 3.0.
  AmneziaWGServer server = *AmneziaWGServerOf(ParseJson(R"({"server": {
    "subnetIP": "10.9.0.0", "unknown": 1, "rekeyTimeout": " 3 - 5", "jc": 3.0}})")
                                                  .value())
                                .value();
  ASSERT_TRUE(NormalizeAmneziaWGServer(nullptr, server));
  json::object form = ToStoredForm(server);
  // No keys were given, so new ones were drawn whose values can't be predicted. They only have to
  // be there, and are removed before the comparison; erase returns 0 for a missing member.
  for (const char* key : {"privateKey", "publicKey"}) EXPECT_TRUE(form.erase(key)) << key;
  // Zero sizes and empty H values are written out, while an unset rekeyAfterTime is left out
  // altogether.
  EXPECT_EQ(form, ParseJson(R"({"subnetIp": "10.9.0.0", "subnetCidr": 0, "primaryDns": "", "secondaryDns": "",
    "jc": 3, "jmin": 0, "jmax": 0, "s1": 0, "s2": 0, "s3": 0, "s4": 0, "h1": "", "h2": "", "h3": "", "h4": "",
    "rekeyTimeout": "3-5", "randomTrailers": false, "disableCookies": false})")
                      .value());
}

TEST(AmneziaWGServerTest, LeavesRoomForThePrefixOfDataPackets) {
  // Without a configured MTU the prefix is taken off 1420, giving 1400 for 20 bytes. For 200 bytes
  // the result would be 1220 and is raised to 1280, and a negative prefix counts as none. A
  // configured MTU is returned as it is, whatever the prefix.
  EXPECT_EQ(EffectiveMTU(0, 20), 1400);
  EXPECT_EQ(EffectiveMTU(0, 200), 1280);
  EXPECT_EQ(EffectiveMTU(0, -5), 1420);
  EXPECT_EQ(EffectiveMTU(1300, 200), 1300);
}

}  // namespace
