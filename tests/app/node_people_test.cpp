// Whatever happens to people while the line to their node fails at any moment, they are the same on both
// panels in the end, and each pays for exactly what he has used.
#include "app/node_people.h"

namespace {

using test::Deed;
using test::Step;

// To try many seeds, or some of them:
//   NODE_PEOPLE_SEEDS=300 build/debug/app_tests --gtest_filter='*PaysForWhatHeUses*'
//   NODE_PEOPLE_SEEDS=17-19 ...
// With NODE_PEOPLE_QUICK=1 it doesn't look for the shortest way to a fault.
class NodePeopleTest : public test::PeopleTest {
 protected:
  void expectNoComplaints(std::span<const std::vector<Step>> sequences) {
    for (const std::vector<Step>& steps : sequences) {
      const auto complaints = complaintsAfter(steps);
      EXPECT_TRUE(complaints.empty()) << storyWith(complaints);
    }
  }

  // Leaves out what doesn't matter for the complaints, as long as there is time.
  std::vector<Step> shorten(std::vector<Step> steps, std::chrono::steady_clock::time_point until) {
    for (std::size_t part = steps.size() / 2; part > 0; part /= 2)
      for (std::size_t from = 0; from < steps.size();) {
        if (std::chrono::steady_clock::now() > until) return steps;
        std::vector<Step> rest = steps;
        const auto begin = rest.begin() + static_cast<std::ptrdiff_t>(from);
        rest.erase(begin, begin + static_cast<std::ptrdiff_t>(std::min(part, steps.size() - from)));
        if (complaintsAfter(rest).empty()) from += part;
        else steps = std::move(rest);
      }
    return steps;
  }
};

TEST_P(NodePeopleTest, EverybodyStaysHimselfAndPaysForWhatHeUses) {
  const char* wanted = std::getenv("NODE_PEOPLE_SEEDS");
  int first = 1, last = 8;
  if (wanted && std::sscanf(wanted, "%d-%d", &first, &last) == 1) last = std::exchange(first, 1);
  for (int seed = first; seed <= last; ++seed) {
    const auto steps = test::DrawLife(static_cast<unsigned>(seed), 30);
    const auto complaints = complaintsAfter(steps);
    if (complaints.empty()) continue;
    ADD_FAILURE() << "seed " << seed << ":" << storyWith(complaints);  // it may never fail again
    if (std::getenv("NODE_PEOPLE_QUICK")) continue;
    const auto shortest = shorten(steps, std::chrono::steady_clock::now() + std::chrono::seconds(60));
    const auto again = complaintsAfter(shortest);
    if (!again.empty())
      ADD_FAILURE() << "seed " << seed << ", without what doesn't matter:" << storyWith(again);
  }
}

TEST_P(NodePeopleTest, NobodyIsTakenForWhoeverHadHisNameOnTheNode) {
  constexpr unsigned here = 1, far = 2, farther = 4, formerName = 1 << 8, secondFormerName = 3 << 8;
  const std::vector<Step> sequences[] = {
      // the other was renamed and deleted before the node had heard of him
      {{Deed::CutOff},
       {Deed::Add, 0, farther},
       {Deed::Rename},
       {Deed::Delete},
       {Deed::AddThere, 0, farther | secondFormerName}},
      // he has left the node a moment ago, and has yet to pay
      {{Deed::Add, 0, farther},
       {Deed::UseThere},
       {Deed::Detach, 0, 2},
       {Deed::Rename},
       {Deed::Add, 0, far | farther | formerName}},
      // he has left the node, which still has his name
      {{Deed::Add, 0, here | far},
       {Deed::Add, 0, far},
       {Deed::Detach, 0, 1},
       {Deed::Synchronize},
       {Deed::SwapNames, 0, 1},
       {Deed::NewKeys, 1},
       {Deed::Synchronize}},
  };
  expectNoComplaints(sequences);
}

TEST_P(NodePeopleTest, NobodyIsSplitByAPushThatReachesTheNodeAfterHisNewName) {
  constexpr unsigned here = 1, far = 2, farther = 4;
  const Step add{Deed::Add, 0, far | farther}, next{Deed::Synchronize}, rename{Deed::Rename},
      use{Deed::UseThere};
  const std::vector<Step> sequences[] = {
      {add, rename, {Deed::PushLate, 0, 1}, use},
      {add, next, use, rename, {Deed::PushLate, 0, 2}, use, next, use, rename},
      {add, next, rename, {Deed::PushLate, 0, 1}, {Deed::SetLimit, 0, 1}, rename},
      {{Deed::Add, 0, here | far | farther}, next, rename, {Deed::PushLate, 0, 1}, {Deed::Delete}},
  };
  expectNoComplaints(sequences);
}

TEST_P(NodePeopleTest, WhatANodeHasGotFromHereIsNoDecisionOfItsOwn) {
  constexpr unsigned here = 1, far = 2, farther = 4;
  const std::vector<Step> sequences[] = {
      // the line fails before the node has reported the first quota
      {{Deed::Add, 0, far},
       {Deed::Synchronize},
       {Deed::SetQuota, 0, 1},
       {Deed::CutOff},
       {Deed::SetQuota, 0, 2},
       {Deed::SetLimitThere}},
      // the node has got the first quota with one inbound, and has refused the other for that
      {{Deed::Add, 0, here | far | farther},
       {Deed::Restart, 0, 1},
       {Deed::SetQuota, 0, 1},
       {Deed::AddThere, 0, far},
       {Deed::Synchronize},
       {Deed::CutOff},
       {Deed::Detach, 1, 1},
       {Deed::EnlargeSome, 1},
       {Deed::SetLimitThere, 0, 1},
       {Deed::AddThere, 0, farther}},
  };
  expectNoComplaints(sequences);
}

TEST_P(NodePeopleTest, WhoLeavesANodeThatMayLackAnEarlierChangeStaysAway) {
  constexpr unsigned far = 2, farther = 4, everybody = 255;
  const Step add{Deed::Add, 0, far | farther}, cut{Deed::CutOff}, next{Deed::Synchronize},
      leave{Deed::Detach, 0, 1};
  const std::vector<Step> sequences[] = {
      {cut, add, {Deed::LoseAnswers}, next, {Deed::SetLimit}, leave},
      {cut, add, {Deed::LoseAnswers}, next, {Deed::SetLimit}, cut, next, leave},
      {cut, add, {Deed::LoseAnswers}, next, cut, next, leave},
      {cut, add, {Deed::LoseAnswers}, next, {Deed::SetLimit}, cut, next, {Deed::DetachSome, everybody, 1}},
  };
  expectNoComplaints(sequences);
}

TEST_P(NodePeopleTest, WhatWasDecidedOnANodeStaysWithWhoeverLeavesItAtOnce) {
  constexpr unsigned here = 1, far = 2, everybody = 255;
  const Step add{Deed::Add, 0, here | far}, addFar{Deed::Add, 0, far}, next{Deed::Synchronize},
      leave{Deed::Detach, 0, 1};
  const std::vector<Step> sequences[] = {
      {add, next, {Deed::SwitchThere}, leave},
      {add, next, {Deed::RenameThere}, leave},
      {add, next, {Deed::SetQuotaThere, 0, 1}, {Deed::DetachSome, everybody, 1}},
      {addFar, next, {Deed::ProlongThere, 0, 1}, leave},
      {addFar, next, {Deed::RenameThere}, leave},
      {add, next, {Deed::CutOff}, {Deed::SwitchThere}, {Deed::SetLimitThere}, leave, {Deed::SetQuota, 0, 1}},
      {add, next, {Deed::SetLimitThere}, {Deed::LoseAnswers}, leave},
      // the node has refused the quota, as it has a later form
      {addFar, next, {Deed::SetTelegramThere}, {Deed::SetQuota, 0, 1}, leave},
  };
  expectNoComplaints(sequences);
}

// The line is down, and the operators of both panels work on.
TEST_P(NodePeopleTest, NewKeysFromANodeReachAllInboundsOfWhoeverJoinsOthersMeanwhile) {
  constexpr unsigned far = 2, farther = 4;
  const Step next{Deed::Synchronize}, cut{Deed::CutOff}, joinHere{Deed::Attach};
  const std::vector<Step> sequences[] = {
      {{Deed::Add, 0, far}, next, cut, {Deed::AttachThere, 0, 2}, {Deed::NewKeysThere}, joinHere},
      {{Deed::Add, 0, farther}, next, cut, {Deed::AttachThere, 0, 1}, {Deed::NewKeysThere}, joinHere},
  };
  expectNoComplaints(sequences);
}

// The line is down, and the operators of both panels work on.
TEST_P(NodePeopleTest, WhoJoinsAnotherInboundOfANodeKeepsWhatWasDecidedOfHimSince) {
  constexpr unsigned here = 1, far = 2, farther = 4;
  const Step next{Deed::Synchronize}, cut{Deed::CutOff}, joinHere{Deed::Attach},
      joinFar{Deed::AttachThere, 0, 1}, joinFarther{Deed::AttachThere, 0, 2};
  const std::vector<Step> sequences[] = {
      {{Deed::Add, 0, far},
       next,
       cut,
       joinFarther,
       {Deed::NewKeys},
       {Deed::SetLimit},
       {Deed::SetQuota, 0, 1}},
      {{Deed::Add, 0, farther},
       next,
       cut,
       joinFar,
       {Deed::NewKeys},
       {Deed::SetLimit},
       {Deed::SetQuota, 0, 1}},
      {{Deed::Add, 0, farther}, next, cut, joinFar, {Deed::SetLimit}, {Deed::SetQuota, 0, 1}},
      {{Deed::Add, 0, here | far}, next, cut, joinFarther, {Deed::NewKeys}},
      {{Deed::Add, 0, here | farther}, next, cut, {Deed::NewKeys}, joinFar},
      {{Deed::Add, 0, here | farther}, next, cut, {Deed::NewKeys}, joinFar, {Deed::SetLimitThere}},
      {{Deed::Add, 0, far}, next, cut, joinFarther, {Deed::NewKeysThere}, joinHere},
      {{Deed::Add, 0, farther}, next, cut, joinFar, {Deed::NewKeysThere}, joinHere},
      {{Deed::Add, 0, here | far}, next, cut, joinFarther, {Deed::NewKeysThere}, {Deed::SetLimit}},
      {{Deed::Add, 0, here | farther}, next, cut, joinFar, {Deed::NewKeysThere}, {Deed::SetLimit}},
  };
  expectNoComplaints(sequences);
}

TEST_P(NodePeopleTest, WhoHasAnotherNameThereStaysOnePersonIfHeJoinsAnotherInbound) {
  constexpr unsigned here = 1, far = 2, farther = 4, isRenewed = 16;
  const std::vector<Step> sequences[] = {
      {{Deed::Add, 0, far}, {Deed::Synchronize}, {Deed::RenameThere}, {Deed::Attach, 0, 2}},
      // the node refuses one of the new names, as it has a later value of him
      {{Deed::Add, 0, here | farther | isRenewed},
       {Deed::Add, 0, far | farther},
       {Deed::Synchronize},
       {Deed::SetTelegramThere},
       {Deed::SwapNames, 1, 0},
       {Deed::Attach, 0, 1}},
  };
  expectNoComplaints(sequences);
}

TEST_P(NodePeopleTest, WhoseCountersAreSetToZeroIsServedByTheNodeAgain) {
  constexpr unsigned here = 1, far = 2, oneByte = 4;
  const std::vector<Step> sequences[] = {
      {{Deed::Add, 0, far},
       {Deed::SetQuota, 0, oneByte},
       {Deed::UseThere},
       {Deed::Synchronize},
       {Deed::ClearCounters}},
      {{Deed::Add, 0, here | far},
       {Deed::SetQuota, 0, oneByte},
       {Deed::UseHere},
       {Deed::KeepCopy},
       {Deed::ClearCounters}},
  };
  expectNoComplaints(sequences);
}

TEST_ON_BOTH_ENGINES(NodePeopleTest);

}  // namespace
