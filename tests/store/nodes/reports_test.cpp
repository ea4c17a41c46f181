/*
 * Checks what is remembered about the names under which a node knows clients. A push addresses
 * clients by email, so one that the node still holds for somebody else would change the wrong
 * client. MayHitOthers compares the names in a push with the copy in NodeClientTraffic, and
 * NoteClientsOfNode adds to that copy what a push has just done.
 */
#include "store/nodes/reports.h"

#include "store/clients_fixture.h"

namespace {

class ReportsTest : public test::ClientsTest {};

TEST_P(ReportsTest, ACallThatNamesClientsMayHitOthersUntilTheNodeHasTheirNewNames) {
  std::map<std::string, std::int64_t> ids;
  for (const char* email : {"ann", "bob", "eve"})
    ids[email] = db::Insert(Database(), ClientTraffic{.Email = email}).value();
  // The first name is the one on the node, the second the client's name here: ann and bob are
  // crossed, eve is the same on both sides.
  for (const auto& [there, email] : {std::pair("bob", "ann"), {"ann", "bob"}, {"eve", "eve"}})
    ASSERT_TRUE(
        db::Insert(Database(), NodeClientTraffic{.NodeId = 4, .Email = there, .ClientId = ids.at(email)}));
  const auto mayHitOthers = [&](const std::vector<store::PushedClient>& clients, std::int64_t node = 4) {
    return store::MayHitOthers(Database(), node, clients).value();
  };
  const store::PushedClient ann{.Email = "ann", .Before = "ann"}, bob{.Email = "bob", .Before = "bob"};
  EXPECT_TRUE(mayHitOthers({ann}));
  EXPECT_TRUE(mayHitOthers({ann, bob})) << "they have swapped their names";
  // Node 5 has no rows, so there is nobody there to confuse them with.
  EXPECT_FALSE(mayHitOthers({ann, bob}, 5));
  // Harmless together: eve has her own name there, and nobody on the node is known as "new".
  EXPECT_FALSE(mayHitOthers({{.Email = "eve", .Before = "eve"}, {.Email = "new"}}));
  // Her new name is her own there, but Before finds the client by "ann", which on the node is bob.
  EXPECT_TRUE(mayHitOthers({{.Email = "eve", .Before = "ann"}}));

  // Eve gets another name, and a newcomer hers, before the node has reported either.
  ids["new"] = db::Insert(Database(), ClientTraffic{.Email = "new"}).value();
  // The names move through "eva" so that two clients never share one. The push is noted while the
  // newcomer is called "eve"; then both get their old names back, and only the note still tells of
  // the mix-up.
  ASSERT_EQ(Write([&](store::Write& write) -> Result<void> {
              TRY(write.Execute("UPDATE client_traffics SET email = 'eva' WHERE email = 'eve'"));
              TRY(write.Execute("UPDATE client_traffics SET email = 'eve' WHERE email = 'new'"));
              TRY(store::NoteClientsOfNode(write, 4, 7, {{.Email = "eve", .IsNamed = true}}));
              TRY(write.Execute("UPDATE client_traffics SET email = 'new' WHERE email = 'eve'"));
              TRY(write.Execute("UPDATE client_traffics SET email = 'eve' WHERE email = 'eva'"));
              return {};
            }),
            "");
  EXPECT_TRUE(mayHitOthers({{.Email = "eve", .Before = "eve"}})) << "the newcomer still has it there";
  EXPECT_TRUE(store::UnclearEmails(Database(), 4).value().contains("eve"));
}

TEST_P(ReportsTest, WhatAPushDoesIsNotedBesideWhatEarlierOnesDid) {
  const std::int64_t ann = db::Insert(Database(), ClientTraffic{.Email = "ann"}).value();
  // Starts with a move already on record, "3" without a time, which the new notes must not
  // replace.
  ASSERT_TRUE(
      db::Insert(Database(), NodeClientTraffic{.NodeId = 4, .Email = "ann", .ClientId = ann, .Moved = "3"}));
  for (const std::int64_t inbound : {3, 7})
    EXPECT_EQ(Write([&](store::Write& write) {
                return store::NoteClientsOfNode(write, 4, inbound,
                                                {{.Email = "ann", .Before = "ann", .IsMoved = true}});
              }),
              "");
  const auto noted = db::First<NodeClientTraffic>(Database(), "WHERE node_id = ?", 4).value();
  // Entries are added at the end as inbound/time, even for an inbound that is listed already.
  EXPECT_EQ(noted.Moved, fmt::format("3,3/{0},7/{0}", Now));
}

TEST_ON_BOTH_ENGINES(ReportsTest);

}  // namespace
