// A resolver with a real HTTPS source on loopback and a clock that the test sets.
#pragma once

#include <map>

#include "subscription/routing/resolver.h"
#include "support/small_server.h"
#include "support/store_fixture.h"

namespace test {

class RoutingSourceTest : public StoreTest {
 protected:
  void SetUp() override;
  void TearDown() override;

  // Replaces the resolver, as a new process would.
  void Restart();

  std::string Url(std::string_view path) const;

  // Sets the response, made by HttpAnswer, for a path. Other paths get 404.
  void Serve(const std::string& path, const std::string& response);

  // The heads of the requests so far.
  std::vector<std::string> Requests();

  std::atomic<UnixMs> Time = 1'767'225'600'000;
  std::mutex Gate;  // the source doesn't respond while a test holds it
  std::optional<store::Settings> Settings;
  std::optional<subscription::RemoteRoutingResolver> Resolver;

 private:
  void answer(Peer& peer);

  const Codec codec_;
  const net::KeyPair certificate_ = net::SelfSigned({"127.0.0.1"}).value();
  std::mutex mutex_;
  std::map<std::string, std::string> responses_;
  std::vector<std::string> requests_;
  SmallServer server_{[this](Peer& peer) { answer(peer); }, certificate_};
  const net::HttpClient http_;
};

}  // namespace test
