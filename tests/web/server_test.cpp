/*
 * Runs the server on a real port and talks to it over raw connections, so that tests control each
 * byte and pause. They cover the HTTP syntax, the limits on connections, memory, descriptors and
 * time, uploads, and the ways to stop. Where timing matters, promises or an answer already
 * received prove that the server has reached a state before the test goes on. Limits of an hour
 * rule themselves out as the cause of a closed connection.
 */
#include "web/server.h"

#include <deque>
#include <filesystem>
#include <future>

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "base/files/files.h"
#include "support/http_client.h"
#include "web/multipart.h"

namespace {

using namespace std::chrono_literals;
using test::Line;

// Members are destroyed in reverse order, so the server goes before the workers it uses and the
// listener. That is also after the locals of a test, so a handler that may still run must not
// refer to them by then.
class ServerTest : public testing::Test {
 protected:
  void start(web::Handler handler, web::ServerOptions options = {}) {
    // A second start takes the same listener, which keeps the port and the connections that wait
    // there. The former server is destroyed after the new one has started, unless the test resets
    // it first.
    if (!listener) listener = web::Listener::Open("", 0).value();
    server = web::Server::Start(listener, std::move(options), std::move(handler), workers).value();
  }
  std::uint16_t port() const { return listener->Port(); }

  std::shared_ptr<const web::Listener> listener;
  WorkerPool workers{4};
  std::unique_ptr<web::Server> server;
};

web::Response repeatBody(web::Request& request) {
  // Has to be set before the body is read, as ReadBody goes by it.
  request.LongestBody = 100'000;
  const auto read = request.ReadBody();
  return {.Status = read ? 200 : 413, .Body = read ? request.Body : read.error().Text};
}

// The first two requests arrive in one piece, so the server must keep what it has read beyond the
// first.
TEST_F(ServerTest, AnswersSeveralRequestsOnOneConnection) {
  start([](web::Request& request) {
    return web::Response{.Body = request.Method + " " + request.Target,
                         .Headers = {{"X-Name", "a\r\nX-Evil: b"}}};
  });
  Line line(port());
  line.Send("GET /a HTTP/1.1\r\nHost: a\r\n\r\nHEAD /b HTTP/1.1\r\nHost: a\r\n\r\n");
  line.Send("GET http://host:1/c?d=1 HTTP/1.0\r\n\r\n");
  const auto first = line.ReadAnswer();
  EXPECT_EQ(first.Body, "GET /a");
  // Each line break character in a header value becomes a space, so a value can't begin a header
  // of its own.
  EXPECT_EQ(first.Header("X-Name"), "a  X-Evil: b");
  EXPECT_EQ(first.Header("X-Evil"), "");
  // An answer to HEAD has no body to read, but still gives the length that GET would have: "HEAD
  // /b" has 7 characters.
  const auto second = line.ReadAnswer(false);
  EXPECT_EQ(second.Header("Content-Length"), "7");
  const auto third = line.ReadAnswer();
  // Of an absolute URL, the path and the query remain. HTTP/1.0 ends the connection after the
  // answer.
  EXPECT_EQ(third.Body, "GET /c?d=1");
  EXPECT_EQ(third.Header("Connection"), "close");
  EXPECT_EQ(line.ReadToEnd(), "");
}

// Both places are taken, one by a half-sent body and one by a connection that has had its answer.
// The newcomer must cost the second its place, and the first must still be able to finish.
TEST_F(ServerTest, WhenFullItMakesRoomByClosingIdleConnections) {
  start(repeatBody, {.MostConnections = 2});
  Line busy(port());
  busy.Send("POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 2\r\n\r\na");
  Line idle(port());
  idle.Send("GET / HTTP/1.1\r\nHost: a\r\n\r\n");
  EXPECT_EQ(idle.ReadAnswer().Status, 200);

  Line waiting(port());
  waiting.Send("GET / HTTP/1.1\r\nHost: a\r\n\r\n");
  EXPECT_EQ(waiting.ReadAnswer().Status, 200);
  EXPECT_EQ(idle.ReadToEnd(), "");
  busy.Send("b");
  EXPECT_EQ(busy.ReadAnswer().Body, "ab");
}

constexpr std::size_t longBody = 32 << 20;  // more than the socket's buffers take

web::Response longAnswer(web::Request& request) {
  // The body repeats the letter of the path, so "/a" and "/b" are different bodies of the same
  // size.
  return {.Body = request.Path() == "/short" ? "ok" : std::string(longBody, request.Path().at(1))};
}

// Begins to read the answer and leaves the rest.
std::unique_ptr<Line> readSlowly(std::uint16_t port, const std::string& path) {
  auto line = std::make_unique<Line>(port);
  line->Send(fmt::format("GET {} HTTP/1.1\r\nHost: a\r\n\r\n", path));
  line->ReadUntil("\r\n\r\n");
  return line;
}

// Ten unread answers would come to 320 MiB if each counted, far above the limit of one body and a
// byte. The short request gets through within its 1 ms because equal bodies count once.
TEST_F(ServerTest, SlowReadersOfOneBodyTakeTheMemoryOfOne) {
  start(longAnswer, {.MostBytesUnsent = longBody + 1, .RoomLimit = 1ms});
  std::vector<std::unique_ptr<Line>> slow;
  for (int i = 0; i < 10; ++i) slow.push_back(readSlowly(port(), "/a"));
  Line other(port());
  other.Send("GET /short HTTP/1.1\r\nHost: a\r\n\r\n");
  EXPECT_EQ(other.ReadAnswer().Body, "ok");
  EXPECT_EQ(slow.back()->Read(longBody), std::string(longBody, 'a'));
}

// Here the limit is exactly one body, so a single slow reader fills it. With 1 ms to wait for
// room, the next caller is refused. With the default wait and a send limit of 300 ms, the slow
// reader is cut off first and the caller gets his answer.
TEST_F(ServerTest, SlowReadersOfManyBodiesMakeOthersWaitUntilTheyAreCutOff) {
  start(longAnswer, {.MostBytesUnsent = longBody, .RoomLimit = 1ms});
  const auto slow = readSlowly(port(), "/a");
  Line other(port());
  other.Send("GET /short HTTP/1.1\r\nHost: a\r\n\r\n");
  const auto refused = other.ReadAnswer();
  EXPECT_EQ(refused.Status, 503);
  EXPECT_EQ(refused.Header("Retry-After"), "10");

  slow->Close();
  start(longAnswer, {.SendLimitWhenFull = 300ms, .MostBytesUnsent = longBody});
  const auto next = readSlowly(port(), "/b");
  Line patient(port());
  patient.Send("GET /short HTTP/1.1\r\nHost: a\r\n\r\n");
  EXPECT_EQ(patient.ReadAnswer().Body, "ok");
}

// There is one place, and each text leaves a connection stuck in another state: silent, within its
// head, within a second head, not reading its answer, or within its body. The ordinary limits last
// an hour, so those for a full server must free the place.
TEST_F(ServerTest, WhenFullItIsNotHeldUpByTheSlow) {
  const std::string big(32 << 20, 'x');  // more than the socket's buffers take
  start([&](web::Request& request) { return web::Response{.Body = request.Path() == "/big" ? big : "ok"}; },
        {.HasShortBody = [](const web::Request& request) { return request.Method == "POST"; },
         .MostConnections = 1,
         .HeadLimitWhenFull = 300ms,  // holds for the one who asks too
         .SendLimitWhenFull = 300ms,
         .HeadLimit = 1h,
         .ShortBodyLimit = 1h,
         .StallLimit = 1h});
  for (const char* sent :
       {"", "GET / HTT", "GET / HTTP/1.1\r\nHost: a\r\n\r\nGET /", "GET /big HTTP/1.1\r\nHost: a\r\n\r\n",
        "POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 9\r\n\r\na"}) {
    Line slow(port());
    slow.Send(sent);
    EXPECT_EQ(test::Ask(port(), "GET /").Body, "ok") << sent;
  }
}

TEST_F(ServerTest, ACrowdThatSaysNothingTakesNobodyElsesPlace) {
  start(repeatBody, {.MostConnections = 20, .HeadLimitWhenFull = 1h, .Threads = 1, .HeadLimit = 1h});
  Line other(port(), "127.0.0.2");
  other.Send("GET / HTT");
  std::deque<Line> crowd;
  for (int i = 0; i < 100; ++i) crowd.emplace_back(port());
  EXPECT_EQ(crowd.front().ReadToEnd(), "");
  EXPECT_EQ(test::Ask(port(), "GET /").Status, 200) << "of the same address";
  other.Send("P/1.1\r\nHost: a\r\n\r\n");
  EXPECT_EQ(other.ReadAnswer().Status, 200);
}

// The 65 unfinished heads hold some 650 kB together. The oldest must go to limit that, while a
// complete head of the same size is still served and the newest can still be finished.
TEST_F(ServerTest, UnfinishedHeadsTakeLittleMemory) {
  start(repeatBody, {.Threads = 1, .HeadLimit = 1h});
  const std::string begun = "GET / HTTP/1.1\r\nHost: a\r\nA: " + std::string(10'000, 'x');
  Line oldest(port());
  oldest.Send(begun);
  EXPECT_EQ(test::Ask(port(), "GET /").Status, 200);  // so the server has seen it
  std::deque<Line> crowd;
  for (int i = 0; i < 64; ++i) crowd.emplace_back(port()).Send(begun);
  EXPECT_EQ(oldest.ReadToEnd(), "");
  EXPECT_EQ(test::Ask(port(), "GET /", "A: " + std::string(10'000, 'x') + "\r\n").Status, 200);
  // Ends the long header line and then the head.
  crowd.back().Send("\r\n\r\n");
  EXPECT_EQ(crowd.back().ReadAnswer().Status, 200);
}

TEST_F(ServerTest, ACrowdLeavesDescriptorsToTheRestOfTheProcess) {
  // The iterator's own descriptor is part of both counts, so it cancels out in the difference.
  const auto openDescriptors = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  rlimit usual{};
  getrlimit(RLIMIT_NOFILE, &usual);
  // Lowers the soft limit and keeps the hard one, so that the test can raise it again without
  // privileges.
  const rlimit few{.rlim_cur = 200, .rlim_max = usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  // Starts after the limit is lowered, so that the server runs under it from the beginning.
  start(repeatBody);
  const auto before = openDescriptors();
  std::deque<Line> crowd;
  for (int i = 0; i < 60; ++i) {
    crowd.emplace_back(port()).Send("GET / HTTP/1.1\r\nHost: a\r\n\r\n");
    EXPECT_EQ(crowd.back().ReadAnswer().Status, 200);
  }
  // Client and server share this process, so 60 connections would take 120 descriptors. The bound
  // of 110 means that the server has closed at least ten of its ends, though each request was
  // answered.
  EXPECT_LE(openDescriptors() - before, 60 + 50);  // at both ends of the connections
  setrlimit(RLIMIT_NOFILE, &usual);
}

// All cases share one connection, so a body read too far or not far enough would spoil the next
// request. The chunks of 3 and 2 bytes give "abcde", and the addition ";x=1" is ignored.
TEST_F(ServerTest, ReadsBodiesInEveryForm) {
  start(repeatBody);
  const std::string big(90'000, 'x');
  const struct {
    const char* what;
    std::string head;
    std::string body;
    std::string answer;
  } cases[] = {
      {"with its length", "Content-Length: 3\r\n", "abc", "abc"},
      {"in chunks", "Transfer-Encoding: chunked\r\n", "3\r\nabc\r\n2;x=1\r\nde\r\n0\r\n\r\n", "abcde"},
      {"longer than one read", fmt::format("Content-Length: {}\r\n", big.size()), big, big},
      {"absent", "", "", ""},
  };
  Line line(port());
  for (const auto& [what, head, body, answer] : cases) {
    line.Send("POST / HTTP/1.1\r\nHost: a\r\n" + head + "\r\n");
    line.Send(body);
    EXPECT_EQ(line.ReadAnswer().Body, answer) << what;
  }
  line.Send("POST / HTTP/1.1\r\nHost: a\r\nExpect: 100-continue\r\nContent-Length: 3\r\n\r\n");
  // The body isn't sent until the server asks for it, which it does once the handler reads.
  EXPECT_EQ(line.ReadUntil("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
  line.Send("abc");
  EXPECT_EQ(line.ReadAnswer().Body, "abc");
}

TEST_F(ServerTest, RefusesWhatItNeedNotRead) {
  start([](web::Request& request) {
    return request.Path() == "/limited" ? repeatBody(request) : web::Bare(401);
  });
  Line line(port());
  line.Send("POST / HTTP/1.1\r\nHost: a\r\nExpect: 100-continue\r\nContent-Length: 100000000\r\n\r\n");
  // The handler never reads the body, so the refusal must come at once and without "100 Continue"
  // before it.
  EXPECT_EQ(line.ReadAnswer().Status, 401);
  Line second(port());
  // Exceeds the handler's limit of 100,000. The answer must arrive although the client has sent
  // more than was read, and then the connection ends.
  second.Send("POST /limited HTTP/1.1\r\nHost: a\r\nContent-Length: 300000\r\n\r\n" +
              std::string(300'000, 'x'));
  EXPECT_EQ(second.ReadAnswer().Status, 413);
  EXPECT_EQ(second.ReadToEnd(), "");
  std::string manyHeaders;
  for (int i = 0; i < 100; ++i) manyHeaders += "A: b\r\n";
  const std::string get = "GET / HTTP/1.1\r\n";
  const std::string post = "POST / HTTP/1.1\r\nHost: a\r\n";
  // In turn: no target, no Host, two Hosts, a space in a header name, 101 headers, a length
  // together with chunks, and a coding applied after the chunks.
  for (const std::string& malformed :
       {std::string("GET\r\n\r\n"), get + "\r\n", get + "Host: a\r\nHost: a\r\n\r\n",
        get + "Host: a\r\nA b: c\r\n\r\n", get + "Host: a\r\n" + manyHeaders + "\r\n",
        post + "Content-Length: 1\r\nTransfer-Encoding: chunked\r\n\r\n",
        post + "Transfer-Encoding: chunked, gzip\r\n\r\n"}) {
    Line third(port());
    third.Send(malformed);
    EXPECT_EQ(third.ReadAnswer().Status, 400) << malformed;
  }
}

// A header after the last chunk must not join those of the head, or a caller could add to what a
// proxy has written there.
TEST_F(ServerTest, WhatTrailsABodyIsNoHeader) {
  start([](web::Request& request) { return web::Response{.Body = request.JoinedHeader("X-Forwarded-For")}; });
  Line line(port());
  line.Send(
      "POST / HTTP/1.1\r\nHost: a\r\nX-Forwarded-For: true\r\nTransfer-Encoding: chunked\r\n\r\n"
      "0\r\nX-Forwarded-For: forged\r\n\r\n");
  EXPECT_EQ(line.ReadAnswer().Body, "true");
}

// Each text begins something that never ends: a head, the addition to a chunk size, and the lines
// after the last chunk. The server must answer with an error instead of collecting more.
TEST_F(ServerTest, NothingButABodyIsEndless) {
  start(repeatBody);
  std::string headers;
  while (headers.size() < 200'000) headers += "A: b\r\n";
  const std::string chunked = "POST / HTTP/1.1\r\nHost: a\r\nTransfer-Encoding: chunked\r\n\r\n";
  for (const std::string& begun : {"GET / HTTP/1.1\r\nHost: a\r\n" + headers,
                                   chunked + "1;" + std::string(200'000, 'x'), chunked + "0\r\n" + headers}) {
    Line line(port());
    line.Send(begun);
    EXPECT_GE(line.ReadAnswer().Status, 400) << begun.substr(0, 60);
  }
}

// One thread answers everything. The busy connection has 300 requests waiting, and the first is
// held until the other caller has asked. A count below 300 shows that the other didn't have to
// wait for them all.
TEST_F(ServerTest, ABusyConnectionGivesWayToOthers) {
  std::promise<void> otherHasAsked;
  int answered = 0;
  const auto count = [&, asked = otherHasAsked.get_future().share()](web::Request& request) {
    if (request.Path() == "/busy") asked.wait();
    return web::Response{.Body = std::to_string(++answered)};
  };
  start(count, {.AnsweredAtOnce = [](const web::Request&) { return true; }, .Threads = 1});
  Line other(port());
  Line busy(port());
  std::string many;
  for (int i = 0; i < 300; ++i) many += "GET /busy HTTP/1.1\r\nHost: a\r\n\r\n";
  busy.Send(many);
  other.Send("GET / HTTP/1.1\r\nHost: a\r\n\r\n");
  otherHasAsked.set_value();
  EXPECT_LT(std::stoi(other.ReadAnswer().Body), 300);
  // The rest of the busy requests may still run, and they use `answered`, so the server must end
  // before that goes out of scope.
  server.reset();
}

TEST_F(ServerTest, SlowBodiesNeitherKeepAllWorkersNorEndAnEarlierUpload) {
  start(repeatBody);
  std::deque<Line> slow;
  for (std::size_t i = 0; i < workers.MostThreads(); ++i) {
    Line& line = slow.emplace_back(port());
    line.Send("POST / HTTP/1.1\r\nHost: a\r\nExpect: 100-continue\r\nContent-Length: 9\r\n\r\n");
    // "100 Continue" proves that a handler waits for this body, so by the end of the loop there
    // are as many such handlers as worker threads.
    ASSERT_TRUE(line.ReadUntil("\r\n\r\n").contains("100"));
  }
  EXPECT_EQ(test::Ask(port(), "POST /", "", "abc").Body, "abc");
  slow.front().Send("123456789");
  EXPECT_TRUE(slow.front().ReadUntil("123456789").ends_with("123456789"));
}

// The boundary is "mark--", so a part begins with "--mark--" and the form ends with "--mark----".
// The escaped quote in the file name must not let the text behind it pass as the part's name.
TEST_F(ServerTest, StreamsFilesBothWays) {
  const PrivateFolder folder = PrivateFolder::Create().value();
  const std::string path = folder.Path() + "/upload";
  std::promise<void> finished;
  start([&](web::Request& request) {
    const Form others = web::SaveUpload(request, "db", path).value();
    EXPECT_EQ(others, (Form{{"keep", "yes"}, {"empty", ""}}));
    return web::Response{.File = path, .DeleteFile = true, .AfterSending = [&] { finished.set_value(); }};
  });
  std::string content(3'000'000, ' ');
  // Bytes without a simple period reveal a block that is lost, doubled or moved.
  for (std::size_t i = 0; i < content.size(); ++i) content[i] = static_cast<char>(i * i >> 7);
  // Ends the content with the beginning of a delimiter, which the parser must give back as data
  // when the rest doesn't follow.
  content += "\r\n--mark";
  const std::string body =
      "--mark--\r\nContent-Disposition: form-data; name=\"keep\"\r\n\r\nyes\r\n"
      "--mark--\r\nContent-Disposition: form-data; filename=\"a\\\"; name=b.db\"; name=\"db\"\r\n"
      "Content-Type: application/octet-stream\r\n\r\n" +
      content +
      "\r\n"
      "--mark--\r\ncontent-disposition: form-data; name=empty\r\n\r\n\r\n--mark----\r\n";
  const std::string type = "Content-Type: multipart/form-data; boundary=\"mark--\"\r\n";
  EXPECT_EQ(test::Ask(port(), "POST /", type, body).Body, content);
  // The answer can reach the client before the server has deleted the file, so the check has to
  // wait for AfterSending.
  finished.get_future().wait();
  EXPECT_FALSE(std::filesystem::exists(path));
}

// The limit applies to the file's content, not to the form around it: exactly 5 bytes are stored
// and a sixth is refused.
TEST_F(ServerTest, AnUploadEndsAtItsLimit) {
  const PrivateFolder folder = PrivateFolder::Create().value();
  start([&](web::Request& request) {
    const auto saved = web::SaveUpload(request, "db", folder.Path() + "/upload", 5);
    return web::Response{.Body = saved ? "saved" : saved.error().Text};
  });
  const auto upload = [&](const std::string& content) {
    const std::string body = "--m\r\nContent-Disposition: form-data; name=db\r\n\r\n" + content + "\r\n--m--";
    return test::Ask(port(), "POST /", "Content-Type: multipart/form-data; boundary=m\r\n", body).Body;
  };
  EXPECT_EQ(upload("12345"), "saved");
  EXPECT_EQ(upload("123456"), "the file is too large: there is room for 5 bytes");
}

TEST_F(ServerTest, ACallerWhoLeavesEndsHisContext) {
  std::promise<void> entered;
  std::promise<bool> ended;
  start([&](web::Request& request) {
    entered.set_value();
    // Sleep returns false if the context ends first, so true here means that the handler was woken
    // early.
    ended.set_value(!request.Caller.Sleep(60s));
    return web::Response{};
  });
  Line line(port());
  line.Send("GET / HTTP/1.1\r\nHost: a\r\n\r\n");
  // Without this, the connection could close before the handler has begun.
  entered.get_future().wait();
  line.Close();
  EXPECT_TRUE(ended.get_future().get());
}

TEST_F(ServerTest, AFaultInAHandlerAnswers500) {
  start([](web::Request&) -> web::Response { throw std::runtime_error("broken"); });
  EXPECT_EQ(test::Ask(port(), "GET /").Status, 500);
  // Asks again to show that the server outlives the exception.
  EXPECT_EQ(test::Ask(port(), "GET /").Status, 500);
}

TEST_F(ServerTest, CutsWhoeverSendsNothing) {
  // A status of 0 stands for a connection closed without an answer. The last case gets its answer
  // and is cut while idle.
  const struct {
    web::ServerOptions Limits;
    const char* Begun;
    int Status;
  } cases[] = {
      {{.HeadLimit = 50ms}, "", 0},
      {{.HeadLimit = 50ms}, "GET / HTT", 0},
      {{.HasShortBody = [](const web::Request&) { return true; }, .ShortBodyLimit = 50ms},
       "POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 10\r\n\r\nabc",
       0},
      {{.StallLimit = 50ms}, "POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 10\r\n\r\nabc", 0},
      {{.IdleLimit = 50ms}, "GET / HTTP/1.1\r\nHost: a\r\n\r\n", 200},
  };
  for (const auto& [limits, begun, status] : cases) {
    // Ends the old server first, since it shares the listener and could take the new connection
    // under the former limits.
    server.reset();
    start(repeatBody, limits);
    Line line(port());
    line.Send(begun);
    EXPECT_EQ(line.ReadAnswer().Status, status) << begun;
    EXPECT_EQ(line.ReadToEnd(), "") << begun;
  }
}

// The handler is held while the server stops. The idle connection closing shows that the stop has
// begun, so the next caller stays in the listener's queue until the second server takes him. The
// running request still gets the old answer.
TEST_F(ServerTest, StopAnswersWhatRunsAndTheNextServerWhoWaits) {
  std::promise<void> entered;
  std::promise<void> release;
  start([&](web::Request&) {
    entered.set_value();
    release.get_future().wait();
    return web::Response{.Body = "old"};
  });
  Line idle(port());
  auto answer = std::async(std::launch::async, [&] { return test::Ask(port(), "GET /"); });
  entered.get_future().wait();
  auto stopped = std::async(std::launch::async, [&] { return server->Stop(); });
  EXPECT_EQ(idle.ReadToEnd(), "");  // the server takes no more connections by now
  auto next = std::async(std::launch::async, [&] { return test::Ask(port(), "GET /"); });
  release.set_value();
  EXPECT_TRUE(stopped.get());
  EXPECT_EQ(answer.get().Body, "old");
  start([](web::Request&) { return web::Response{.Body = "new"}; });
  EXPECT_EQ(next.get().Body, "new");
}

// After 1 ms of grace, Stop reports failure. The handler's context ends, and its caller gets no
// answer.
TEST_F(ServerTest, StopGivesUpOnAHandlerThatOutlastsTheGraceTime) {
  std::promise<void> entered;
  std::promise<bool> cancelled;
  std::promise<void> finished;
  start([&](web::Request& request) {
    entered.set_value();
    cancelled.set_value(!request.Caller.Sleep(60s));
    return web::Response{.AfterSending = [&] { finished.set_value(); }};
  });
  auto answer = std::async(std::launch::async, [&] { return test::Ask(port(), "GET /"); });
  entered.get_future().wait();
  EXPECT_FALSE(server->Stop(1ms));
  server.reset();
  EXPECT_TRUE(cancelled.get_future().get());
  EXPECT_EQ(answer.get().Status, 0);
  // AfterSending runs even though nothing was sent. Waiting for it keeps the promises alive until
  // the handler is done with them.
  finished.get_future().wait();
}

}  // namespace
