/*
 * Checks what the step from api::Repeats does with requests that bear an Idempotency-Key. A repeat
 * gets the first answer without another run of the handler, a different request under the same key
 * gets 422, and one whose answer is gone but whose receipt is left gets 410. Many handlers here
 * raise the counter `days`, so a body or the counter itself tells how often they ran. The later
 * tests send real API calls with a token, and one builds a new WiredApi for each call, so that
 * what it remembers has to come from the storage.
 */
#include "api/frame/repeats.h"

#include <future>

#include "api/api_fixture.h"
#include "db/record.h"
#include "model/clients/record.h"
#include "support/json.h"
#include "support/small_server.h"

namespace {

using namespace std::chrono_literals;

class RepeatsTest : public test::ApiTest {
 protected:
  static web::Request Asking(const std::string& key, const std::string& body = "days=30",
                             const std::string& token = "Bearer a") {
    return {.Method = "POST",
            .Target = "/extend",
            .Headers = {{"Idempotency-Key", key}, {"Authorization", token}},
            .Body = body};
  }

  // Extends by 30 days, and answers with the sum of all days so far.
  web::Handler Extension(std::chrono::milliseconds keptFor = api::Repeats::Long) {
    return web::Around({repeats.Step(Panel())}, [this, keptFor](web::Request& request) {
      // The body is read here, inside the step. An upload that breaks off thus ends in 400 before
      // `days` is raised, and its key stays free for another try.
      if (!request.ReadBody()) return web::Bare(400);
      return web::Response{.Body = std::to_string(days += 30), .KeptFor = keptFor};
    });
  }

  // A handler takes the request by reference and may change it. The copy made here lets a test
  // send the const rows of a table, and the same request twice.
  static web::Response Ask(const web::Handler& handler, web::Request request) { return handler(request); }

  // Atomic because several tests run handlers on threads of their own.
  std::atomic<int> days = 0;
  // The clock reads Now at each call, so a test moves time on by adding milliseconds to Now.
  api::Repeats repeats{[this] { return Now; }};
};

TEST_P(RepeatsTest, OnlyTheSameRequestOfTheSameCallerIsARepeat) {
  const web::Handler extend = Extension();
  web::Request elsewhere = Asking("1");
  elsewhere.Target = "/extend?all=1";
  // The rows share one counter, so their order matters: 30 for the first, 60 for another key, 90
  // for another caller, then 120 to 210 for the four that lack a key or a token. If a row with 422
  // had reached the handler, the first one without a key would answer more than 120.
  const struct {
    const char* what;
    web::Request request;
    int status;
    std::string body;
  } cases[] = {
      {"the first", Asking("1"), 200, "30"},
      {"a repeat", Asking("1"), 200, "30"},
      {"another key", Asking("2"), 200, "60"},
      {"another caller", Asking("1", "days=30", "Bearer b"), 200, "90"},
      {"another body", Asking("1", "days=31"), 422, ""},
      {"a longer body", Asking("1", "days=300"), 422, ""},
      {"another address", elsewhere, 422, ""},
      {"no key", Asking(""), 200, "120"},
      {"no key again", Asking(""), 200, "150"},
      {"nobody", Asking("1", "days=30", ""), 200, "180"},
      {"nobody again", Asking("1", "days=30", ""), 200, "210"},
  };
  for (const auto& [what, request, status, body] : cases) {
    const web::Response answer = Ask(extend, request);
    EXPECT_EQ(answer.Status, status) << what;
    if (status == 200) {
      EXPECT_EQ(answer.Body, body) << what;
    }
  }
}

// Passes on what a line brings, in pieces of one size. `size` bytes arrive, then the line is cut.
struct PiecemealBody : web::BodyReader {
  PiecemealBody(std::string text, std::size_t pieceSize, std::size_t arriving)
      : Text(std::move(text)), PieceSize(pieceSize), Arriving(arriving) {}

  Result<std::string> ReadSome() override {
    // The cut falls between two pieces. With pieces of 1000 and 50,000 arriving, fifty pieces get
    // through and the next read fails.
    if (Read >= Arriving) return Fail("unexpected EOF");
    // Read can't pass the end of Text, as the last piece is cut to what is left. At the end substr
    // gives an empty piece, which closes the body.
    const std::string piece = Text.substr(Read, PieceSize);
    Read += piece.size();
    return piece;
  }

  const std::string Text;
  const std::size_t PieceSize, Arriving;
  std::size_t Read = 0;
};

TEST_P(RepeatsTest, AnUploadIsKnownHoweverItArrives) {
  const web::Handler extend = Extension();
  // This makes 100 pieces of 1000 bytes, or 14 of 7000 and one of 2000. Both must count as the
  // same body, so the comparison can't hang on where the pieces end.
  const std::string backup(100'000, 'x');
  const auto upload = [&](const std::string& text, std::size_t pieceSize, std::size_t arriving = SIZE_MAX) {
    web::Request request = Asking("1", "");
    request.Incoming = std::make_shared<PiecemealBody>(text, pieceSize, arriving);
    return Ask(extend, request);
  };
  EXPECT_EQ(upload(backup, 1000, 50'000).Status, 400);
  EXPECT_EQ(upload(backup, 1000).Body, "30") << "the first never arrived";
  EXPECT_EQ(upload(backup, 7000).Body, "30");
  EXPECT_EQ(upload(backup + "x", 7000).Status, 422);
}

// Says when somebody waits for it, and fails as soon as the test tells that its line has died.
struct SilentBody : web::BodyReader {
  // Good for one read. A second would throw, since a promise can be fulfilled, and its future
  // fetched, just once.
  Result<std::string> ReadSome() override {
    IsAwaited.set_value();
    Dies.get_future().wait();
    return Fail("unexpected EOF");
  }

  std::promise<void> IsAwaited, Dies;
};

TEST_P(RepeatsTest, ALineThatDiesSilentlyHoldsUpNobody) {
  const std::string token = "Bearer " + Panel().Access.ApiTokens.Create("shop", "admin", 0)->Token;
  // It changes something whatever the body says, like the routes that need none.
  const web::Handler extend = web::Around({repeats.Step(Panel())}, [this](web::Request&) {
    return web::Response{.Body = std::to_string(days += 30), .KeptFor = api::Repeats::Long};
  });
  // The handler doesn't touch the body, so it is the step that reads it. It has to do so before
  // the key counts as taken, or the second request would wait for a line that says nothing more.
  const auto silent = std::make_shared<SilentBody>();
  web::Request dead = Asking("1", "days", token);
  dead.Incoming = silent;
  auto first = std::async(std::launch::async, [&] { return extend(dead).Body; });
  // From here on the first request is surely stuck in its read, so the second can't overtake it.
  EXPECT_EQ(silent->IsAwaited.get_future().wait_for(10s), std::future_status::ready);
  auto second =
      std::async(std::launch::async, [&] { return Ask(extend, Asking("1", "days=30", token)).Body; });
  // The result is noted first and checked after the line has died. A check that left the test at
  // this point would hang, as the future of std::async waits for its thread when it is destroyed.
  const bool isFree = second.wait_for(10s) == std::future_status::ready;
  silent->Dies.set_value();
  EXPECT_TRUE(isFree);
  EXPECT_EQ(second.get(), "30");
  EXPECT_EQ(test::Json(first.get()).at("success"), false);
  // One run for two requests: the first was refused when its body failed and didn't reach the
  // handler.
  EXPECT_EQ(days, 30);
}

TEST_P(RepeatsTest, ARepeatWaitsForTheFirst) {
  std::promise<void> begun, goOn;
  const web::Handler slow = web::Around({repeats.Step(Panel())}, [&](web::Request&) {
    ++days;
    // A second run of this handler would throw here, because the promise is already fulfilled.
    begun.set_value();
    goOn.get_future().wait();
    return web::Response{.Body = "done"};
  });
  auto first = std::async(std::launch::async, [&] { return Ask(slow, Asking("1")).Body; });
  // Without this wait one of the others might come first and be the one that runs the handler.
  begun.get_future().wait();

  std::vector<std::future<web::Response>> others;
  for (int i = 0; i < 3; ++i)
    others.push_back(std::async(std::launch::async, [&] { return Ask(slow, Asking("1")); }));
  web::Request left = Asking("1", "days=30", "Bearer a");
  // Someone who has already left isn't made to wait: he gets 503 while the first is still at work.
  left.Caller.Cancel();
  const web::Response later = Ask(slow, left);
  EXPECT_EQ(later.Status, 503);
  EXPECT_EQ(test::Json(later.Body).at("success"), false);
  // The three must still be waiting, so this comes before goOn. Afterwards they share "done",
  // though the answer asks for no time to be kept.
  for (const auto& other : others) EXPECT_EQ(other.wait_for(10ms), std::future_status::timeout);
  goOn.set_value();
  EXPECT_EQ(first.get(), "done");
  for (auto& other : others) EXPECT_EQ(other.get().Body, "done");
  EXPECT_EQ(days, 1);
}

TEST_P(RepeatsTest, WhatChangedNothingIsTriedAnew) {
  const web::Handler extend = Extension(0s);
  EXPECT_EQ(Ask(extend, Asking("1")).Body, "30");
  EXPECT_EQ(Ask(extend, Asking("1")).Body, "60");
  // An exception passes through the step and frees the key. The next request under it runs again
  // and finds 60 + 30 = 90.
  const web::Handler broken =
      web::Around({repeats.Step(Panel())}, [](web::Request&) -> web::Response { throw std::bad_alloc(); });
  EXPECT_THROW(Ask(broken, Asking("1")), std::bad_alloc);
  EXPECT_EQ(Ask(extend, Asking("1")).Body, "90");
}

// Somebody's connection breaks while he waits for another machine, so he gets a refusal that nobody reads.
TEST_P(RepeatsTest, WhoeverWaitsForOneThatIsCutOffTriesItself) {
  std::promise<void> begun;
  const web::Handler fetch = web::Around({repeats.Step(Panel())}, [&](web::Request& request) {
    // The old value is tested: the first call sees 0 and goes on to wait, the second sees 1 and
    // answers at once.
    if (days++ > 0) return web::Response{.Body = "fetched"};
    begun.set_value();
    request.UntilStop.Sleep(1min);
    return web::Response{.Body = "context canceled"};
  });
  web::Request cut = Asking("1");
  // The handler gets `cut` itself and no copy through Ask, so that Cancel acts on the very request
  // at work and ends its sleep long before the minute is over.
  auto first = std::async(std::launch::async, [&] { return fetch(cut).Body; });
  begun.get_future().wait();
  auto second = std::async(std::launch::async, [&] { return Ask(fetch, Asking("1")).Body; });
  EXPECT_EQ(second.wait_for(10ms), std::future_status::timeout);
  cut.Caller.Cancel();
  EXPECT_EQ(first.get(), "context canceled");
  // The second has not inherited the answer of the one cut off, but has run the handler itself.
  EXPECT_EQ(second.get(), "fetched");
}

TEST_P(RepeatsTest, ASecretIsForgottenSoonButNotThatItWasTold) {
  const web::Handler extend = Extension(api::Repeats::Briefly);
  Ask(extend, Asking("1"));
  // One millisecond before its time is up the answer is still given again. One later only the
  // receipt is left, hence 410, and after Long that goes too, so the handler runs and gives 60.
  // Forget is called by hand after each step of the clock.
  Now += std::chrono::milliseconds(api::Repeats::Briefly).count() - 1;
  repeats.Forget();
  EXPECT_EQ(Ask(extend, Asking("1")).Body, "30");
  Now += 1;
  repeats.Forget();
  EXPECT_EQ(Ask(extend, Asking("1")).Status, 410);
  Now += std::chrono::milliseconds(api::Repeats::Long).count();
  repeats.Forget();
  EXPECT_EQ(Ask(extend, Asking("1")).Body, "60");
}

TEST_P(RepeatsTest, NobodyPushesOutWhatOthersKeep) {
  const web::Handler talk = web::Around({repeats.Step(Panel())}, [this](web::Request&) {
    // About a megabyte per answer, with the number of the run in front and padded with blanks.
    return web::Response{.Body = fmt::format("{:<1000000}", ++days), .KeptFor = api::Repeats::Long};
  });
  Ask(talk, Asking("quiet", "", "Bearer b"));
  // The quiet caller's answer was run 1, so key i gets run i + 2: key 0 gives 2 and key 99 gives
  // 101. Some hundred megabytes are more than one caller may keep, so key 0 is dropped and run
  // again as 102, while the answer of the quiet one is still there.
  for (int i = 0; i < 100; ++i) Ask(talk, Asking(std::to_string(i)));
  EXPECT_TRUE(Ask(talk, Asking("quiet", "", "Bearer b")).Body.starts_with("1 "));
  EXPECT_TRUE(Ask(talk, Asking("99")).Body.starts_with("101 "));
  EXPECT_TRUE(Ask(talk, Asking("0")).Body.starts_with("102 ")) << "all of it is kept";
}

TEST_P(RepeatsTest, ChangesOfTheApiAreAnsweredAgainAndQuestionsAnew) {
  const std::string token = "Bearer " + Panel().Access.ApiTokens.Create("shop", "admin", 0)->Token;
  const auto post = [&](const char* path, const char* body) {
    // The path doubles as the key, so two posts to the same path are a repeat, and different paths
    // don't meet.
    const web::Response response = Send({.Method = "POST",
                                         .Target = fmt::format("/panel/api{}", path),
                                         .Headers = {{"Authorization", token}, {"Idempotency-Key", path}},
                                         .Body = body});
    return test::Json(response.Body);
  };
  const json::value created = post("/setting/apiTokens/create", R"({"name":"till"})");
  EXPECT_EQ(created.at("success"), true);
  EXPECT_EQ(post("/setting/apiTokens/create", R"({"name":"till"})"), created);

  ASSERT_TRUE(Panel().Changes.Groups.CreateGroup("a"));
  EXPECT_EQ(post("/clients/groups/create", R"({"name":"a"})").at("success"), false);
  ASSERT_TRUE(Panel().Changes.Groups.DeleteGroup("a"));
  EXPECT_EQ(post("/clients/groups/create", R"({"name":"a"})").at("success"), true) << "a refusal isn't kept";

  EXPECT_EQ(post("/setting/all", "{}").at("obj").at("pageSize"), 25);
  // Changed behind the API's back. An answer kept from the first call would still say 25.
  ASSERT_TRUE(Panel().Storage.Settings.SetInt("pageSize", 50));
  EXPECT_EQ(post("/setting/all", "{}").at("obj").at("pageSize"), 50);
}

// A test of an outbound starts a core, and may stop the tunnel of those who use it.
TEST_P(RepeatsTest, AQuestionIsntPutAgainWhileItIsAtWork) {
  const std::string token = "Bearer " + Panel().Access.ApiTokens.Create("shop", "admin", 0)->Token;
  std::atomic<int> fetches = 0;
  std::promise<void> begun, goOn;
  const test::SmallServer slow([&](test::Peer&) {
    // Later fetches return at once. They couldn't use the promises again, and the count alone
    // gives them away.
    if (++fetches > 1) return;
    begun.set_value();
    goOn.get_future().wait();
  });
  const auto question = [&] {
    return web::Request{
        .Method = "POST",
        .Target = "/panel/api/xray/outbound-subs/parse",
        .Headers = {{"Authorization", token}, {"Idempotency-Key", "1"}},
        .Body = fmt::format(R"({{"url":"http://127.0.0.1:{}/","allowPrivate":true}})", slow.Port())};
  };
  auto first = std::async(std::launch::async, [&] { return Send(question()).Status; });
  begun.get_future().wait();
  web::Request impatient = question();
  // Cancelled beforehand, so it comes back with 503 instead of waiting for the first, which is
  // held up until goOn.
  impatient.Caller.Cancel();
  EXPECT_EQ(Send(impatient).Status, 503) << "it would have waited";
  EXPECT_EQ(fetches, 1);
  goOn.set_value();
  EXPECT_EQ(first.get(), 200);
}

// The panel may be killed before it can answer. Each call is a process of its own.
TEST_P(RepeatsTest, AnotherProcessKnowsWhatWasMade) {
  const std::string token = "Bearer " + Panel().Access.ApiTokens.Create("shop", "admin", 0)->Token;
  const UnixMs start = Now + 1'000'000;
  ASSERT_TRUE(db::Insert(Database(), ClientRecord{.Email = "ann", .ExpiryTime = start}));
  const auto post = [&](const char* key, const char* path, const char* body) {
    web::Request request{.Method = "POST",
                         .Target = fmt::format("/panel/api{}", path),
                         .Headers = {{"Authorization", token}, {"Idempotency-Key", key}},
                         .Body = body};
    // A new API for each call shares the storage but not the answers held in memory. That is why a
    // repeat gets 410 here and not the first answer.
    return test::WiredApi(Storage()).Router.Handle(request);
  };
  const auto extend = [&](const char* key, const char* emails = R"(["ann"])") {
    return post(key, "/clients/bulkAdjust", fmt::format(R"({{"emails":{},"addDays":1}})", emails).c_str());
  };
  const auto days = [&] {
    // 86,400,000 milliseconds are a day, so this counts the days added since the start.
    return (db::First<ClientRecord>(Database(), "WHERE email = 'ann'")->ExpiryTime - start) / 86'400'000;
  };
  EXPECT_EQ(extend("1").Status, 200);
  const web::Response again = extend("1");
  EXPECT_EQ(again.Status, 410);
  EXPECT_EQ(test::Json(again.Body).at("success"), false);
  EXPECT_EQ(extend("1", R"(["ben"])").Status, 422) << "another request";
  EXPECT_EQ(days(), 1);
  EXPECT_EQ(extend("2").Status, 200);
  EXPECT_EQ(days(), 2);
  // After a day the receipt of key 1 has run out, and the same request adds a third day.
  Now += 86'400'000;
  EXPECT_EQ(extend("1").Status, 200);
  EXPECT_EQ(days(), 3);

  // What nobody got isn't made, and may be ordered again.
  const auto adjusted = [&](const char* key, const char* email) {
    return test::Json(extend(key, email).Body).at("obj").at("adjusted");
  };
  ASSERT_TRUE(db::Insert(Database(), ClientRecord{.Email = "endless"}));
  // Nothing is adjusted in either case: ben doesn't exist yet, and endless has no expiry to move.
  // Neither call leaves a receipt, so the same keys work once both clients have an expiry, and
  // only then does key 6 give 410.
  EXPECT_EQ(adjusted("5", R"(["ben"])"), 0);
  EXPECT_EQ(adjusted("6", R"(["endless"])"), 0);
  ASSERT_TRUE(db::Insert(Database(), ClientRecord{.Email = "ben", .ExpiryTime = start}));
  ASSERT_TRUE(Database().Execute("UPDATE clients SET expiry_time = ? WHERE email = 'endless'", start));
  EXPECT_EQ(adjusted("5", R"(["ben"])"), 1);
  EXPECT_EQ(adjusted("6", R"(["endless"])"), 1);
  EXPECT_EQ(extend("6", R"(["endless"])").Status, 410);

  // Its own repeat would find the name taken.
  const char* const group = "/clients/groups/create";
  EXPECT_EQ(test::Json(post("3", group, R"({"name":"a"})").Body).at("success"), true);
  EXPECT_EQ(post("3", group, R"({"name":"a"})").Status, 410);
  EXPECT_EQ(test::Json(post("4", group, R"({"name":"a"})").Body).at("success"), false);
  ASSERT_TRUE(Panel().Changes.Groups.DeleteGroup("a"));
  EXPECT_EQ(test::Json(post("4", group, R"({"name":"a"})").Body).at("success"), true) << "it was refused";
}

// Somebody is refused after part of the work, which he can't know.
TEST_P(RepeatsTest, ARefusalLeavesNoReceipt) {
  const web::Handler halfway = web::Around({repeats.Step(Panel())}, [this](web::Request&) {
    // Each run makes a group with a new name, "1" and then "2", so the database does change. The
    // answer still doesn't ask to be kept, and the second request must run the handler again.
    EXPECT_TRUE(Panel().Changes.Groups.CreateGroup(std::to_string(++days)));
    return web::Response{.Body = "refused"};
  });
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Ask(halfway, Asking("1")).Body, "refused");
  EXPECT_EQ(days, 2);
}

TEST_ON_BOTH_ENGINES(RepeatsTest);

}  // namespace
