/*
 * Puts the core behind three gRPC services on one local port. Each handler reads what it needs
 * from the protobuf request and hands the rest of its job as a lambda to Run in the shared base
 * class. Run logs the call, lets the test's order delay or fail it, and then lets the lambda reach
 * the core. Results travel back through the response, and a failed Result becomes the status. The
 * services share one Core and one Control, and gRPC may run their handlers on several threads at
 * once.
 */
#include "standin_core/services.h"

#include <arpa/inet.h>
#include <google/protobuf/util/json_util.h>
#include <grpcpp/grpcpp.h>

#include "xray/accounts/hysteria.pb.h"
#include "xray/accounts/masque.pb.h"
#include "xray/accounts/shadowsocks.pb.h"
#include "xray/accounts/shadowsocks_2022.pb.h"
#include "xray/accounts/trojan.pb.h"
#include "xray/accounts/vless.pb.h"
#include "xray/accounts/vmess.pb.h"
#include "xray/accounts/wireguard.pb.h"
#include "xray/handler_service.grpc.pb.h"
#include "xray/routing_service.grpc.pb.h"
#include "xray/stats_service.grpc.pb.h"

namespace standin {
namespace {

namespace handler = xray::app::proxyman::command;
namespace stats = xray::app::stats::command;
namespace router = xray::app::router::command;

// Wraps every call: logs it, and obeys the test's order for it.
class Calls {
 public:
  Calls(Core& core, Control& control, std::string service)
      : core_(core), control_(control), service_(std::move(service)) {}

  // The order of steps matters: availability, log, the test's order, then the work. Whatever must
  // appear in the log has to be computed by the handler beforehand, and whatever changes the core
  // belongs inside the work, so that an ordered failure leaves the core as it was.
  template <class Work>
  grpc::Status Run(grpc::ServerContext* context, const std::string& name, const std::string& arguments,
                   Work work) {
    // A call to a service that the core doesn't serve is neither logged nor matched with an order.
    if (!core_.ServesApi(service_)) return {grpc::StatusCode::UNIMPLEMENTED, "unknown service " + service_};
    control_.Log(arguments.empty() ? name : name + " " + arguments);
    // Orders are matched by the name that the handler passes, which for AlterInbound is "AddUser"
    // or "RemoveUser".
    if (const auto order = control_.Take(name)) {
      Obey(*order);
      // IsCancelled turns true when the client cancels, loses its connection or passes its
      // deadline, which ends the wait. If the order has neither Error nor Disconnect, the work
      // still runs afterwards.
      while (order->Hang && !context->IsCancelled())
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
      if (order->Disconnect) core_.DropApiConnections();
      // Returns before the work, so the core doesn't change. An order without an error or
      // disconnect merely delays the call, which then goes on as usual.
      if (!order->Error.empty() || order->Disconnect)
        return {static_cast<grpc::StatusCode>(order->Code), order->Error};
    }
    const Result<void> done = work();
    // UNKNOWN is also what a Go gRPC server sends for a plain error, so clients see the code they
    // would get from one.
    return done ? grpc::Status::OK : grpc::Status(grpc::StatusCode::UNKNOWN, done.error().Text);
  }

 protected:
  Core& core_;

 private:
  // Private, unlike core_, so handlers reach the test's orders through Run alone.
  Control& control_;
  const std::string service_;
};

// The loader leaves the JSON itself in its messages.
Result<json::object> jsonOf(const xray::common::serial::TypedMessage& message) {
  return ParseJsonObject(message.value());
}

// Tries a single account type and leaves `text` untouched if it doesn't fit, so the caller can try
// one type after another on the same string.
template <class Message>
void describe(const xray::common::serial::TypedMessage& account, std::string& text) {
  Message message;
  // The type name is compared first because protobuf often parses the bytes of a different message
  // without complaint, keeping what it doesn't know as unknown fields.
  if (account.type() != message.GetTypeName() || !message.ParseFromString(account.value())) return;
  google::protobuf::util::MessageToJsonString(message, &text);
}

// Gives the account as JSON, or an empty string if its type is none of these. The type names
// differ, so at most one attempt writes to `text`. A new protocol needs a line here, or its
// accounts reach the log and the core without content.
std::string describe(const xray::common::serial::TypedMessage& account) {
  std::string text;
  describe<xray::proxy::vless::Account>(account, text);
  describe<xray::proxy::vmess::Account>(account, text);
  describe<xray::proxy::trojan::Account>(account, text);
  describe<xray::proxy::shadowsocks::Account>(account, text);
  describe<xray::proxy::shadowsocks_2022::Account>(account, text);
  describe<xray::proxy::hysteria::account::Account>(account, text);
  describe<xray::proxy::masque::Account>(account, text);
  describe<xray::proxy::wireguard::PeerConfig>(account, text);
  return text;
}

class HandlerService final : public handler::HandlerService::Service, Calls {
 public:
  HandlerService(Core& core, Control& control) : Calls(core, control, "HandlerService") {}

  grpc::Status AddInbound(grpc::ServerContext* context, const handler::AddInboundRequest* request,
                          handler::AddInboundResponse*) override {
    // The lambda names its return type because TRY returns early with an error from inside it.
    // Parsing is part of the work, so a message that can't be parsed is still logged and can still
    // be given an order.
    return Run(context, "AddInbound", request->inbound().tag(), [&]() -> Result<void> {
      return core_.AddInbound(TRY(jsonOf(request->inbound().proxy_settings())));
    });
  }

  grpc::Status RemoveInbound(grpc::ServerContext* context, const handler::RemoveInboundRequest* request,
                             handler::RemoveInboundResponse*) override {
    return Run(context, "RemoveInbound", request->tag(), [&] { return core_.RemoveInbound(request->tag()); });
  }

  grpc::Status AlterInbound(grpc::ServerContext* context, const handler::AlterInboundRequest* request,
                            handler::AlterInboundResponse*) override {
    // One RPC carries both operations, told apart by the type name of the inner message. Each is
    // logged and ordered under a name of its own. The inner message is parsed before Run because
    // the log line needs the email.
    handler::RemoveUserOperation removal;
    if (request->operation().type() == removal.GetTypeName()) {
      removal.ParseFromString(request->operation().value());
      return Run(context, "RemoveUser", request->tag() + " " + removal.email(),
                 [&] { return core_.RemoveUser(request->tag(), removal.email()); });
    }
    handler::AddUserOperation addition;
    addition.ParseFromString(request->operation().value());
    const auto& user = addition.user();
    const std::string account = describe(user.account());
    // The level is logged if it isn't zero. For example, user ann with level 1 on the inbound "in"
    // gives "AddUser in ann", then the account's JSON, then "level 1".
    const std::string level = user.level() ? fmt::format(" level {}", user.level()) : "";
    return Run(context, "AddUser", fmt::format("{} {} {}{}", request->tag(), user.email(), account, level),
               [&] {
                 // The account goes to the core as JSON, parsed back from the text that was
                 // logged. Text that doesn't parse, as for an unlisted account type, becomes an
                 // empty object, while the type name is passed on as received.
                 return core_.AddUser(request->tag(), user.email(), user.account().type(),
                                      ParseJsonObject(account).value_or(json::object()), user.level());
               });
  }

  grpc::Status AddOutbound(grpc::ServerContext* context, const handler::AddOutboundRequest* request,
                           handler::AddOutboundResponse*) override {
    return Run(context, "AddOutbound", request->outbound().tag(), [&]() -> Result<void> {
      return core_.AddOutbound(TRY(jsonOf(request->outbound().proxy_settings())));
    });
  }

  grpc::Status RemoveOutbound(grpc::ServerContext* context, const handler::RemoveOutboundRequest* request,
                              handler::RemoveOutboundResponse*) override {
    return Run(context, "RemoveOutbound", request->tag(), [&]() -> Result<void> {
      // Nothing from this call reaches the client: the work ends in success, whereas RemoveInbound
      // passes on the core's result.
      core_.RemoveOutbound(request->tag());
      return {};
    });
  }
};

class StatsService final : public stats::StatsService::Service, Calls {
 public:
  StatsService(Core& core, Control& control) : Calls(core, control, "StatsService") {}

  grpc::Status QueryStats(grpc::ServerContext* context, const stats::QueryStatsRequest* request,
                          stats::QueryStatsResponse* response) override {
    return Run(context, "QueryStats", request->pattern(), [&]() -> Result<void> {
      for (const auto& [name, value] : core_.Counters()) {
        // The pattern is a plain substring, not a regular expression, and an empty one matches
        // every counter. "uplink" keeps "in>>>uplink" and drops "in>>>downlink".
        if (!name.contains(request->pattern())) continue;
        stats::Stat* stat = response->add_stat();
        stat->set_name(name);
        stat->set_value(value);
      }
      return {};
    });
  }

  grpc::Status GetUsersStats(grpc::ServerContext* context, const stats::GetUsersStatsRequest*,
                             stats::GetUsersStatsResponse* response) override {
    // Answers for all users that the core lists as online, with one entry for each address of a
    // user.
    return Run(context, "GetUsersStats", "", [&]() -> Result<void> {
      for (const auto& [email, addresses] : core_.Online()) {
        stats::UserStat* user = response->add_users();
        user->set_email(email);
        for (const auto& [address, second] : addresses) {
          stats::OnlineIPEntry* entry = user->add_ips();
          entry->set_ip(address);
          entry->set_last_seen(second);
        }
      }
      return {};
    });
  }
};

// Turns the API's description of a connection into the core's own. Any network other than UDP
// counts as TCP.
Flow flowOf(const router::RoutingContext& context) {
  Flow flow{.InboundTag = context.inboundtag(),
            .Network = context.network() == xray::common::net::UDP ? "udp" : "tcp",
            .Host = context.targetdomain(),
            .Port = context.targetport(),
            .Protocol = context.protocol(),
            .User = context.user()};
  // A domain wins over addresses. With neither, Host stays empty.
  if (!flow.Host.empty() || context.targetips().empty()) return flow;
  char text[INET6_ADDRSTRLEN];
  const std::string& bytes = context.targetips(0);
  flow.Host = inet_ntop(bytes.size() == 4 ? AF_INET : AF_INET6, bytes.data(), text, sizeof(text));
  return flow;
}

// Joins the rules' tags with spaces for the log: two rules tagged a and b give "a b".
std::string tagsOf(const json::object& routing) {
  std::string tags;
  for (const json::object* rule : Objects(routing, "rules"))
    tags.append(tags.empty() ? "" : " ").append(FindText(*rule, "ruleTag"));
  return tags;
}

class RoutingService final : public router::RoutingService::Service, Calls {
 public:
  RoutingService(Core& core, Control& control) : Calls(core, control, "RoutingService") {}

  grpc::Status TestRoute(grpc::ServerContext* context, const router::TestRouteRequest* request,
                         router::RoutingContext* response) override {
    const Flow flow = flowOf(request->routingcontext());
    const std::string arguments = fmt::format("{} {} {}:{} {} {}", flow.InboundTag, flow.Network, flow.Host,
                                              flow.Port, flow.Protocol, flow.User);
    return Run(context, "TestRoute", arguments, [&]() -> Result<void> {
      // If the core finds no way, TRY returns its error here, before anything is written to the
      // response.
      const Way way = TRY(core_.TestRoute(flow));
      response->set_outboundtag(way.OutboundTag);
      for (const std::string& tag : way.GroupTags) response->add_outboundgrouptags(tag);
      return {};
    });
  }

  grpc::Status GetBalancerInfo(grpc::ServerContext* context, const router::GetBalancerInfoRequest* request,
                               router::GetBalancerInfoResponse* response) override {
    return Run(context, "GetBalancerInfo", request->tag(), [&]() -> Result<void> {
      const Core::Balancer balancer = TRY(core_.GetBalancer(request->tag()));
      router::BalancerMsg* message = response->mutable_balancer();
      // The field is set just when there is an override, since a client can tell an absent
      // submessage from an empty one.
      if (!balancer.Override.empty()) message->mutable_override()->set_target(balancer.Override);
      for (const std::string& tag : balancer.Selected) message->mutable_principle_target()->add_tag(tag);
      return {};
    });
  }

  grpc::Status OverrideBalancerTarget(grpc::ServerContext* context,
                                      const router::OverrideBalancerTargetRequest* request,
                                      router::OverrideBalancerTargetResponse*) override {
    return Run(context, "OverrideBalancerTarget", request->balancertag() + " " + request->target(),
               [&] { return core_.OverrideBalancer(request->balancertag(), request->target()); });
  }

  grpc::Status AddRule(grpc::ServerContext* context, const router::AddRuleRequest* request,
                       router::AddRuleResponse*) override {
    // Parsed ahead of Run because the log shows the rules' tags. A parse error is kept, logged as
    // a call without tags, and returned by TRY inside the work.
    const Result<json::object> routing = jsonOf(request->config());
    return Run(context, "AddRule", tagsOf(routing.value_or(json::object())), [&]() -> Result<void> {
      return core_.LoadRules(TRY(Result<json::object>(routing)), request->shouldappend());
    });
  }

  grpc::Status RemoveRule(grpc::ServerContext* context, const router::RemoveRuleRequest* request,
                          router::RemoveRuleResponse*) override {
    return Run(context, "RemoveRule", request->ruletag(),
               [&] { return core_.RemoveRule(request->ruletag()); });
  }
};

}  // namespace

// Meant to be called once per process. The static services keep the first core and control, which
// must outlive them, and a second call would start no server and return 0.
std::int64_t ServeApi(Core& core, Control& control) {
  static HandlerService handlers(core, control);
  static StatsService statistics(core, control);
  static RoutingService routing(core, control);
  int port = 0;
  grpc::ServerBuilder builder;
  // Port 0 asks the system for a free port. BuildAndStart writes the number to `port`, so it can't
  // be read before that.
  builder.AddListeningPort("127.0.0.1:0", grpc::InsecureServerCredentials(), &port);
  builder.RegisterService(&handlers);
  builder.RegisterService(&statistics);
  builder.RegisterService(&routing);
  // Created after the services, and therefore destroyed before them at exit, so the server doesn't
  // outlive the handlers it calls.
  static const std::unique_ptr<grpc::Server> server = builder.BuildAndStart();
  return port;
}

}  // namespace standin
