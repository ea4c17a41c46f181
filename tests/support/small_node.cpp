/*
 * Plays a node panel over HTTP with answers that the test sets. Succeed and Refuse wrap their text
 * in a JSON envelope and store it through Do; serve records each request, looks up its answer and
 * sends it. One mutex guards the answers and the records, because each connection has its own
 * thread.
 */
#include "support/small_node.h"

#include "base/json/json.h"

namespace test {
namespace {

std::string envelope(const json::object& answer) {
  return HttpAnswer(CompactJson(answer), "200 OK", "X-kor-Node-Caps: zstd,awg-kernel\r\n");
}

}  // namespace

// hasTls_ is declared first, so it is set before the key pair is moved away. server_ is declared
// last, so its threads find the other fields ready and end before those are destroyed.
SmallNode::SmallNode(std::optional<net::KeyPair> tls)
    : hasTls_(tls.has_value()), server_([this](Peer& peer) { serve(peer); }, std::move(tls)) {}

Node SmallNode::Record() const {
  return {.Id = 7,
          .Name = "far",
          .Scheme = hasTls_ ? "https" : "http",
          .Address = "127.0.0.1",
          .Port = server_.Port(),
          .BasePath = "/",
          .ApiToken = "secret-token",
          .AllowPrivateAddress = true,
          .TlsVerifyMode = hasTls_ ? "skip" : "verify",
          .Guid = "far-guid",
          .Status = "online"};
}

void SmallNode::Succeed(const std::string& call, const std::string& obj) {
  const json::object answer{{"success", true}, {"msg", ""}, {"obj", ParseJson(obj).value()}};
  Do(call, [answer](const auto&) { return envelope(answer); });
}

void SmallNode::Refuse(const std::string& call, const std::string& message) {
  const json::object answer{{"success", false}, {"msg", message}, {"obj", nullptr}};
  Do(call, [answer](const auto&) { return envelope(answer); });
}

void SmallNode::Do(const std::string& call, Answer answer) {
  const std::lock_guard lock(mutex_);
  answers_[call] = std::move(answer);
}

std::vector<std::string> SmallNode::Calls() {
  const std::lock_guard lock(mutex_);
  return std::exchange(calls_, {});
}

std::string SmallNode::LastRequest() const {
  const std::lock_guard lock(mutex_);
  return lastRequest_;
}

void SmallNode::serve(Peer& peer) {
  while (const auto request = peer.ReadRequest()) {
    Answer answer = [](const auto&) { return envelope({{"success", true}, {"msg", ""}, {"obj", nullptr}}); };
    {
      const std::lock_guard lock(mutex_);
      const std::string call = request->substr(0, request->find(" HTTP/"));
      calls_.push_back(call);
      lastRequest_ = *request;
      // The later match wins: an answer for "GET /a?x=1" goes before one for "GET /a", which holds
      // for the other queries.
      for (const std::string& known : {call.substr(0, call.find('?')), call})
        if (const auto found = answers_.find(known); found != answers_.end()) answer = found->second;
    }
    // Runs on a copy and without the lock, so an answer that blocks does not hold up other
    // connections or the test.
    peer.Write(answer(*request));
  }
}

}  // namespace test
