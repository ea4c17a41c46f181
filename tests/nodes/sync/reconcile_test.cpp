/*
 * Checks which calls bring a node's inbounds into line with this panel's database. A test fills
 * the tables with add and see, tells the fake node how to answer, and lets reconcile run
 * ReconcileNode and return the changing calls in the order in which they were made. The database,
 * the fake's answers and remote_ last from one run to the next within a test. A second run
 * therefore shows what was remembered of the first, such as an update that needn't be sent again.
 */
#include "nodes/sync/reconcile.h"

#include <gmock/gmock.h>

#include "db/record.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/traffic/client.h"
#include "model/traffic/rows.h"
#include "store/nodes/seen.h"
#include "support/small_node.h"
#include "support/store_fixture.h"

namespace {

using testing::Contains;
using testing::ElementsAre;

// Serves both as the request that the fake answers and as the prefix by which reconcile leaves
// such calls out.
constexpr const char* listCall = "GET /panel/api/inbounds/list";

class ReconcileTest : public test::StoreTest {
 protected:
  // record_ has to be filled before remote_ is built from it. The callback looks up an inbound's
  // id on the node by its id here when it is called, so it follows what see writes later.
  void SetUp() override {
    StoreTest::SetUp();
    record_ = small_.Record();
    remote_.emplace(record_, transport_,
                    [this](std::int64_t inboundId) { return store::IdOnNode(Database(), inboundId); });
  }

  // A test gives an origin to an inbound that the node and this panel already share. Without one,
  // an inbound with the same tag on the node can count as the node's own, and the push is refused
  // instead of overwriting it.
  std::int64_t add(const std::string& tag, std::int64_t port, const std::string& origin = "") {
    return db::Insert(Database(), Inbound{.Enable = true,
                                          .Port = port,
                                          .Protocol = "vless",
                                          .Settings = {"{}"},
                                          .Tag = tag,
                                          .NodeID = record_.Id,
                                          .OriginNodeGuid = origin})
        .value();
  }

  // The node has had an inbound of this panel under this tag.
  void see(const std::string& tag, std::int64_t inboundId, std::int64_t idThere = 0,
           const std::string& tagHere = "") {
    // Without idThere the inbound is found by its tag. An inboundId that has no row, such as 99,
    // stands for an inbound that was deleted here.
    ASSERT_TRUE(Writer().Run([&](store::Write& write) {
      return store::SaveSeenInbounds(write, {{.NodeId = record_.Id,
                                              .InboundId = inboundId,
                                              .IdThere = idThere,
                                              .Tag = tag,
                                              .TagHere = tagHere}});
    }));
  }

  // Returns the calls that change the node.
  std::vector<std::string> reconcile(const std::string& error = "") {
    // The hold on the remote has to be taken first, as ReconcileNode is handed it.
    const runtime::Remote::Hold hold(*remote_, Context());
    // A refusal by the node doesn't make the run itself fail. The refusals are gathered in done_
    // and joined to one text, a line for each, which is compared with the expected error.
    done_ = nodes::ReconcileNode(hold, Context(), Database(), Writer(), *remote_, record_).value();
    const auto done = Combine(done_.Refusals);
    EXPECT_EQ(done ? "" : done.error().Text, error);
    std::vector<std::string> calls = small_.Calls();
    // How often the node is asked for its list is no matter of these tests.
    std::erase_if(calls, [](const std::string& call) { return call.starts_with(listCall); });
    // Shortens "POST /panel/api/inbounds/update/3" to "update/3". Calls about clients have another
    // path and stay whole.
    for (std::string& call : calls)
      if (const std::string_view prefix = "POST /panel/api/inbounds/"; call.starts_with(prefix))
        call.erase(0, prefix.size());
    return calls;
  }

  test::SmallNode small_;
  const net::HttpClient http_;
  const Codec codec_;
  // Must be declared after http_ and codec_, since members are initialised in the order of their
  // declaration and this one is made from both.
  const runtime::NodeTransport transport_{{.Http = http_, .Codec = codec_}};
  Node record_;
  // Optional because it can be built only when SetUp has the node's record.
  std::optional<runtime::Remote> remote_;
  // The outcome of the latest run, for tests that look at Pending or IsOvertaken.
  nodes::Reconciled done_;
};

// The prefix "n7-" is dropped to find "web" on the node. "gone" was seen there and has no row
// here, so it is deleted, and before the add, because "new" needs its port 2.
TEST_P(ReconcileTest, ComesToRest) {
  add("n7-web", 1);
  add("new", 2);
  see("gone", 99);
  small_.Succeed(listCall, R"([{"id":3,"tag":"web","port":1},{"id":4,"tag":"gone","port":2}])");
  EXPECT_THAT(reconcile(), ElementsAre("del/4", "update/3", "add")) << "the new one needs the port";
  small_.Succeed(listCall, R"([{"id":3,"tag":"web","port":1},{"id":5,"tag":"new","port":2}])");
  EXPECT_THAT(reconcile(), ElementsAre());
}

TEST_P(ReconcileTest, LeavesAloneWhatItDoesNotManage) {
  // None of the three has a row here. An inbound is deleted only if it is selected and was seen as
  // one of this panel's: "theirs" fails the first condition and "new" the second.
  small_.Succeed(listCall, R"([{"id":3,"tag":"theirs"},{"id":4,"tag":"ours"},{"id":5,"tag":"new"}])");
  record_.InboundSyncMode = "selected";
  record_.InboundTags = {"n7-ours", "new"};
  see("theirs", 1);
  see("ours", 2);
  EXPECT_THAT(reconcile(), ElementsAre("del/4")) << "one isn't selected any more, one was never here";
}

TEST_P(ReconcileTest, OneRefusalHoldsUpNoOther) {
  add("bad", 1);
  add("good", 2);
  small_.Succeed(listCall, R"([{"id":3,"tag":"bad"},{"id":4,"tag":"good"}])");
  small_.Refuse("POST /panel/api/inbounds/update/3", "no certificate");
  const std::string error = R"(reconcile inbound "bad": remote: no certificate)";
  EXPECT_THAT(reconcile(error), ElementsAre("update/3", "update/4"));
  // The update of "good" is remembered and not sent again, while the refused one is tried once
  // more.
  EXPECT_THAT(reconcile(error), ElementsAre("update/3"));
}

// The merge that follows must look at it, or what the node has by then would pass for a change there later.
TEST_P(ReconcileTest, AnInboundThatHasChangedOnTheNodeMeanwhileIsLeftToTheMergeAndIsNoRefusal) {
  add("changed", 1);
  add("good", 2);
  small_.Succeed(listCall, R"([{"id":3,"tag":"changed"},{"id":4,"tag":"good"}])");
  // A conflict status, unlike a refusal, gives no error.
  small_.Do("POST /panel/api/inbounds/update/3",
            [](const auto&) { return test::HttpAnswer("", "409 Conflict"); });
  EXPECT_THAT(reconcile(), ElementsAre("update/3", "update/4"));
  // The run reports that it was overtaken, and the inbound isn't among the pending ones, whose
  // state on the node a merge doesn't take over.
  EXPECT_TRUE(done_.IsOvertaken);
  EXPECT_THAT(done_.Pending, testing::IsEmpty());
}

// "other" is matched by its tag first. That leaves one inbound on port 443 for "was", which must
// be the one that the node now calls "is". The blank listen address counts as none.
TEST_P(ReconcileTest, FollowsAnInboundWhoseTagTheNodeChanged) {
  const std::int64_t moved = add("was", 443, "far-guid");
  add("other", 443, "far-guid");  // the same port over UDP
  small_.Succeed(listCall, R"([{"id":3,"tag":"is","port":443,"protocol":"vless","listen":" "},
                               {"id":4,"tag":"other","port":443,"protocol":"vless"}])");
  EXPECT_THAT(reconcile(), ElementsAre("update/3", "update/4"));
  EXPECT_THAT(reconcile(), ElementsAre());

  // A later change follows it too, and the tag stays the node's.
  see("is", moved, 3, "was");
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET port = 444 WHERE id = ?", moved));
  EXPECT_THAT(reconcile(), ElementsAre("update/3"));
  EXPECT_THAT(small_.LastRequest(), testing::HasSubstr("&tag=is&"));
  // With the row gone, what was seen is the one link left to id 3, and it must be enough to delete
  // it there.
  ASSERT_TRUE(Database().Execute("DELETE FROM inbounds WHERE id = ?", moved));
  EXPECT_THAT(reconcile(), ElementsAre("del/3"));
}

// Both "a" and "b" fit by port and protocol. Updating one could overwrite the wrong inbound, so
// the run reports the doubt and changes neither.
TEST_P(ReconcileTest, DeletesNoneOfTwoInboundsThatMayBeTheOne) {
  add("was", 443, "far-guid");
  small_.Succeed(listCall, R"([{"id":3,"tag":"a","port":443,"protocol":"vless"},
                               {"id":4,"tag":"b","port":443,"protocol":"vless"}])");
  EXPECT_THAT(reconcile(R"(reconcile inbound "was": ambiguous compatible remote inbounds)"), ElementsAre());
}

TEST_P(ReconcileTest, OverwritesNoInboundOfTheNodesOwnThatHasTheTagOfANewOne) {
  const std::string tag = "n7-in-443-tcp";
  const std::int64_t id = add(tag, 443);
  // The settings are JSON within a JSON string, hence the escaped quotes. The doubled braces are
  // how fmt writes single ones.
  const auto list = [&](const char* remark, const char* clients) {
    small_.Succeed(listCall, fmt::format(R"([{{"id":3,"tag":"in-443-tcp","port":443,"protocol":"vless",)"
                                         R"("remark":"{}","settings":"{{\"clients\":[{}]}}"}}])",
                                         remark, clients));
  };
  const std::string error =
      R"(reconcile inbound "n7-in-443-tcp": the node has an inbound of its own with this tag)";
  // A remark that differs from the one here marks the inbound as the node's own. Its id goes to
  // Pending, so that the merge doesn't take it for a pushed one.
  list("theirs", R"({\"email\":\"ann\"})");
  EXPECT_THAT(reconcile(error), ElementsAre());
  EXPECT_TRUE(done_.Pending.contains(id));

  // It came from here if the answer to its push got lost, or if it was in step before.
  list("", R"({\"email\":\"ann\"})");
  EXPECT_THAT(reconcile(), ElementsAre("update/3"));
  list("theirs", R"({\"email\":\"ann\"})");
  // The run before has sent the inbound with port 443, so the new port is what gives this one
  // something to push. The foreign remark no longer matters now.
  ASSERT_TRUE(
      Database().Execute("UPDATE inbounds SET port = 444, origin_node_guid = 'far' WHERE id = ?", id));
  EXPECT_THAT(reconcile(), ElementsAre("update/3"));
}

TEST_P(ReconcileTest, AnInboundThatCouldNotBePushedTakesNoOtherWithItWhenItIsDeleted) {
  add("web", 1);
  small_.Succeed(listCall, R"([{"id":3,"tag":"web","port":2,"protocol":"vless",
                                "settings":"{\"clients\":[{\"email\":\"x\"}]}"}])");
  const std::string error = R"(reconcile inbound "web": the node has an inbound of its own with this tag)";
  EXPECT_THAT(reconcile(error), ElementsAre());
  // The refused push must not leave a record that "web" on the node is this panel's, or this
  // deletion would reach the node's own inbound.
  ASSERT_TRUE(Database().Execute("DELETE FROM inbounds"));
  EXPECT_THAT(reconcile(), ElementsAre());

  see("web", add("web", 2, "far-guid"));  // the merge has taken it over
  EXPECT_THAT(reconcile(), ElementsAre("update/3"));
  ASSERT_TRUE(Database().Execute("DELETE FROM inbounds"));
  EXPECT_THAT(reconcile(), ElementsAre("del/3"));
}

// The first run deletes before it adds or updates, and neither refusal stops the rest. By the
// second run the node has dropped "good" and has a "new" one. "good" was seen there before, so its
// absence is the node's deletion and it isn't added again. "new" was never seen as ours, so it
// stays.
TEST_P(ReconcileTest, LeavesAloneWhatTheNodeHasAddedAndDeletedMeanwhile) {
  add("bad", 1);
  see("good", add("good", 2, "far-guid"));
  see("stuck", 98);
  see("gone", 99);
  small_.Succeed(listCall, R"([{"id":4,"tag":"good"},{"id":5,"tag":"stuck"},{"id":6,"tag":"gone"}])");
  small_.Refuse("POST /panel/api/inbounds/add", "port in use");
  small_.Refuse("POST /panel/api/inbounds/del/5", "busy");
  const std::string error =
      "reconcile delete \"stuck\": remote: busy\nreconcile inbound \"bad\": remote: port in use";
  EXPECT_THAT(reconcile(error), ElementsAre("del/5", "del/6", "add", "update/4"));

  small_.Succeed(listCall, R"([{"id":5,"tag":"stuck"},{"id":7,"tag":"new"}])");
  EXPECT_THAT(reconcile(error), ElementsAre("del/5", "add"));
}

TEST_P(ReconcileTest, ANodeThatHasLostItsInboundsGetsThemBackEvenIfThatTakesSeveralAttempts) {
  see("web", add("web", 1, "far-guid"));
  see("off", add("off", 2, "far-guid"));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET enable = ? WHERE tag = 'off'", false));
  // An inbound of the node's own shows that it hasn't lost everything, so a missing "web" counts
  // as deleted there.
  const char* others = R"([{"id":9,"tag":"own"}])";
  small_.Succeed(listCall, others);
  EXPECT_THAT(reconcile(), ElementsAre("add")) << "one was deleted there, one may be missing as it is off";

  small_.Refuse("POST /panel/api/inbounds/add", "busy");
  const std::string error =
      "reconcile inbound \"web\": remote: busy\nreconcile inbound \"off\": remote: busy";
  // An empty list means a loss, so both inbounds are to be added again.
  small_.Succeed(listCall, "[]");
  EXPECT_THAT(reconcile(error), ElementsAre("add", "add"));
  // The node lists something again, yet both are still tried. That they are to be given back must
  // outlast the refusals, or "web" would now pass for deleted on the node.
  small_.Succeed(listCall, others);
  EXPECT_THAT(reconcile(error), ElementsAre("add", "add"));
}

// The update of id 3 is refused, and no deletion or add follows in its place. The node keeps its
// inbound on port 443, and the other move, from 80 to 81, still goes through.
TEST_P(ReconcileTest, AnInboundWhoseNewPortIsRefusedStaysOnTheOldOne) {
  see("in-443-tcp", add("n7-in-444-tcp", 444, "far-guid"));
  see("in-80-tcp", add("n7-in-81-tcp", 81, "far-guid"));
  small_.Succeed(listCall, R"([{"id":3,"tag":"in-443-tcp","port":443,"protocol":"vless"},
                               {"id":4,"tag":"in-80-tcp","port":80,"protocol":"vless"}])");
  small_.Refuse("POST /panel/api/inbounds/update/3", "port in use");
  EXPECT_THAT(reconcile(R"(reconcile inbound "n7-in-444-tcp": remote: port in use)"),
              ElementsAre("update/3", "update/4"));
}

// The order follows from who frees a place for whom. Deleting 3 frees port 1 for 4, and 6 moves on
// to port 7. Only then can the new inbound have port 2, which 4 has left, and 5 have port 6, which
// 6 has left.
TEST_P(ReconcileTest, InboundsThatTakeOverThePortsOfOthersAreNotMixedUp) {
  see("in-1-tcp", 99, 3);  // deleted here
  see("in-2-tcp", add("n7-in-1-tcp", 1, "far-guid"), 4);
  add("n7-in-2-tcp", 2);  // new
  see("in-5-tcp", add("n7-in-6-tcp", 6, "far-guid"), 5);
  see("in-6-tcp", add("n7-in-7-tcp", 7, "far-guid"), 6);
  small_.Succeed(listCall, R"([{"id":3,"tag":"in-1-tcp","port":1,"protocol":"vless"},
                               {"id":4,"tag":"in-2-tcp","port":2,"protocol":"vless"},
                               {"id":5,"tag":"in-5-tcp","port":5,"protocol":"vless"},
                               {"id":6,"tag":"in-6-tcp","port":6,"protocol":"vless"}])");
  // Changes the list in the middle of the run. The add must go by this newer list, since in the
  // first one id 4 still has the new inbound's tag and port.
  const auto gone = [&](const std::string&) {
    small_.Succeed(listCall, R"([{"id":5,"tag":"in-5-tcp","port":5}])");
    return test::HttpAnswer(R"({"success":true})");
  };
  small_.Do("POST /panel/api/inbounds/update/6", gone);  // nothing has the new one's tag by now
  EXPECT_THAT(reconcile(), ElementsAre("del/3", "update/4", "update/6", "add", "update/5"));

  // Those that have swapped their ports become each other.
  ASSERT_TRUE(Database().Execute("DELETE FROM inbounds"));
  // Each wants the tag and port that the other holds, so neither can move first. Row "b" therefore
  // goes to id 2, which is already "b" on port 2, and row "a" to id 1.
  see("a", add("b", 2, "far-guid"), 1);
  see("b", add("a", 1, "far-guid"), 2);
  small_.Succeed(listCall, R"([{"id":1,"tag":"a","port":1},{"id":2,"tag":"b","port":2}])");
  EXPECT_THAT(reconcile(), ElementsAre("update/2", "update/1"));
}

TEST_P(ReconcileTest, WhoeverGetsTheEmailOfAnotherDoesNotInheritItsTraffic) {
  const std::int64_t web = add("web", 443, "far-guid");
  see("web", web, 3);
  // entries become the clients in the settings here, and rows the traffic rows that the node
  // lists.
  json::array entries, rows;
  // Who has had an email on the node has this one here now, or "" if he was deleted.
  const auto know = [&](std::int64_t rowThere, const char* before, const std::string& now) {
    const std::int64_t id = db::Insert(Database(), ClientTraffic{.Email = now}).value();
    // The row is inserted just to get an id and then deleted, which leaves the node's traffic row
    // pointing at a client who is gone.
    if (now.empty()) (void)Database().Execute("DELETE FROM client_traffics WHERE id = ?", id);
    ASSERT_TRUE(db::Insert(
        Database(),
        NodeClientTraffic{.NodeId = record_.Id, .Email = before, .ClientId = id, .RowId = rowThere}));
    rows.push_back(json::object{{"id", rowThere}, {"email", before}});
  };
  const auto attach = [&](const std::string& email) {
    entries.push_back(json::object{{"email", email}, {"enable", true}});
    const std::int64_t id = db::Insert(Database(), ClientRecord{.Email = email}).value();
    ASSERT_TRUE(db::Insert(Database(), ClientInbound{.ClientId = id, .InboundId = web}));
  };
  know(1, "ann", "anna");
  know(2, "bob", "");
  know(3, "kim", "tom");
  know(4, "tom", "kim");
  know(5, "eve", "");
  for (const char* email : {"anna", "ann", "bob", "tom", "kim"}) attach(email);
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ?",
                                 WrittenJson(json::object{{"clients", entries}})));
  small_.Succeed(listCall, WrittenJson(json::array{json::object{
                               {"id", 3}, {"tag", "web"}, {"port", 443}, {"clientStats", rows}}}));
  const auto update = [](const std::string& email) {
    // The dot stands for the question mark of the query, which is a special character in a regular
    // expression.
    return testing::MatchesRegex("POST /panel/api/clients/update/" + email + ".inboundIds=3");
  };
  // The old bob is deleted so that the new one starts afresh, and the old ann is renamed to free
  // her email. kim and tom swap by way of a spare name: kim becomes "tom-" with a suffix, tom
  // becomes kim, and the spare one becomes tom.
  EXPECT_THAT(reconcile(), ElementsAre("POST /panel/api/clients/del/bob", update("ann"), update("kim"),
                                       update("tom"), update("tom-[a-z0-9]*")))
      << "nobody has the email of eve, and the inbound waits for what the node reports next";
}

TEST_P(ReconcileTest, WhoeverGetsHisFormerEmailBackMeanwhileIsNotDeletedForHavingIt) {
  const std::int64_t web = add("web", 443, "far-guid");
  see("web", web, 3);
  const std::int64_t row = db::Insert(Database(), ClientTraffic{.Email = "ann"}).value();
  const std::int64_t client = db::Insert(Database(), ClientRecord{.Email = "ann"}).value();
  ASSERT_TRUE(db::Insert(Database(), ClientInbound{.ClientId = client, .InboundId = web}));
  ASSERT_TRUE(db::Insert(
      Database(), NodeClientTraffic{.NodeId = record_.Id, .Email = "ann", .ClientId = row, .RowId = 1}));
  small_.Succeed(
      listCall,
      R"([{"id":3,"tag":"web","port":443,"protocol":"vless","clientStats":[{"id":1,"email":"ann"}]}])");
  // The email stands in three tables, and one transaction changes them together, so that a run
  // can't read a half-done renaming.
  const auto rename = [&](const std::string& email) {
    return Database().Transaction([&](db::Handle& handle) -> Result<void> {
      TRY(handle.Execute("UPDATE clients SET email = ?", email));
      TRY(handle.Execute("UPDATE client_traffics SET email = ?", email));
      return handle.Execute("UPDATE inbounds SET settings = ?",
                            fmt::format(R"({{"clients":[{{"email":"{}"}}]}})", email));
    });
  };
  // The client is anna when the run starts and gets ann back just before the given statement.
  // Going through the statements one by one tries each moment at which a decision to delete ann
  // could have become outdated.
  for (int statement = 0;; ++statement) {
    ASSERT_TRUE(rename("anna"));
    Before(statement, [&] { return rename("ann"); });
    EXPECT_THAT(reconcile(), testing::Not(Contains("POST /panel/api/clients/del/ann")))
        << "renamed before statement " << statement;
    // The loop has no bound of its own and ends here, so the test needn't know how many statements
    // a run makes.
    if (!FailNoMore()) return;
  }
}

// No merge has recorded the inbound as seen, so the push itself must leave enough behind to know
// it again. Otherwise it would pass for the node's own and stay there.
TEST_P(ReconcileTest, AnInboundThatIsDeletedBeforeItWasSeenOnTheNodeIsDeletedThereToo) {
  add("web", 443);
  small_.Succeed(listCall, "[]");
  EXPECT_THAT(reconcile(), ElementsAre("add"));
  ASSERT_TRUE(Database().Execute("DELETE FROM inbounds"));
  small_.Succeed(listCall, R"([{"id":3,"tag":"web","port":443,"protocol":"vless"}])");
  EXPECT_THAT(reconcile(), ElementsAre("del/3"));
}

TEST_ON_BOTH_ENGINES(ReconcileTest);

}  // namespace
