// An operator's mistakes and the machine's accidents take nobody else offline.
#include <filesystem>

#include "base/files/files.h"
#include "core/config/socket_files.h"
#include "core/program/executable.h"
#include "model/panel/xray_template.h"
#include "real_core/real_core_fixture.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/small_server.h"

namespace {

using testing::HasSubstr;

// Provokes faults in a panel with a running core and checks that only what is at fault goes
// offline. Mistakes are posted to the API, which has to refuse them; damage that the API would
// refuse is written straight to the database, the settings or the bin folder. What is stored
// reaches the core with Reconcile, or with RestartPanel when a fresh start matters, and only then
// do Health and the clients' downloads show the outcome. A download that was opened earlier and is
// still alive proves that the core wasn't restarted in between.
class RefusalsTest : public test::RealCoreTest {
 protected:
  // Appends to a copy of the template as it is stored at the time of the call, so nothing changes
  // until the returned body is posted to /xray/update. `list` is a JSON pointer that has to lead
  // to an array that is already there.
  json::object TemplateWith(const char* list, const json::object& item) {
    json::value config = test::Json(Panel().Panel->Wings.Core.Template.GetXraySetting().value());
    config.at_pointer(list).as_array().push_back(item);
    return {{"xraySetting", CompactJson(config)}};
  }

  // `place` is a JSON pointer to an object.
  json::object TemplateWith(const char* place, const char* key, const json::value& value) {
    // An empty pointer means the whole template, so a place of "" with the key "fakedns" sets a
    // top-level member. A value that is already under the key is replaced, while its neighbours in
    // the object stay.
    json::value config = test::Json(Panel().Panel->Wings.Core.Template.GetXraySetting().value());
    config.at_pointer(place).as_object()[key] = value;
    return {{"xraySetting", CompactJson(config)}};
  }

  core::Health Health() { return Panel().Panel->Wings.Core.Xray.GetHealth(); }
};

// Works on its own copy, so `secure` or `reality` can serve for several variants. The pointer has
// to lead to a member that is already there, because at_pointer creates nothing; calls can be
// nested to change more than one place.
json::object with(json::object object, const char* pointer, const json::value& value) {
  json::value changed = std::move(object);
  changed.at_pointer(pointer) = value;
  return changed.as_object();
}

// One download stays open while the mistakes are made one after another. Each has to be refused
// with words that name its cause, and none may cost the download its connection.
TEST_P(RefusalsTest, MistakesAreAnsweredBesideARunningDownload) {
  const json::object reality = AddInbound("vless", Reality());
  const json::object tunnel = AddInbound("wireguard");
  const json::object secure = AddInbound("trojan", Tls());
  const test::ClientApp ann(AddClient(reality, "ann"));
  const test::SlowDownload download = ann.StartDownload();
  // Its handler does nothing. It is here only to hold a port that no inbound can bind.
  const test::SmallServer other([](test::Peer&) {});

  // Gives one client field a bad value and leaves the rest of the request plain, so that the
  // answer can be about that field alone.
  const auto client = [](const json::object& inbound, const char* field, const char* value) {
    return json::object{{"client", {{"email", "bob"}, {field, value}}},
                        {"inboundIds", json::array{inbound.at("id")}}};
  };
  // A second inbound like `secure` but with a free port and without its tag. Otherwise a refusal
  // could come from a clash with `secure` and not from the mistake under test.
  const json::object fresh = with(with(secure, "/port", test::FreePort()), "/tag", "");
  const json::value taken(fmt::format("127.0.0.1:{}", reality.at("port").as_int64()));
  const std::string edit = "/inbounds/update/" + CompactJson(reality.at("id"));
  const struct {
    std::string Path;
    json::object Body;
    const char* Words;
  } mistakes[] = {
      {"/clients/add", client(reality, "id", "d342d11e-d424-4583-b36e-524ab1f0afaz"), "neither a UUID"},
      {"/clients/add", client(reality, "flow", "xtls-rprx-direct"), "is unknown"},
      {"/clients/add", client(tunnel, "publicKey", "YWJj"), "publicKey is not"},
      {"/clients/add", client(tunnel, "preSharedKey", "YWJj"), "preSharedKey is not"},
      {"/inbounds/add", with(fresh, "/streamSettings/tlsSettings/certificates/0/keyFile", "/missing"),
       "/missing"},
      {"/inbounds/add", with(fresh, "/streamSettings/network", "pigeon"), "unknown transport protocol"},
      {"/inbounds/add", with(fresh, "/port", other.Port()), "address already in use"},
      {"/inbounds/add", with(fresh, "/streamSettings", {{"network", "hysteria"}}), "tls"},
      {edit, with(reality, "/streamSettings/realitySettings/shortIds/0", "abc"), "shortIds"},
      {"/inbounds/" + CompactJson(secure.at("id")) + "/fallbacks",
       {{"fallbacks", json::array{json::object{{"dest", "80"}, {"path", "no-slash"}}}}},
       "path"},
      {"/xray/update",
       TemplateWith("/routing/rules",
                    {{"domain", json::array{"geosite:no-such-list"}}, {"outboundTag", "x"}}),
       "geosite:no-such-list"},
      {"/xray/update", TemplateWith("/outbounds", {{"protocol", "amneziawg"}}), "tag must be"},
      {"/xray/update", TemplateWith("/api", "listen", taken), "both bind"},
      {"/xray/update", TemplateWith("/metrics", "listen", taken), "both bind"},
      {"/xray/update", TemplateWith("", "fakedns", {{"ipPool", "198.18.0.0/30"}, {"poolSize", 65535}}),
       "LRU size"},
  };
  // The message alone doesn't show that nothing was stored. Reconcile would carry such a leftover
  // to the core, where it could end the download.
  for (const auto& [path, body, words] : mistakes) {
    const json::object answer = Panel().Post(path, body);
    EXPECT_EQ(answer.at("success"), false) << body;
    EXPECT_THAT(std::string(FindText(answer, "msg")), HasSubstr(words)) << body;
    Reconcile();
    EXPECT_TRUE(download.IsAlive()) << body;
  }
  // A fresh start reads everything that is stored. A mistake that had slipped into storage would
  // now show up in LeftOut or keep ann from downloading.
  RestartPanel();
  EXPECT_TRUE(ann.Download());
  EXPECT_TRUE(Health().LeftOut.empty());
}

// The same missing file is met twice: first by a core that has been running since before it
// vanished, then by one that has to start without it. The file is renamed rather than removed so
// that it can come back.
TEST_P(RefusalsTest, ADeletedCertificateCostsOnlyItsInboundAndOnlyAtAStart) {
  const json::object plain = AddInbound("vless");
  const json::object secure = AddInbound("trojan", Tls());
  const test::ClientApp ann(AddClient(plain, "ann"));
  const test::ClientApp bob(AddClient(plain, "bob"));
  const test::ClientApp cat(AddClient(secure, "cat"));
  const std::string certificate = BinFolder() + "/cert.pem";
  std::filesystem::rename(certificate, certificate + ".away");

  // A change elsewhere has to get through while the certificate is away. That bob is locked out
  // shows that it did, and that cat still downloads shows that the inbound with the missing file
  // kept running.
  Do("/clients/bulkDisable", {{"emails", json::array{"bob"}}});
  Reconcile();
  EXPECT_EQ(Health().HeldBack, "");
  EXPECT_TRUE(bob.IsLockedOut());
  EXPECT_TRUE(cat.Download());

  RestartPanel();
  // An ASSERT, since front() on an empty list is undefined.
  ASSERT_EQ(Health().LeftOut.size(), 1u);
  EXPECT_EQ(Health().LeftOut.front().Tag, FindText(secure, "tag"));
  EXPECT_TRUE(bob.IsLockedOut());
  // Opened only after the restart, which would have cut it. It now spans the return of the
  // certificate.
  const test::SlowDownload download = ann.StartDownload();

  std::filesystem::rename(certificate + ".away", certificate);
  // Reconcile alone brings the inbound back once its file is there. The download shows that this
  // takes no restart of the core.
  Reconcile();
  EXPECT_TRUE(Health().LeftOut.empty());
  EXPECT_TRUE(cat.Download());
  EXPECT_TRUE(download.IsAlive());
}

// The core takes what stands in for a missing list, wherever one may be named.
TEST_P(RefusalsTest, UntilAListIsThereClientsLeaveByTheirOwnWay) {
  const json::object inbound = AddInbound("vless");
  const test::ClientApp ann(AddClient(inbound, "ann"));
  LeadToVpn(FindText(inbound, "tag"));
  // Goes past the API straight into the table. Without a WHERE it changes all rows, of which there
  // is one here.
  ASSERT_TRUE(Panel().Panel->Wings.Storage.Database.Execute(
      "UPDATE inbounds SET sniffing = ?",
      R"({"enabled": true, "domainsExcluded": ["ext:geosite_IR.dat:ir"]})"));
  RestartPanel();
  EXPECT_TRUE(ann.Download());

  json::value config = test::Json(Panel().Panel->Wings.Core.Template.GetXraySetting().value());
  json::array& rules = config.at_pointer("/routing/rules").as_array();
  // Each rule is inserted at index 1, behind the first rule and ahead of the others, and leads to
  // "blocked". If what stands in for the missing list matched ann's traffic, the downloads below
  // would fail.
  for (const char* condition :
       {R"({"ip": "geoip:!private, ext:geoip_IR.dat:ir", "port": "1"})", R"({"ip": ["ext:geoip_IR.dat:ir"]})",
        R"({"domain": ["ext:geosite_IR.dat:ir"]})"}) {
    rules.insert(rules.begin() + 1, test::Json(condition));
    rules[1].as_object()["outboundTag"] = "blocked";
  }
  // Names the missing lists in each role they can have here: as a key of hosts, as domains, and as
  // expected and unexpected addresses, once also negated with "!ir".
  config.as_object()["dns"] = test::Json(R"({
      "hosts": {"ext:geosite_IR.dat:ads": "127.0.0.1"},
      "servers": [{"address": "127.0.0.1", "domains": ["ext:geosite_IR.dat:ir"],
                   "expectedIPs": ["*", "ext:geoip_IR.dat:ir"], "unexpectedIPs": ["ext:geoip_IR.dat:!ir"]}]})");
  ASSERT_TRUE(Panel().Panel->Wings.Storage.Settings.SetString("xrayTemplateConfig", CompactJson(config)));
  // As after a move, the core has run with another template before.
  ASSERT_TRUE(WriteFile(core::GetLastTemplatePath(Panel().Environment), DefaultXrayTemplate, 0600));
  RestartPanel();
  // The common ending fits geoip_IR.dat as well as geosite_IR.dat, so it doesn't matter which of
  // them is reported.
  EXPECT_THAT(Health().HeldBack, HasSubstr("_IR.dat"));
  const std::int64_t before = DownloadedBy("vpn");
  const test::SlowDownload download = ann.StartDownload();
  // TemplateWith starts from the stored template, so the posted one has the missing lists and this
  // pool, too large for its four addresses. The answer has to name the pool.
  const json::object tooSmall{{"ipPool", "198.18.0.0/30"}, {"poolSize", 65535}};
  const json::object answer = Panel().Post("/xray/update", TemplateWith("", "fakedns", tooSmall));
  EXPECT_THAT(std::string(FindText(answer, "msg")), HasSubstr("LRU size"));
  EXPECT_TRUE(download.IsAlive()) << "a fault behind the missing list is found before it is stored";
  EXPECT_TRUE(ann.Download());
  EXPECT_GT(DownloadedBy("vpn"), before);
}

// The first inbound listens on a socket file with its mode behind a comma. A second one on the
// same path has to be refused, and the first has to come back after a restart.
TEST_P(RefusalsTest, AUnixSocketHasOneInboundAndOutlivesAKilledCore) {
  const json::object reverse{{"email", "ann"}, {"id", "ann"}, {"enable", true}, {"reverse", {{"tag", ""}}}};
  const json::object first{{"enable", true},
                           {"listen", BinFolder() + "/in.sock,0666"},
                           {"port", test::FreePort()},
                           {"protocol", "vless"},
                           {"settings", {{"clients", json::array{reverse}}, {"decryption", "none"}}}};
  Do("/inbounds/add", first);
  // Has another port and no clients, so that the path of the socket is all that can clash.
  const json::object second =
      with(with(first, "/port", test::FreePort()), "/settings/clients", json::array());
  EXPECT_THAT(std::string(FindText(Panel().Post("/inbounds/add", second), "msg")),
              HasSubstr("already in use"));

  // A core that is killed can't remove its socket file, and binding to a path that exists fails.
  // That nothing is left out shows that the leftover was dealt with.
  RestartPanel();
  EXPECT_TRUE(Health().LeftOut.empty());
  EXPECT_TRUE(core::IsSocketInUse(BinFolder() + "/in.sock"));
}

// A REALITY inbound may have another inbound of the same machine as its target. With its own
// address as the target, each connection that it passes on would come back to it.
TEST_P(RefusalsTest, AnInboundPosesAsTheServersOwnSiteButNeverAsItself) {
  const json::object site = AddInbound("trojan", Tls());
  json::object stream = Reality();
  stream.at("realitySettings").at("target") = fmt::format("127.0.0.1:{}", site.at("port").as_int64());
  const json::object inbound = AddInbound("vless", stream);
  const test::ClientApp ann(AddClient(inbound, "ann"));
  const test::ClientApp bob(AddClient(AddInbound("vless"), "bob"));
  EXPECT_TRUE(ann.Download());

  const std::string own = fmt::format("127.0.0.1:{}", inbound.at("port").as_int64());
  const std::string edit = fmt::format("/inbounds/update/{}", inbound.at("id").as_int64());
  // The inbound as stored, except that its target is its own address. It is kept for the second
  // edit below.
  json::object circular = with(inbound, "/streamSettings/realitySettings/target", own.c_str());
  const json::object answer = Panel().Post(edit, circular);
  EXPECT_EQ(answer.at("success"), false);
  EXPECT_THAT(std::string(FindText(answer, "msg")), HasSubstr("leads back to it"));
  EXPECT_TRUE(ann.Download());

  // The name of a site that was another's leads here now.
  ASSERT_TRUE(Panel().Panel->Wings.Storage.Database.Execute(
      "UPDATE inbounds SET stream_settings = replace(stream_settings, ?, ?)",
      fmt::format("127.0.0.1:{}", site.at("port").as_int64()), own));
  // The API refused this target, so it was put into the table by replacing text. Reconcile has to
  // take out this inbound alone: ann is locked out, and bob on the other one isn't.
  Reconcile();
  ASSERT_EQ(Health().LeftOut.size(), 1u);
  EXPECT_EQ(Health().LeftOut.front().Tag, FindText(inbound, "tag"));
  EXPECT_TRUE(ann.IsLockedOut());
  EXPECT_TRUE(bob.Download());

  // The target that was refused above is stored by now, and an edit of something else has to
  // succeed with it, as Do demands. The inbound still stays out.
  circular["sniffing"] = {{"enabled", true}, {"destOverride", json::array{"tls"}}};
  Do(edit, circular);
  EXPECT_TRUE(ann.IsLockedOut()) << "an edit that leaves it so doesn't bring it back";
  Reconcile();
  EXPECT_EQ(Health().LeftOut.size(), 1u);
}

TEST_WITH_REAL_CORE(RefusalsTest);

}  // namespace
