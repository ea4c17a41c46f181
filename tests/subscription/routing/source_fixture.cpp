#include "subscription/routing/source_fixture.h"

#include "base/text/text.h"
#include "support/warnings.h"

namespace test {

void RoutingSourceTest::SetUp() {
  StoreTest::SetUp();
  if (IsSkipped()) return;
  Settings.emplace(Database(), Writer(), codec_, Environment(std::map<std::string, std::string>()));
  Restart();
  NewWarnings();
}

void RoutingSourceTest::TearDown() {
  Resolver.reset();
  StoreTest::TearDown();
}

void RoutingSourceTest::Restart() {
  const auto send = [this](const Context& context, net::Request request) {
    request.AllowPrivate = true;
    request.Tls.CaPem = certificate_.CertificatePem;
    return http_.Send(context, std::move(request));
  };
  Resolver.emplace(*Settings, send, [this] { return Time.load(); });
}

std::string RoutingSourceTest::Url(std::string_view path) const {
  return fmt::format("https://127.0.0.1:{}{}", server_.Port(), path);
}

void RoutingSourceTest::Serve(const std::string& path, const std::string& response) {
  const std::lock_guard lock(mutex_);
  responses_[path] = response;
}

std::vector<std::string> RoutingSourceTest::Requests() {
  const std::lock_guard lock(mutex_);
  return requests_;
}

void RoutingSourceTest::answer(Peer& peer) {
  while (const auto request = peer.ReadRequest()) {
    const std::scoped_lock lock(Gate, mutex_);
    requests_.push_back(*request);
    const auto found = responses_.find(Split(*request, ' ').at(1));
    peer.Write(found == responses_.end() ? HttpAnswer("", "404 Not Found") : found->second);
  }
}

}  // namespace test
