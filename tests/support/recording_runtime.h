// A runtime::Router whose runtimes only record their calls:
//
//   test::RecordingRouter router;
//   ... EXPECT_THAT(router.Calls(), ElementsAre("local: RemoveAccount web ann", "node 3: DeleteClient ann"));
//
// `Answer` supplies the result of each call. It may block, and several threads may call it at once.
#pragma once

#include <map>
#include <mutex>

#include "core/api/client.h"
#include "runtime/runtime.h"

namespace test {

// Turns the calls that reach a runtime into lines of text and lets the test choose their results.
// RuntimeFor makes a new Recorder each time, which holds just a name and a reference to the
// router, so all of them write to one list and the router must outlive them. Each call goes
// through the router's note(), which records it first and then asks Answer. The mutex guards only
// the list, so set Answer and IsReachable before other threads make calls.
class RecordingRouter : public runtime::Router {
 public:
  std::function<Result<void>(const std::string& call)> Answer = [](const auto&) { return Result<void>(); };
  std::function<bool(std::int64_t nodeId)> IsReachable = [](auto) { return true; };

  // Returns the calls recorded since the last time.
  std::vector<std::string> Calls() {
    const std::lock_guard lock(mutex_);
    return std::exchange(calls_, {});
  }

  Result<std::shared_ptr<runtime::Runtime>> RuntimeFor(std::optional<std::int64_t> nodeId) override {
    return std::make_shared<Recorder>(*this, nodeId ? fmt::format("node {}", *nodeId) : "local");
  }
  Result<runtime::PushPlan> NodePushPlan(const Inbound& inbound) override {
    // A node out of reach gets no Target, only the mark that it is dirty. An inbound without a
    // NodeID is local, and IsReachable is not asked.
    if (inbound.NodeID && !IsReachable(*inbound.NodeID)) return runtime::PushPlan{.MarkDirty = true};
    // NodeID 3 gives the runtime "node 3" and marks it dirty; no NodeID gives "local" and no mark.
    return runtime::PushPlan{.Target = TRY(RuntimeFor(inbound.NodeID)),
                             .MarkDirty = inbound.NodeID.has_value()};
  }
  void ApplyLocalServer(std::int64_t inboundId) override {
    (void)note(fmt::format("local: ApplyLocalServer {}", inboundId));
  }

 private:
  Result<void> note(std::string call) {
    {
      // The lock ends before Answer runs. Answer may block, and it may call Calls(), which would
      // deadlock if the mutex were still held.
      const std::lock_guard lock(mutex_);
      calls_.push_back(call);
    }
    return Answer(call);
  }

  class Recorder : public runtime::Runtime {
   public:
    Recorder(RecordingRouter& router, std::string name) : router_(router), name_(std::move(name)) {}

    std::string Name() const override { return name_; }
    Result<void> AddInbound(const Context&, const Inbound& inbound) override {
      return note("AddInbound", inbound);
    }
    Result<void> DelInbound(const Context&, const Inbound& inbound) override {
      return note("DelInbound", inbound);
    }
    // Only the second inbound is recorded, so a changed tag appears as the new one.
    Result<void> UpdateInbound(const Context&, const Inbound&, const Inbound& inbound) override {
      return note("UpdateInbound", inbound);
    }
    // Returns one result for each change, in the same order. A change from "ann" to an account
    // with the email "bob" records "RemoveAccount web ann" and then "AddAccount web bob".
    std::vector<Result<void>> ChangeAccounts(const Context&, const Inbound& inbound,
                                             const std::vector<core::AccountChange>& changes) override {
      std::vector<Result<void>> done;
      for (const auto& [gone, next] : changes) {
        // Starts as a success, which stays if there is nothing to remove or add. The reference
        // holds for this pass only, since the next emplace_back may move the elements.
        Result<void>& result = done.emplace_back();
        if (!gone.empty()) result = note("RemoveAccount", inbound, gone);
        // A user who was missing already does not stop the addition, whose result then replaces
        // that error. After another error nothing is added, and the error stays.
        if (next && (result || core::IsMissingUserErr(result.error())))
          result = note("AddAccount", inbound, FindText(*next, "email"));
      }
      return done;
    }
    Result<void> AddClient(const Context&, const Inbound& inbound, const Client& client) override {
      return note("AddClient", inbound, client.Email);
    }
    Result<void> UpdateClient(const Context&, const Inbound& inbound, const Client& before,
                              const Client& client) override {
      // An unchanged email appears once, as in "UpdateClient web ann", and a new one follows the
      // old: "UpdateClient web ann bob".
      const std::string& old = before.Email;
      return note("UpdateClient", inbound, old == client.Email ? old : old + " " + client.Email);
    }
    Result<void> DetachClient(const Context&, const Inbound& inbound, const Client& client) override {
      return note("DetachClient", inbound, client.Email);
    }
    Result<void> DeleteClient(const Context&, const Client& client) override {
      return router_.note(fmt::format("{}: DeleteClient {}", name_, client.Email));
    }
    Result<std::vector<std::string>> ResetClientTraffics(const Context&,
                                                         const std::vector<std::string>& emails,
                                                         const std::string&) override {
      // One email is named, other numbers are only counted: "3 clients", or "0 clients" for an
      // empty list.
      const std::string whom = emails.size() == 1 ? emails[0] : fmt::format("{} clients", emails.size());
      const auto done = router_.note(fmt::format("{}: ResetClientTraffics of {}", name_, whom));
      // Here MissingOnNode is no failure: the call succeeds and returns all the emails it was
      // given. Other errors go to the caller, and a success returns an empty list.
      if (!done && done.error().Is(runtime::MissingOnNode)) return emails;
      TRY(done);
      return std::vector<std::string>();
    }
    Result<void> ResetInboundTraffic(const Context&, const Inbound& inbound) override {
      return note("ResetInboundTraffic", inbound);
    }
    Result<void> ResetAllTraffics(const Context&) override {
      return router_.note(name_ + ": ResetAllTraffics");
    }
    void AdvancePushedInbound(const Inbound&, const Inbound& inbound) override {
      (void)note("AdvancePushedInbound", inbound);
    }

   private:
    // Makes lines such as "node 3: AddClient web ann". Without an email the last space is left out
    // too, so that tests can compare whole lines.
    Result<void> note(const char* call, const Inbound& inbound, std::string_view email = {}) {
      return router_.note(
          fmt::format("{}: {} {}{}{}", name_, call, inbound.Tag, email.empty() ? "" : " ", email));
    }

    RecordingRouter& router_;
    const std::string name_;
  };

  std::mutex mutex_;
  std::vector<std::string> calls_;
};

}  // namespace test
