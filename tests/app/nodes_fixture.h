// A master and its node, both whole panels. The node is reached over a wire that the test can disturb.
#pragma once

#include "app/panel_fixture.h"
#include "support/small_server.h"

namespace test {

// A TCP proxy before a panel.
class Wire {
 public:
  explicit Wire(std::uint16_t port);

  enum class State {
    Sound,
    CutOff,  // every connection is closed
    LosesAnswers,  // changes are made, but nobody hears of it
    HoldsChanges,  // until DeliverHeld, when their callers have given up long ago
  };
  std::atomic<State> Now = State::Sound;

  // Passes on that many more requests before the state becomes `next`.
  void FailAfter(int requests, State next);

  // Makes the changes that are held, in their order, and returns their calls.
  std::vector<std::string> DeliverHeld();
  bool HoldsAny();

  std::atomic<std::size_t> BytesPerSecond = 0;  // of the answers; 0 for no limit
  std::atomic<bool> HidesClock = false;  // of the panel, which then passes for right
  std::atomic<UnixMs> ShownTime = 0;  // what answers tell in place of a hidden clock; 0: nothing

  std::function<void()> Reported;  // runs when the panel has told its inbounds, before that is heard

  std::uint16_t Port() const { return server_.Port(); }

  // Returns the calls that change inbounds or clients since the last time.
  std::vector<std::string> Pushes();

 private:
  void serve(Peer& peer);
  State stateForNext();
  void send(Peer& peer, std::string_view answer) const;

  const std::uint16_t port_;
  std::mutex mutex_;
  std::vector<std::string> pushes_;
  std::vector<std::string> held_;  // whole requests
  std::optional<int> left_;  // requests until the line fails
  State next_ = State::Sound;
  SmallServer server_;
};

class NodePanelsTest : public PanelTest {
 protected:
  void SetUp() override;

  nodes::NodeMutationRequest request() const { return request(*node_, node_->Port); }
  static nodes::NodeMutationRequest request(const RunningPanel& node, std::uint16_t port);

  // Adds the node to the master and returns its id. It is online.
  std::int64_t connect() { return connect(request()); }
  std::int64_t connect(const nodes::NodeMutationRequest& request) { return connect(*master_, request); }
  static std::int64_t connect(const RunningPanel& master, const nodes::NodeMutationRequest& request);

  // Ends the panel and starts it anew on its database.
  static void restart(RunningPanel& panel);

  static std::string backUp(const RunningPanel& panel);

  // Restores the backup of a panel whose calls have this `authorization`. `query` stands behind the path.
  static void restoreOnThePage(RunningPanel& panel, const std::string& backup, std::string authorization,
                               const std::string& query = "");

  // Asks the node how it is.
  void probe(std::int64_t id) { probe(*master_, id); }
  static void probe(const RunningPanel& master, std::int64_t id);

  // Pushes what the node lacks, without asking it first for what has changed there. Returns what it refuses.
  std::string reconcile(std::int64_t id);

  // The master's own synchronization leaves the node alone until `step` returns. Until then, the node counts
  // as disabled.
  void undisturbed(std::int64_t id, const std::function<void()>& step);

  // A node that counts as away is first asked whether it still is.
  nodes::NodeSync::Outcome sync(std::int64_t id) { return sync(*master_, id); }
  static nodes::NodeSync::Outcome sync(const RunningPanel& master, std::int64_t id);

  std::int64_t addInbound(const RunningPanel& panel, const std::string& tag, std::int64_t port,
                          std::optional<std::int64_t> nodeId = {});

  // Fails the test unless the call succeeds.
  static void call(const RunningPanel& panel, const std::string& path, const json::object& body);

  // Returns the values of a query's only column on the node. Changes that wait for the end of the master's
  // own synchronization have been made there.
  std::vector<std::string> there(const std::string& sql);
  static std::vector<std::string> column(const RunningPanel& panel, const std::string& sql);

  wiring::Wings& master() { return master_->Panel->Wings; }
  wiring::Wings& node() { return node_->Panel->Wings; }

  RunningPanel* master_ = nullptr;
  RunningPanel* node_ = nullptr;
};

}  // namespace test
