/*
 * Talks to the running core by gRPC: each operation fills a protobuf request and sends it through
 * call, and those that need the answer's content have ask parse it. All calls share the flag
 * isSilent_. Once a call has timed out, call refuses the following ones without contacting the
 * core, so that a hanging core doesn't cost every caller the full timeout. Only Answers clears the
 * flag, also when WaitUntilReady calls it. The predicates at the end classify errors by the core's
 * wording, as it has no finer codes here.
 */
#include "core/api/client.h"

#include <atomic>

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/api/accounts.h"
#include "core/api/grpc.h"
#include "net/address_guard.h"
#include "xray/handler_service.pb.h"
#include "xray/routing_service.pb.h"
#include "xray/stats_service.pb.h"

namespace core {
namespace {

namespace handler = xray::app::proxyman::command;
namespace router = xray::app::router::command;
namespace stats = xray::app::stats::command;
using namespace std::chrono_literals;
using std::chrono::milliseconds;

// Each prefix begins and ends with a slash, since call merely appends the method:
// "/xray.app.stats.command.StatsService/" and "QueryStats" give the path of the gRPC call.
constexpr std::string_view handlerService = "/xray.app.proxyman.command.HandlerService/";
constexpr std::string_view routingService = "/xray.app.router.command.RoutingService/";
constexpr std::string_view statsService = "/xray.app.stats.command.StatsService/";

constexpr auto betweenAttempts = 20ms;  // to reach a core that is about to listen

void packInto(xray::common::serial::TypedMessage* message, const Built& built) {
  message->set_type(built.Type);
  message->set_value(built.Bytes);
}

// The core tells an AddUserOperation from a RemoveUserOperation by this type name, as both travel
// in the same field of the request.
template <class Operation>
Built toBuilt(const Operation& operation) {
  return {operation.GetTypeName(), operation.SerializeAsString()};
}

class GrpcApi final : public CoreApi {
 public:
  explicit GrpcApi(std::int64_t port)
      : client_(static_cast<std::uint16_t>(port), fmt::format("{}GetBalancerInfo", routingService)) {}

  // Tries at least once, even if `time` is 0. A refused connection is tried again after 20 ms, but
  // a timeout ends the wait, because that attempt was already given all the time left. Every
  // failure leaves isSilent_ set, so later calls fail at once until Answers succeeds in reaching
  // the core or finds the connection refused.
  bool WaitUntilReady(milliseconds time) override {
    const Context end = Context().WithTimeout(time);
    while (!Answers(std::max(end.Remaining(), milliseconds(1))))
      if (isSilent_ || !end.Sleep(betweenAttempts)) return !(isSilent_ = true);
    return true;
  }

  // Any answer will do, also that there is no such balancer.
  bool Answers(milliseconds patience) override {
    // Asks client_ directly, because call would refuse while isSilent_ is set, and the flag could
    // then never be cleared.
    const auto answer = client_.Ask(patience);
    // Written on each probe, so this both sets and clears the flag. A refused connection clears it
    // as well: later calls then go out and report that error themselves.
    isSilent_ = !answer && answer.error().Is(Unanswered);
    return answer || !(isSilent_ || answer.error().Is(Unavailable));
  }

  Result<void> AddInbound(const Built& inbound) override {
    handler::AddInboundRequest request;
    // Only the bytes are used here, not Type: the request has a field of the inbound's own message
    // type, so they are parsed into it. Bytes that don't parse fail before anything is sent.
    if (!request.mutable_inbound()->ParseFromString(inbound.Bytes)) return Fail("not an inbound");
    return call(handlerService, "AddInbound", request, 10s);
  }

  Result<void> DelInbound(const std::string& tag) override {
    handler::RemoveInboundRequest request;
    request.set_tag(tag);
    return call(handlerService, "RemoveInbound", request, 10s);
  }

  Result<void> AddOutbound(const Built& outbound) override {
    handler::AddOutboundRequest request;
    if (!request.mutable_outbound()->ParseFromString(outbound.Bytes)) return Fail("not an outbound");
    return call(handlerService, "AddOutbound", request, 10s);
  }

  Result<void> DelOutbound(const std::string& tag) override {
    handler::RemoveOutboundRequest request;
    request.set_tag(tag);
    return call(handlerService, "RemoveOutbound", request, 10s);
  }

  Result<void> AddRules(const Built& routing) override {
    router::AddRuleRequest request;
    packInto(request.mutable_config(), routing);
    // Without this the core would replace its present rules and balancers by the new ones.
    request.set_shouldappend(true);
    return call(routingService, "AddRule", request, 2min);
  }

  Result<void> RemoveRule(const std::string& ruleTag) override {
    router::RemoveRuleRequest request;
    request.set_ruletag(ruleTag);
    return call(routingService, "RemoveRule", request, 10s);
  }

  Result<void> AddUser(const std::string& protocol, const std::string& tag,
                       const json::object& user) override {
    const std::string email = TRY(GetRequiredUserString(user, "email"));
    // Built before anything is sent, so an invalid entry fails while the user's old account is
    // still in place. The removal below may fail, for instance because there is no such user yet;
    // that is ignored.
    const std::optional<Built> account = TRY(BuildUserAccount(protocol, user));
    if (!account) return {};
    // Plain Shadowsocks would accept a second user with the same email.
    if (account->Type == "xray.proxy.shadowsocks.Account") (void)RemoveUser(tag, email);
    handler::AddUserOperation operation;
    operation.mutable_user()->set_email(email);
    operation.mutable_user()->set_level(static_cast<std::uint32_t>(IntegerOf(At(user, "level"))));
    packInto(operation.mutable_user()->mutable_account(), *account);
    return alterInbound(tag, toBuilt(operation), 10s);
  }

  Result<void> RemoveUser(const std::string& tag, const std::string& email) override {
    handler::RemoveUserOperation operation;
    operation.set_email(email);
    // The prefix contains none of the phrases that the predicates below look for, so it doesn't
    // change how they classify the error.
    return Wrap(alterInbound(tag, toBuilt(operation), 5s), "failed to remove user");
  }

  Result<std::vector<Counter>> QueryStats(milliseconds patience) override {
    // One piece of memory in place of one for each of perhaps 100,000 counters.
    google::protobuf::Arena memory;
    auto& response = *google::protobuf::Arena::CreateMessage<stats::QueryStatsResponse>(&memory);
    // The empty request names no pattern, which matches all counters, and leaves the reset flag
    // false. The overload with a `response` is used because the other one would create the message
    // outside the arena.
    TRY(ask(statsService, "QueryStats", stats::QueryStatsRequest(), patience, response));
    std::vector<Counter> counters;
    counters.reserve(static_cast<std::size_t>(response.stat_size()));
    // The arena dies when this method returns, so the names are moved into strings that the result
    // owns.
    for (auto& stat : *response.mutable_stat())
      counters.push_back({std::move(*stat.mutable_name()), stat.value()});
    return counters;
  }

  Result<std::vector<OnlineUser>> GetUsersStats() override {
    const auto response = TRY(
        ask<stats::GetUsersStatsResponse>(statsService, "GetUsersStats", stats::GetUsersStatsRequest(), 10s));
    std::vector<OnlineUser> users;
    for (const auto& user : response.users()) {
      // Users without an email are left out. One whose addresses are all empty stays in the list,
      // with no Ips.
      if (user.email().empty()) continue;
      users.push_back({user.email(), {}});
      for (const auto& entry : user.ips())
        if (!entry.ip().empty()) users.back().Ips.push_back({entry.ip(), entry.last_seen()});
    }
    return users;
  }

  Result<BalancerInfo> GetBalancerInfo(const std::string& tag) override {
    router::GetBalancerInfoRequest request;
    request.set_tag(tag);
    const auto response =
        TRY(ask<router::GetBalancerInfoResponse>(routingService, "GetBalancerInfo", request, 10s));
    // Protobuf getters return a default message for a missing part. So a balancer without an
    // override or a target gives "" and an empty list, and no presence check is needed.
    const auto& selected = response.balancer().principle_target().tag();
    return BalancerInfo{tag, response.balancer().override().target(), {selected.begin(), selected.end()}};
  }

  Result<void> SetBalancerTarget(const std::string& tag, const std::string& target) override {
    router::OverrideBalancerTargetRequest request;
    request.set_balancertag(tag);
    request.set_target(target);
    return call(routingService, "OverrideBalancerTarget", request, 10s);
  }

  Result<RouteTestResult> TestRoute(const RouteTestRequest& route) override {
    if (route.Port < 0 || route.Port > 65535) return Fail("invalid port: {}", route.Port);
    router::TestRouteRequest request;
    router::RoutingContext& context = *request.mutable_routingcontext();
    context.set_inboundtag(route.InboundTag);
    // Anything but "udp" in any case counts as TCP, also an empty network.
    const bool datagrams = EqualIgnoringCase(route.Network, "udp");
    context.set_network(datagrams ? xray::common::net::UDP : xray::common::net::TCP);
    context.set_targetdomain(route.Domain);
    context.set_targetport(static_cast<std::uint32_t>(route.Port));
    context.set_protocol(route.Protocol);
    context.set_user(route.Email);
    if (!route.IP.empty()) context.add_targetips(TRY(net::Address::Parse(route.IP)).Bytes);

    // Not wrapped in TRY, because one of the errors is a regular result: the core reports that no
    // rule matches as "not enough information", which becomes Matched = false below. Other errors
    // are passed on.
    const auto response = ask<router::RoutingContext>(routingService, "TestRoute", request, 10s);
    if (response) {
      const auto& groups = response->outboundgrouptags();
      return RouteTestResult{true, response->outboundtag(), {groups.begin(), groups.end()}};
    }
    if (LowerAscii(response.error().Text).contains("not enough information")) return RouteTestResult();
    return tl::unexpected(response.error());
  }

 private:
  // Returns the raw bytes of the answer, which callers without interest in them drop. It sets
  // isSilent_ after a timeout but never clears it. Calls that were already under way when the flag
  // was set still run to their own end.
  Result<std::string> call(std::string_view service, std::string_view method,
                           const google::protobuf::MessageLite& request, milliseconds patience) {
    if (isSilent_) return FailAs(Unanswered, "the core does not answer");
    auto answer = client_.Call(fmt::format("{}{}", service, method), request.SerializeAsString(), patience);
    if (!answer && answer.error().Is(Unanswered)) isSilent_ = true;
    return answer;
  }

  template <class Response>
  Result<Response> ask(std::string_view service, std::string_view method,
                       const google::protobuf::MessageLite& request, milliseconds patience) {
    Response response;
    TRY(ask(service, method, request, patience, response));
    return response;
  }

  Result<void> ask(std::string_view service, std::string_view method,
                   const google::protobuf::MessageLite& request, milliseconds patience,
                   google::protobuf::MessageLite& response) {
    // An empty answer parses as a message with default values, so it is a success. Only malformed
    // bytes count as damaged; an error of the call itself is passed on unchanged.
    if (!response.ParseFromString(TRY(call(service, method, request, patience))))
      return Fail("the core's answer to {} is damaged", method);
    return {};
  }

  Result<void> alterInbound(const std::string& tag, const Built& operation, milliseconds patience) {
    handler::AlterInboundRequest request;
    request.set_tag(tag);
    packInto(request.mutable_operation(), operation);
    return call(handlerService, "AlterInbound", request, patience);
  }

  const GrpcClient client_;
  std::atomic<bool> isSilent_ = false;  // the core has left something unanswered
};

// Only the error's text is put in lower case, so `texts` must be given in lower case to match.
bool saysAny(const Error& error, std::initializer_list<std::string_view> texts) {
  const std::string lower = LowerAscii(error.Text);
  return std::ranges::any_of(texts, [&](std::string_view text) { return lower.contains(text); });
}

}  // namespace

std::span<const Field> RouteTestResult::Fields() {
  // Static, because the returned span only points to the array and must outlive the call.
  static constexpr Field fields[] = {
      Key<&RouteTestResult::Matched>("matched"),
      Key<&RouteTestResult::OutboundTag>("outboundTag"),
      Key<&RouteTestResult::GroupTags>("groupTags").OmitEmpty(),
  };
  return fields;
}

Result<std::shared_ptr<CoreApi>> CoreApi::Connect(std::int64_t port) {
  // GrpcApi casts the port to 16 bits, so the range must be checked first: 65536 would become 0.
  if (port < 1 || port > 65535) return Fail("invalid Xray API port: {}", port);
  return std::make_shared<GrpcApi>(port);
}

// This also holds for a missing user, whose error says "not found", too. Use IsMissingUserErr to
// tell the two apart.
bool IsMissingHandlerErr(const Error& error) {
  return saysAny(error, {"not found", "not enough information"});
}
bool IsMissingUserErr(const Error& error) {
  // A missing inbound gives both phrases, "failed to get handler" and "not found". The second
  // check keeps it from being taken for a missing user.
  return saysAny(error, {"not found"}) && !saysAny(error, {"failed to get handler"});
}
bool IsExistingTagErr(const Error& error) { return saysAny(error, {"existing tag"}); }
bool IsUserExistsErr(const Error& error) { return saysAny(error, {"already exists"}); }

}  // namespace core
