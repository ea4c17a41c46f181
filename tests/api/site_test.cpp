/*
 * Drives the whole site over real HTTP and websocket connections, as a browser would. SiteTest
 * starts a server on a local port, and its Ask puts the base path into the request, sends the
 * cookie and keeps the one it gets back; Login and PageHeaders first fetch a CSRF token through
 * it. Tests therefore share the cookie from one call to the next and clear it to become a
 * stranger. Time stands still unless a test moves Now, which the login limiter and the event bus
 * read as their clock.
 */
#include "api/site.h"

#include <future>

#include "api/api_fixture.h"
#include "base/process/version.h"
#include "model/events.h"
#include "support/full_disk.h"
#include "support/websocket_client.h"
#include "web/base_path.h"

namespace {

// The index page has a second </head> inside its body, so that FillsTheShells can see that
// insertions go before the first one and leave the other alone.
const web::Files frontEnd{
    {"index.html",
     {R"(<html><head><script src="/assets/a/panel.js"></script></head><body></head></body></html>)"}},
    {"login.html", {R"(<head><link href="/assets/a/login.css"></head>)"}},
    {"assets/a/panel.js", {"let a"}},
    {"icons/korvo-192.png", {"png"}},
    {"manifest.webmanifest", {"{}"}},
};

// The whole site behind a real server, and a browser that keeps its cookie.
class SiteTest : public test::ApiTest {
 protected:
  // A skip in the base class ends just its own SetUp, so it is asked for here before Open uses a
  // panel that may not have been set up.
  void SetUp() override {
    ApiTest::SetUp();
    if (!IsSkipped()) Open({});
  }
  // The server goes first, since its handler works on the site and through it on the panel that
  // the base class takes down.
  void TearDown() override {
    server.reset();
    ApiTest::TearDown();
  }

  // Starts the site anew with other options, and may be called again within a test. The old server
  // has to stop before the site it answers from is replaced. The listener stays, so the port
  // remains the same.
  void Open(api::SiteOptions options) {
    server.reset();
    base = options.BasePath;
    // The number is the time of the front end's files in milliseconds; FillsTheShells expects it
    // as Sun, 06 Nov 1994 08:49:37 GMT in Last-Modified.
    site.emplace(Panel(), api::LoginSources{limiter, events}, api::PageSources{frontEnd, 784'111'777'000},
                 options);
    server = web::Server::Start(
                 listener, site->ServerOptions(),
                 [this](web::Request& request) { return site->Answer(request); }, workers)
                 .value();
  }

  // Takes the method and path in one string and inserts the base path at the first slash: with the
  // base "/base/", "GET /panel/" becomes "GET /base/panel/". The base therefore has to begin and
  // end with a slash, and each header passed in has to end with a line break. To ask for something
  // outside the base path, use test::Ask instead.
  test::Answer Ask(const std::string& methodAndPath, std::string headers = "", const std::string& body = "") {
    if (!cookie.empty()) headers += "Cookie: " + cookie + "\r\n";
    const auto slash = methodAndPath.find('/');
    const std::string target = methodAndPath.substr(0, slash) + base + methodAndPath.substr(slash + 1);
    const test::Answer answer = test::Ask(listener->Port(), target, headers, body);
    // Keeps the name and value up to the first semicolon. Max-Age=0 is how the server deletes a
    // cookie, so it is forgotten here as well.
    if (const std::string given = answer.Header("Set-Cookie"); !given.empty())
      cookie = given.contains("Max-Age=0") ? "" : given.substr(0, given.find(';'));
    return answer;
  }

  // Goes through Ask, so for a browser without a cookie it also brings the one the token belongs
  // to.
  std::string Token() {
    return std::string(ParseJsonObject(Ask("GET /csrf-token").Body)->at("obj").as_string());
  }
  // What a page of the panel sends with its websocket.
  std::string PageHeaders() {
    // The token is fetched in a statement of its own because that may change the cookie. As
    // arguments of one call the two could be evaluated in either order, and the old cookie might
    // be paired with the new token.
    const std::string token = Token();
    return fmt::format("Cookie: {}\r\nSec-WebSocket-Protocol: {}\r\n", cookie, token);
  }
  // Returns the body of the answer. The token comes first, since a login without one gets 403
  // whatever the password is.
  std::string Login(const std::string& name, const std::string& password, const std::string& headers = "") {
    const json::object form{{"username", name}, {"password", password}};
    const std::string token = "X-CSRF-Token: " + Token() + "\r\n";
    return Ask("POST /login", headers + token + "Content-Type: application/json\r\n", CompactJson(form)).Body;
  }

  LoginLimiter limiter{[this] { return Now; }};
  EventBus events{[this] { return Now; }};
  // Port 0 lets the system pick a free one, so several test programs can run side by side.
  std::shared_ptr<const web::Listener> listener = web::Listener::Open("127.0.0.1", 0).value();
  // StrangersKeepNoWorkerWaiting relies on this being fewer than its four slow requests.
  WorkerPool workers{2};
  std::optional<api::Site> site;
  std::unique_ptr<web::Server> server;
  std::string base;
  std::string cookie;
};

TEST_P(SiteTest, LetsAUserInAndOut) {
  EXPECT_EQ(Ask("GET /panel/").Header("Location"), "/");
  // The password is right, but the token is missing.
  EXPECT_EQ(Ask("POST /login", "", "username=ann&password=right").Status, 403);
  EXPECT_EQ(Login("ann", "wrong"),
            R"({"success":false,"msg":"Invalid username or password or two-factor code.","obj":null})");
  EXPECT_EQ(Login("", "right"), R"({"success":false,"msg":"Username is required","obj":null})");
  EXPECT_EQ(Login("ann", ""), R"({"success":false,"msg":"Password is required","obj":null})");
  EXPECT_EQ(Login("ann", "right"),
            R"({"success":true,"msg":"You have successfully logged into your account.","obj":null})");
  EXPECT_EQ(Ask("GET /").Header("Location"), "/panel/");
  EXPECT_EQ(Ask("GET /panel/inbounds/5").Status, 200);
  EXPECT_EQ(Ask("GET /panel/api/inbounds/list").Header("Cache-Control"), "no-store")
      << "it holds clients' keys";

  // Being logged in isn't enough for a POST either; the same request passes once it carries the
  // token.
  EXPECT_EQ(Ask("POST /panel/api/setting/all").Status, 403);
  EXPECT_EQ(Ask("POST /panel/api/setting/all", "X-CSRF-Token: " + Token() + "\r\n").Status, 200);

  // A plain form can't set headers, so the token may also come in its _csrf field.
  const std::string form = "Content-Type: application/x-www-form-urlencoded\r\n";
  EXPECT_EQ(Ask("POST /logout", form, "_csrf=" + Token()).Body, R"({"success":true})");
  EXPECT_EQ(cookie, "");
  EXPECT_EQ(Ask("GET /panel/").Status, 307);
}

// Otherwise nobody could make room.
TEST_P(SiteTest, AFullDiskKeepsNobodyOut) {
  // The code 287082 fits this secret at 59 seconds, which is in the 30-second step 59 / 30 = 1.
  // Another time would need another code.
  Now = 59'000;
  ASSERT_TRUE(Settings().SetAll(
      {{"twoFactorEnable", "true"}, {"twoFactorToken", "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ"}}));
  const std::string token = "X-CSRF-Token: " + Token() + "\r\n";
  // The disk fills up after the settings have been stored, since that needs room itself.
  const test::FullDisk disk(0);
  const std::string form = "username=ann&password=right&twoFactorCode=287082";
  EXPECT_TRUE(Ask("POST /login", token, form).Body.contains("successfully"));
  EXPECT_EQ(Ask("GET /panel/").Status, 200);
}

TEST_P(SiteTest, LoginAndLogoutRenewTheCsrfToken) {
  const std::string ofStranger = Token();
  Login("ann", "right");
  const std::string ofUser = Token();
  EXPECT_NE(ofUser, ofStranger);
  // The session is valid here, so the refusal is due to the stranger's token alone.
  EXPECT_EQ(Ask("POST /panel/api/setting/all", "X-CSRF-Token: " + ofStranger + "\r\n").Status, 403);
  EXPECT_EQ(Ask("POST /logout", "X-CSRF-Token: " + ofUser + "\r\n").Status, 200);
  EXPECT_NE(Token(), ofUser);
}

TEST_P(SiteTest, ASecondTryAfterALostAnswerLogsInAndChangesThePassword) {
  Now = 59'000;
  ASSERT_TRUE(Panel().Storage.Settings.SetAll(
      {{"twoFactorEnable", "true"}, {"twoFactorToken", "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ"}}));
  // Both tries carry the same key, by which the server recognizes the second as a repetition,
  // although the code in it has already been used.
  const std::string headers = fmt::format("X-CSRF-Token: {}\r\nIdempotency-Key: 1\r\n", Token());
  const std::string login = "username=ann&password=right&twoFactorCode=287082";
  const std::string ofStranger = cookie;
  Ask("POST /login", headers, login);
  const std::string ofUser = cookie;  // it may have come although the body of the answer didn't
  // The browser may or may not have received the new cookie before the connection broke, so the
  // repetition has to work with either, and with the token from before the login.
  for (const std::string& known : {ofStranger, ofUser}) {
    cookie = known;
    EXPECT_TRUE(Ask("POST /login", headers, login).Body.contains("successfully")) << known;
    EXPECT_EQ(Ask("GET /panel/").Status, 200);
  }

  // Moves the clock from 59 to 89 seconds, into step 89 / 30 = 2, which has the code 359152.
  Now += 30'000;
  const std::string change = fmt::format("X-CSRF-Token: {}\r\nX-Requested-With: XMLHttpRequest\r\n", Token());
  const std::string form =
      "oldUsername=ann&oldPassword=right&newUsername=ann&newPassword=new&twoFactorCode=359152";
  // Changing the password ends this session, yet a browser that missed the answer still sends its
  // cookie, so each try starts from it again.
  const std::string ended = cookie;
  // The first request changes the password. The second has the same key and gets the same success,
  // though its session has ended. The third has a new key, counts as a request of its own and gets
  // 401.
  for (const auto& [key, status] :
       std::vector<std::pair<const char*, int>>{{"2", 200}, {"2", 200}, {"3", 401}}) {
    cookie = ended;
    const test::Answer answer = Ask("POST /panel/api/setting/updateUser",
                                    fmt::format("{}Idempotency-Key: {}\r\n", change, key), form);
    EXPECT_EQ(answer.Status, status) << key;
    EXPECT_EQ(answer.Body.starts_with(R"({"success":true)"), status == 200) << answer.Body;
  }
}

TEST_P(SiteTest, KnowsThatItsProxyTakesTls) {
  // Even with this option, a request that came without TLS gets neither mark: a browser wouldn't
  // send a Secure cookie back over plain HTTP, and nobody could log in.
  Open({.OnlyTls = true});
  const test::Answer plain = Ask("GET /");
  EXPECT_FALSE(plain.Header("Set-Cookie").contains("Secure"));
  EXPECT_EQ(plain.Header("Strict-Transport-Security"), "");
  // Without a cookie the server has to hand out a new one, whose attributes can then be checked.
  cookie.clear();
  const std::string proxied = "X-Forwarded-Proto: https\r\n";
  const test::Answer overTls = Ask("GET /", proxied);
  EXPECT_TRUE(overTls.Header("Set-Cookie").ends_with("; Secure"));
  EXPECT_NE(overTls.Header("Strict-Transport-Security"), "");
}

TEST_P(SiteTest, NewCredentialsEndTheSession) {
  Login("ann", "right");
  test::WebSocketClient page(listener->Port(), "/ws", PageHeaders());
  EXPECT_EQ(page.Handshake.Status, 101);
  // Sessions begun before the bump are no longer valid, without any change to the password.
  ASSERT_TRUE(Panel().Access.Users.BumpLoginEpoch());
  // The header marks a request made by a script, which gets a message it can show and not a
  // redirect to the login page.
  EXPECT_EQ(Ask("GET /panel/", "X-Requested-With: XMLHttpRequest\r\n").Body,
            R"({"success":false,"msg":"Your session has expired, please log in again","obj":null})");
  EXPECT_EQ(cookie, "");
}

TEST_P(SiteTest, ANewPasswordLetsInWhoMistypedTheOldOne) {
  // Five failures use up the tries, so the right password is refused on the next line as well.
  for (int i = 0; i < 5; ++i) Login("ann", "rihgt");
  EXPECT_TRUE(Login("ann", "right").contains(R"("success":false)"));
  store::Users& users = Panel().Access.Users;
  // The password is changed in the store and Now doesn't move, so what lifts the block is the new
  // password and not the passing of time.
  ASSERT_TRUE(users.UpdateUser(users.GetFirstUser()->Id, "ann", "new"));
  EXPECT_TRUE(Login("ann", "new").contains(R"("success":true)"));
}

// As a client of the proxy, through which the operator comes, too.
TEST_P(SiteTest, WhoGuessesAtTheSameAddressDoesNotLockOutABrowserThatIsKnown) {
  const std::string head =
      Ask("POST /login", "X-CSRF-Token: " + Token() + "\r\n", "username=ann&password=right").Head;
  // The cookie of a known browser is cut from the raw head, because Ask keeps a single cookie.
  // Only the end of its name is given here, so the start is found by going back to the space
  // before it: "Set-Cookie: a_known=b; Path=/" would give "a_known=b".
  const std::size_t end = head.find("_known=");
  ASSERT_NE(end, head.npos);
  const std::size_t begin = head.rfind(' ', end) + 1;
  const std::string known = "Cookie: " + head.substr(begin, head.find(';', end) - begin) + "\r\n";
  cookie.clear();
  const auto isLetIn = [&](const std::string& headers) {
    return Login("ann", "right", headers).contains("successfully");
  };
  // These failures use up the tries of the address. A known browser is counted apart from it and
  // still has its own five, which the later loop uses up in turn.
  for (int i = 0; i < 5; ++i) Login("ann", "wrong");
  EXPECT_FALSE(isLetIn(""));
  EXPECT_TRUE(isLetIn(known));
  for (int i = 0; i < 5; ++i) Login("ann", "wrong", known);
  EXPECT_FALSE(isLetIn(known)) << "its guesses are counted as well";

  store::Users& users = Panel().Access.Users;
  // Name and password stay the same, but saving them is enough to make the cookie worthless. As it
  // also lifts the block, the address has to fail five more times; the known browser is then
  // refused like a stranger.
  ASSERT_TRUE(users.UpdateUser(users.GetFirstUser()->Id, "ann", "right"));
  for (int i = 0; i < 5; ++i) Login("ann", "wrong");
  EXPECT_FALSE(isLetIn(known)) << "whoever had the old password may have its cookie";
}

TEST_P(SiteTest, BlocksGuessersAndTellsWhoListens) {
  // Five wrong passwords and then a refusal without a check of the password. The name appears
  // escaped for HTML.
  std::vector<std::string> expected(5, "login.attempt &lt;ann&gt; fail invalid credentials");
  expected.push_back("login.attempt &lt;ann&gt; fail too many failed attempts");
  std::vector<std::string> attempts;
  std::mutex mutex;
  std::condition_variable arrived;
  // Events may arrive on another thread, so the list is guarded by the mutex and the test waits
  // for it to fill.
  events.Subscribe("test", [&](const Event& event) {
    const auto& data = std::any_cast<const LoginEventData&>(event.Data);
    std::lock_guard lock(mutex);
    attempts.push_back(fmt::format("{} {} {} {}", event.Type, data.Username, data.Status, data.Reason));
    arrived.notify_all();
  });
  // A name of a million characters is turned down without an event, so the expected list has no
  // entry for it.
  Login(std::string(1 << 20, 'x'), "wrong");  // nobody keeps that
  for (int i = 0; i < 5; ++i) Login("<ann>", "wrong");
  const std::string refused = Login("<ann>", "wrong");
  // The answer is the same as for a wrong password; that the tries are used up is told in the
  // event alone.
  EXPECT_EQ(refused,
            R"({"success":false,"msg":"Invalid username or password or two-factor code.","obj":null})");
  std::unique_lock lock(mutex);
  arrived.wait_for(lock, std::chrono::seconds(10), [&] { return attempts.size() >= expected.size(); });
  EXPECT_EQ(attempts, expected);
  // The subscriber uses variables of this test, so the bus is stopped before they go. The lock is
  // released first, because a call still under way would need it to finish.
  lock.unlock();
  events.Stop();
}

TEST_P(SiteTest, AnIPv6NetworkIsOneGuesser) {
  const auto from = [](const std::string& address) { return "X-Forwarded-For: " + address + "\r\n"; };
  // The five addresses run from 2001:db8::1:1 to 2001:db8::5:5 and differ in their last two
  // groups. 2001:db8::6 shares their first four groups and is refused with them, while
  // 2001:db8:0:1::1 differs in the fourth and is let in.
  for (int i = 1; i <= 5; ++i) Login("ann", "wrong", from(fmt::format("2001:db8::{}:{}", i, i)));
  EXPECT_FALSE(Login("ann", "right", from("2001:db8::6")).contains("successfully"));
  EXPECT_TRUE(Login("ann", "right", from("2001:db8:0:1::1")).contains("successfully"));
}

TEST_P(SiteTest, AnOutageOfTheDatabaseLocksNobodyOut) {
  Login("ann", "right");
  // With the table renamed, queries for users fail while the database itself still answers, and
  // renaming it back ends the outage.
  ASSERT_TRUE(Database().Execute("ALTER TABLE users RENAME TO away"));
  for (const char* page : {"GET /panel/", "GET /", "GET /panel/inbounds/5"}) {
    const test::Answer away = Ask(page, "Accept: text/html,*/*;q=0.8\r\nAccept-Language: de\r\n");
    EXPECT_EQ(away.Status, 503) << page;
    EXPECT_EQ(away.Header("Refresh"), "5") << page;
    EXPECT_TRUE(away.Body.contains("<h1>Die Datenbank antwortet nicht</h1>")) << away.Body;
  }
  // The page's script still gets JSON here and not an error page.
  EXPECT_TRUE(Ask("GET /panel/csrf-token").Body.starts_with("{"));
  cookie.clear();
  EXPECT_EQ(Ask("GET /panel/").Status, 307) << "a stranger needs no database";
  // Six tries are more than the five that block an address. They fail for want of the table and
  // must not be counted, or the login after the outage would be refused.
  for (int i = 0; i < 6; ++i) EXPECT_FALSE(Login("ann", "right").contains("successfully"));
  ASSERT_TRUE(Database().Execute("ALTER TABLE away RENAME TO users"));
  EXPECT_TRUE(Login("ann", "right").contains("successfully"));
}

TEST_P(SiteTest, WhoeverComesDuringAnImportWaitsAndStaysLoggedIn) {
  Login("ann", "right");
  // Declared outside the callback because the future of std::async waits in its destructor.
  // Inside, it would hold up the import for a request that may itself be waiting for the import.
  std::future<int> status;
  const auto import = [&]() -> Result<void> {
    TRY(Database().Close());
    status = std::async(std::launch::async, [&] { return Ask("GET /panel/").Status; });
    // The timeout is the expected result: the request is still waiting and hasn't failed on the
    // closed database.
    EXPECT_EQ(status.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    Database().Reopen();
    return {};
  };
  EXPECT_TRUE(Database().Replace({.Replace = import}));
  EXPECT_EQ(status.get(), 200);
}

TEST_P(SiteTest, StrangersKeepNoWorkerWaiting) {
  const std::string form = "Content-Type: application/x-www-form-urlencoded\r\n";
  // A deque keeps the lines where they are and open until the test ends, so all four requests are
  // pending during the login.
  std::deque<test::Line> slow;
  for (const char* path : {"/login", "/login", "/logout", "/getTwoFactorEnable"}) {
    test::Line& line = slow.emplace_back(listener->Port());
    line.Send(fmt::format(
        "POST {} HTTP/1.1\r\nHost: a\r\n{}Expect: 100-continue\r\nContent-Length: 9\r\n\r\n", path, form));
    // The answer 100 shows that the server has read the head and now waits for the nine bytes,
    // which never come. If that took a worker, both would be busy and the login below would hang.
    ASSERT_TRUE(line.ReadUntil("\r\n\r\n").contains("100"));
  }
  EXPECT_TRUE(Login("ann", "right").contains("successfully"));

  // Nor do their names fill the log and the limiter.
  EXPECT_TRUE(Login(std::string(100'000, 'x'), "wrong").contains("The input data format is invalid."));
}

TEST_P(SiteTest, FindsItsBasePathHoweverItIsEscaped) {
  Open({.BasePath = web::EscapeBasePath("/é?;/")});
  EXPECT_TRUE(Ask("GET /").Header("Set-Cookie").contains("; Path=/%C3%A9%3F%3B/;"));
  // The targets are sent as they stand, past Ask, which would insert the base path. Raw and
  // escaped characters match, as do hex digits in either case. A missing final slash is
  // redirected, but an escaped one is no separator, and e isn't é.
  for (const auto& [target, status] : std::map<std::string, int>{{"/é%3f;/", 200},
                                                                 {"/%c3%a9%3F;/assets/a/panel.js", 200},
                                                                 {"/é%3F;/panel/inbounds/5", 307},
                                                                 {"/é%3F;", 307},
                                                                 {"/é%3F;%2F", 404},
                                                                 {"/e%3F;/", 404}})
    EXPECT_EQ(test::Ask(listener->Port(), "GET " + target).Status, status) << target;
}

TEST_P(SiteTest, FillsTheShells) {
  // The base path holds characters that need one kind of escaping in HTML attributes and another
  // in a script: the quote becomes &#34; in the first and \" in the second.
  Open({.BasePath = "/a\"<&/"});
  const test::Answer login = Ask("GET /");
  const std::string policy = login.Header("Content-Security-Policy");
  // Skips the six characters of "nonce-" and takes the 22 of the value. The script tag has to
  // repeat it, or the browser won't run the inline script under this policy.
  const std::string nonce = policy.substr(policy.find("nonce-") + 6, 22);
  // Asked for with the cookie that came with the page, so it has to equal the token written into
  // it.
  const std::string token = Token();
  EXPECT_EQ(
      login.Body,
      R"(<head><link href="/a&#34;&lt;&amp;/assets/a/login.css"><script data-cfasync="false" nonce=")" +
          nonce +
          R"(">window.TOLVI_BASE_PATH="/a\"\u003c\u0026/";</script><meta name="csrf-token" content=")" +
          token +
          R"("><meta name="base-path" content="/a&#34;&lt;&amp;/"><link rel="manifest" href="/a&#34;&lt;&amp;/manifest.webmanifest">)"
          R"(<script data-cfasync="false" defer src="/a&#34;&lt;&amp;/pwa-register.js"></script></head>)");
  EXPECT_EQ(login.Header("Last-Modified"), "Sun, 06 Nov 1994 08:49:37 GMT");
  EXPECT_EQ(login.Header("Cache-Control"), "no-cache, no-store, must-revalidate");

  Login("ann", "right");
  const std::string panel = Ask("GET /panel/").Body;
  EXPECT_TRUE(panel.contains(R"(window.TOLVI_CUR_VER=")" + GetPanelVersion() + R"(";window.TOLVI_DB_TYPE=")" +
                             (Database().IsPostgres() ? "postgres" : "sqlite") +
                             R"(";window.TOLVI_USER="ann";</script>)"));
  // The second </head> is still there and nothing was put before it.
  EXPECT_TRUE(panel.ends_with("</head><body></head></body></html>"));
}

TEST_P(SiteTest, AnswersEachAddressInItsWay) {
  Open({.BasePath = "/base/"});
  Login("ann", "right");
  // An empty type means that the answer has no Content-Type. An unknown path below the panel gets
  // the page, because its script does the routing, but not when the client wants an image, asks
  // with HEAD or names a file such as app.JS.
  const struct {
    const char* request;
    const char* headers;
    int status;
    const char* type;
  } cases[] = {
      {"GET /panel", "Accept: text/html\r\n", 200, "text/html; charset=utf-8"},
      {"GET /panel/inbounds/5", "", 200, "text/html; charset=utf-8"},
      {"GET /panel/inbounds/5", "Accept: image/png\r\n", 404, ""},
      {"HEAD /panel/inbounds/5", "", 404, ""},
      {"HEAD /panel/inbounds", "", 200, "text/html; charset=utf-8"},
      {"GET /panel/app.JS", "", 404, ""},
      {"GET /panel/api/unknown", "", 404, ""},
      {"GET /panel/csrf-token", "", 200, "application/json"},
      {"GET /panel/csrf-token/x", "", 404, ""},
      {"GET /panels", "", 404, ""},
      {"GET /assets/a/panel.js", "", 200, "application/javascript; charset=utf-8"},
      {"HEAD /assets/a/panel.js", "", 200, "application/javascript; charset=utf-8"},
      {"GET /assets/a/other.js", "", 404, ""},
      {"GET /assets/", "", 404, ""},
      {"GET /icons/korvo-192.png", "", 200, "image/png"},
      {"GET /icons/korvo-193.png", "", 404, ""},
      {"GET /icons/..%2Flogin.html", "", 404, ""},
      {"GET /manifest.webmanifest", "", 200, "application/manifest+json; charset=utf-8"},
      {"GET /login.html", "", 404, ""},
      {"GET /sponsors/logo/a.png", "", 404, ""},
  };
  for (const auto& [request, headers, status, type] : cases) {
    const test::Answer answer = Ask(request, headers);
    EXPECT_EQ(answer.Status, status) << request << " " << headers;
    EXPECT_EQ(answer.Header("Content-Type"), type) << request;
  }
  // Files under assets may be kept for a year, 365 * 86400 = 31536000 seconds, without asking
  // again.
  EXPECT_EQ(Ask("GET /assets/a/panel.js").Header("Cache-Control"), "public, max-age=31536000, immutable");
  // These two go past Ask, since they are about addresses outside the base path: without its final
  // slash it is redirected, and the root doesn't exist.
  EXPECT_EQ(test::Ask(listener->Port(), "GET /base").Header("Location"), "/base/");
  EXPECT_EQ(test::Ask(listener->Port(), "GET /").Status, 404);
}

TEST_P(SiteTest, OpensLiveDataForItsOwnPagesOnly) {
  const auto open = [&](const std::string& headers) {
    return test::WebSocketClient(listener->Port(), "/ws", headers).Handshake.Status;
  };
  EXPECT_EQ(open(""), 401);
  Login("ann", "right");
  const std::string user = PageHeaders();
  EXPECT_EQ(open(user), 101);
  // A page on another port of this host gets the cookie from the browser, and nothing else.
  for (const char* guess : {"", "Sec-WebSocket-Protocol: chat\r\n", "Sec-WebSocket-Protocol: \r\n"})
    EXPECT_EQ(open(fmt::format("Cookie: {}\r\nOrigin: http://localhost:8080\r\n{}", cookie, guess)), 403);
  // The host of the origin is compared without regard to case or port. Even with a valid token,
  // another host or the origin "null" is refused.
  EXPECT_EQ(open(user + "Origin: http://LOCALHOST:5173\r\n"), 101);
  EXPECT_EQ(open(user + "Origin: http://other.example\r\n"), 403);
  EXPECT_EQ(open(user + "Origin: null\r\n"), 403);
  // The cookie and token are right, but the request doesn't ask for an upgrade.
  EXPECT_EQ(Ask("GET /ws", "Sec-WebSocket-Protocol: " + Token() + "\r\n").Status, 400);
}

TEST_P(SiteTest, LiveDataEndsWithTheSession) {
  // Runs after the site has agreed to the upgrade and before the server gets the response, so each
  // event falls between the check of the session and the start of the live data.
  std::function<void()> meanwhile;
  const auto answer = [&](web::Request& request) {
    web::Response response = site->Answer(request);
    if (response.Upgraded) meanwhile();
    return response;
  };
  server.reset();
  server = web::Server::Start(listener, site->ServerOptions(), answer, workers).value();
  const struct {
    const char* event;
    std::function<void()> happen;
    int opcode;  // 8: the page is sent away, 9: it is pinged
  } cases[] = {
      {"too old", [&] { Now += 3'600'000; }, 8},
      {"a new password", [&] { EXPECT_TRUE(Panel().Access.Users.BumpLoginEpoch()); }, 8},
      {"nothing", [] {}, 9},
      {"an outage", [&] { EXPECT_TRUE(Database().Execute("ALTER TABLE users RENAME TO away")); }, 9},
  };
  // Each case logs in again, since the one before may have ended the session. The outage has to
  // come last, because it leaves the users table renamed and no login would work after it.
  for (const auto& [event, happen, opcode] : cases) {
    cookie.clear();
    Login("ann", "right");
    // Set before the page connects, as the handler calls it during the handshake.
    meanwhile = happen;
    test::WebSocketClient page(listener->Port(), "/ws", PageHeaders());
    // The first frame decides. An outage doesn't prove that the session is over, so the page is
    // pinged as if nothing had happened.
    EXPECT_EQ(page.ReadFrame().Opcode, opcode) << event;
  }
}

TEST_ON_BOTH_ENGINES(SiteTest);

}  // namespace
