// A node panel on loopback that answers as the test says:
//
//   test::SmallNode node;
//   node.Succeed("GET /panel/api/inbounds/list", R"([{"id": 7, "tag": "web"}])");
//   ... EXPECT_THAT(node.Calls(), ElementsAre("GET /panel/api/inbounds/list"));
//
// Such an answer holds for all queries of the path. Other calls succeed without an "obj". For roads that need
// a real panel, see app/panel_fixture.h.
#pragma once

#include <map>

#include "model/node.h"
#include "support/small_server.h"

namespace test {

class SmallNode {
 public:
  // Returns the whole HTTP response to a request of which it gets head and body. May block.
  using Answer = std::function<std::string(const std::string& request)>;

  explicit SmallNode(std::optional<net::KeyPair> tls = {});

  // The node as its master stores it.
  Node Record() const;

  void Succeed(const std::string& call, const std::string& obj);
  void Refuse(const std::string& call, const std::string& message);
  void Do(const std::string& call, Answer answer);

  // Returns the calls since the last time.
  std::vector<std::string> Calls();

  // Head and body, as they were sent.
  std::string LastRequest() const;

 private:
  void serve(Peer& peer);

  const bool hasTls_;
  mutable std::mutex mutex_;
  std::map<std::string, Answer> answers_;
  std::vector<std::string> calls_;
  std::string lastRequest_;
  SmallServer server_;
};

}  // namespace test
