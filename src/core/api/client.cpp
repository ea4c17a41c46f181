#include "core/api/client.h"

#include <atomic>
#include <future>

#include <grpcpp/grpcpp.h>

#include "base/text.h"
#include "core/api/accounts.h"
#include "net/address_guard.h"
#include "xray/handler_service.grpc.pb.h"
#include "xray/routing_service.grpc.pb.h"
#include "xray/stats_service.grpc.pb.h"

namespace core {
namespace {

namespace handler = xray::app::proxyman::command;
namespace router = xray::app::router::command;
namespace stats = xray::app::stats::command;
using namespace std::chrono_literals;
using std::chrono::milliseconds;

tl::unexpected<Error> toError(const grpc::Status& status) {
  Error error{status.error_message(), {}};
  if (status.error_code() == grpc::StatusCode::UNIMPLEMENTED) error.Kinds.push_back(&Unimplemented);
  if (status.error_code() == grpc::StatusCode::UNAVAILABLE) error.Kinds.push_back(&Unavailable);
  if (status.error_code() == grpc::StatusCode::DEADLINE_EXCEEDED) error.Kinds.push_back(&Unanswered);
  return tl::unexpected(std::move(error));
}

// After the first time, the core is asked something that it can answer at once. If it leaves that unanswered
// for the second, it hangs.
constexpr auto untilAsked = 500ms;
constexpr auto untilSilent = 1s;

void packInto(xray::common::serial::TypedMessage* message, const Built& built) {
  message->set_type(built.Type);
  message->set_value(built.Bytes);
}

template <class Operation>
Built toBuilt(const Operation& operation) {
  return {operation.GetTypeName(), operation.SerializeAsString()};
}

std::shared_ptr<grpc::Channel> connect(std::int64_t port) {
  grpc::ChannelArguments arguments;
  arguments.SetMaxReceiveMessageSize(-1);  // the counters of 40,000 clients exceed the default of 4 MiB
  arguments.SetInt(GRPC_ARG_ENABLE_HTTP_PROXY, 0);
  // Reconnect quickly, as a core that was just started will listen soon. The minimum backoff keeps its
  // default, because gRPC uses it as the timeout of the handshake.
  arguments.SetInt(GRPC_ARG_INITIAL_RECONNECT_BACKOFF_MS, 100);
  arguments.SetInt(GRPC_ARG_MAX_RECONNECT_BACKOFF_MS, 200);
  arguments.SetInt(GRPC_ARG_USE_LOCAL_SUBCHANNEL_POOL, 1);
  return grpc::CreateCustomChannel(fmt::format("127.0.0.1:{}", port), grpc::InsecureChannelCredentials(),
                                   arguments);
}

class GrpcApi final : public CoreApi {
 public:
  explicit GrpcApi(std::int64_t port)
      : channel_(connect(port)), handlers_(channel_), stats_(channel_), routing_(channel_) {}

  bool WaitUntilReady(milliseconds time) override {
    isSilent_ = !channel_->WaitForConnected(std::chrono::system_clock::now() + time);
    return !isSilent_;
  }

  // Any answer will do, also that there is no such balancer.
  bool Answers(milliseconds patience) override {
    grpc::ClientContext context;
    context.set_deadline(std::chrono::system_clock::now() + patience);
    router::GetBalancerInfoResponse response;
    const auto code =
        routing_.GetBalancerInfo(&context, router::GetBalancerInfoRequest(), &response).error_code();
    isSilent_ = code == grpc::StatusCode::DEADLINE_EXCEEDED;
    return !isSilent_ && code != grpc::StatusCode::UNAVAILABLE;
  }

  Result<void> AddInbound(const Built& inbound) override {
    handler::AddInboundRequest request;
    if (!request.mutable_inbound()->ParseFromString(inbound.Bytes)) return Fail("not an inbound");
    TRY(call(&Handlers::async::AddInbound, handlers_, request, 10s));
    return {};
  }

  Result<void> DelInbound(const std::string& tag) override {
    handler::RemoveInboundRequest request;
    request.set_tag(tag);
    TRY(call(&Handlers::async::RemoveInbound, handlers_, request, 10s));
    return {};
  }

  Result<void> AddOutbound(const Built& outbound) override {
    handler::AddOutboundRequest request;
    if (!request.mutable_outbound()->ParseFromString(outbound.Bytes)) return Fail("not an outbound");
    TRY(call(&Handlers::async::AddOutbound, handlers_, request, 10s));
    return {};
  }

  Result<void> DelOutbound(const std::string& tag) override {
    handler::RemoveOutboundRequest request;
    request.set_tag(tag);
    TRY(call(&Handlers::async::RemoveOutbound, handlers_, request, 10s));
    return {};
  }

  Result<void> AddRules(const Built& routing) override {
    router::AddRuleRequest request;
    packInto(request.mutable_config(), routing);
    request.set_shouldappend(true);
    TRY(call(&Routing::async::AddRule, routing_, request, 2min));
    return {};
  }

  Result<void> RemoveRule(const std::string& ruleTag) override {
    router::RemoveRuleRequest request;
    request.set_ruletag(ruleTag);
    TRY(call(&Routing::async::RemoveRule, routing_, request, 10s));
    return {};
  }

  Result<void> AddUser(const std::string& protocol, const std::string& tag,
                       const json::object& user) override {
    const std::string email = TRY(GetRequiredUserString(user, "email"));
    const std::optional<Built> account = TRY(BuildUserAccount(protocol, user));
    if (!account) return {};
    // Plain Shadowsocks would accept a second user with the same email.
    if (account->Type == "xray.proxy.shadowsocks.Account") (void)RemoveUser(tag, email);
    handler::AddUserOperation operation;
    operation.mutable_user()->set_email(email);
    packInto(operation.mutable_user()->mutable_account(), *account);
    return alterInbound(tag, toBuilt(operation), 10s);
  }

  Result<void> RemoveUser(const std::string& tag, const std::string& email) override {
    handler::RemoveUserOperation operation;
    operation.set_email(email);
    const Result<void> removed = alterInbound(tag, toBuilt(operation), 5s);
    if (!removed) return Wrap(removed.error(), "failed to remove user");
    return {};
  }

  Result<std::vector<Counter>> QueryStats(milliseconds patience) override {
    auto response = TRY(call(&Stats::async::QueryStats, stats_, stats::QueryStatsRequest(), patience));
    std::vector<Counter> counters;
    counters.reserve(static_cast<std::size_t>(response.stat_size()));
    for (auto& stat : *response.mutable_stat())
      counters.push_back({std::move(*stat.mutable_name()), stat.value()});
    return counters;
  }

  Result<std::vector<OnlineUser>> GetUsersStats() override {
    const auto response = TRY(call(&Stats::async::GetUsersStats, stats_, stats::GetUsersStatsRequest(), 10s));
    std::vector<OnlineUser> users;
    for (const auto& user : response.users()) {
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
    const auto response = TRY(call(&Routing::async::GetBalancerInfo, routing_, request, 10s));
    const auto& selected = response.balancer().principle_target().tag();
    return BalancerInfo{tag, response.balancer().override().target(), {selected.begin(), selected.end()}};
  }

  Result<void> SetBalancerTarget(const std::string& tag, const std::string& target) override {
    router::OverrideBalancerTargetRequest request;
    request.set_balancertag(tag);
    request.set_target(target);
    TRY(call(&Routing::async::OverrideBalancerTarget, routing_, request, 10s));
    return {};
  }

  Result<RouteTestResult> TestRoute(const RouteTestRequest& route) override {
    if (route.Port < 0 || route.Port > 65535) return Fail("invalid port: {}", route.Port);
    router::TestRouteRequest request;
    router::RoutingContext& context = *request.mutable_routingcontext();
    context.set_inboundtag(route.InboundTag);
    const bool datagrams = EqualIgnoringCase(route.Network, "udp");
    context.set_network(datagrams ? xray::common::net::UDP : xray::common::net::TCP);
    context.set_targetdomain(route.Domain);
    context.set_targetport(static_cast<std::uint32_t>(route.Port));
    context.set_protocol(route.Protocol);
    context.set_user(route.Email);
    if (!route.IP.empty()) context.add_targetips(TRY(net::Address::Parse(route.IP)).Bytes);

    const auto response = call(&Routing::async::TestRoute, routing_, request, 10s);
    if (response) {
      const auto& groups = response->outboundgrouptags();
      return RouteTestResult{true, response->outboundtag(), {groups.begin(), groups.end()}};
    }
    if (LowerAscii(response.error().Text).contains("not enough information")) return RouteTestResult();
    return tl::unexpected(response.error());
  }

 private:
  using Handlers = handler::HandlerService::Stub;
  using Stats = stats::StatsService::Stub;
  using Routing = router::RoutingService::Stub;

  // Makes one call: call(&Handlers::async::AddInbound, handlers_, request, 10s). A core may need `patience`
  // for it, but one that hangs answers nothing else either.
  template <class Service, class Stub, class Request, class Response>
  Result<Response> call(void (Service::*method)(grpc::ClientContext*, const Request*, Response*,
                                                std::function<void(grpc::Status)>),
                        Stub& stub, const Request& request, milliseconds patience) {
    if (isSilent_) return silence();
    grpc::ClientContext context;
    context.set_deadline(std::chrono::system_clock::now() + patience);
    Response response;
    const auto end = std::make_shared<std::promise<grpc::Status>>();
    std::future<grpc::Status> ended = end->get_future();
    (stub.async()->*method)(&context, &request, &response,
                            [end](grpc::Status status) { end->set_value(std::move(status)); });
    while (ended.wait_for(untilAsked) == std::future_status::timeout)
      if (!Answers(untilSilent) && isSilent_) context.TryCancel();
    const grpc::Status status = ended.get();
    if (status.ok()) return response;
    if (status.error_code() == grpc::StatusCode::DEADLINE_EXCEEDED) isSilent_ = true;
    return status.error_code() == grpc::StatusCode::CANCELLED ? silence() : toError(status);
  }

  static tl::unexpected<Error> silence() { return FailAs(Unanswered, "the core does not answer"); }

  Result<void> alterInbound(const std::string& tag, const Built& operation, milliseconds patience) {
    handler::AlterInboundRequest request;
    request.set_tag(tag);
    packInto(request.mutable_operation(), operation);
    TRY(call(&Handlers::async::AlterInbound, handlers_, request, patience));
    return {};
  }

  const std::shared_ptr<grpc::Channel> channel_;
  Handlers handlers_;
  Stats stats_;
  Routing routing_;
  std::atomic<bool> isSilent_ = false;  // the core has left something unanswered
};

bool saysAny(const Error& error, std::initializer_list<std::string_view> texts) {
  const std::string lower = LowerAscii(error.Text);
  return std::ranges::any_of(texts, [&](std::string_view text) { return lower.contains(text); });
}

}  // namespace

std::span<const Field> RouteTestResult::Fields() {
  static constexpr Field fields[] = {
      Key<&RouteTestResult::Matched>("matched"),
      Key<&RouteTestResult::OutboundTag>("outboundTag"),
      Key<&RouteTestResult::GroupTags>("groupTags").OmitEmpty(),
  };
  return fields;
}

Result<std::shared_ptr<CoreApi>> CoreApi::Connect(std::int64_t port) {
  if (port < 1 || port > 65535) return Fail("invalid Xray API port: {}", port);
  return std::make_shared<GrpcApi>(port);
}

bool IsMissingHandlerErr(const Error& error) {
  return saysAny(error, {"not found", "not enough information"});
}
bool IsMissingUserErr(const Error& error) {
  return saysAny(error, {"not found"}) && !saysAny(error, {"failed to get handler"});
}
bool IsExistingTagErr(const Error& error) { return saysAny(error, {"existing tag"}); }
bool IsUserExistsErr(const Error& error) { return saysAny(error, {"already exists"}); }

}  // namespace core
