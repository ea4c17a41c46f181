#include "core/trial/trials.h"

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/text/text.h"
#include "core/assembly/inbounds.h"
#include "core/circles/outbound_circles.h"
#include "core/config/bind_conflicts.h"
#include "core/config/socket_files.h"
#include "core/geodata/missing_lists.h"
#include "core/program/executable.h"
#include "core/trial/blame.h"
#include "core/trial/refusals.h"
#include "core/trial/start.h"
#include "model/inbounds/settings.h"
#include "model/protocols.h"
#include "model/protocols/shadowsocks.h"
#include "net/listen_trial.h"
#include "store/inbounds/served.h"

namespace core {
namespace {

// Some settings, such as a Shadowsocks method, are read only for clients. No core with this client passes
// traffic on.
store::CoreClient sampleClient(const json::value& settings) {
  const auto key = [](std::size_t bytes) { return Base64Encode(std::string(bytes, 'k')); };
  return {.Email = "sample",
          .UUID = "sample",
          .Password = key(std::max<std::size_t>(Shadowsocks2022KeyBytes(FindText(settings, "method")), 1)),
          .Auth = "sample",
          .PublicKey = key(32),
          .AllowedIPs = "10.0.0.2/32",
          .Enable = true};
}

bool listsClients(const Inbound& inbound) {
  const auto members = SplitJsonObject(inbound.Settings.Text);
  return members && std::ranges::find(*members, "clients", &RawMember::Key) != members->end();
}

// Returns the inbound as the builder would give it to the core, without a tag and with at most one client.
std::optional<InboundConfig> sampleOf(const Candidate& candidate, bool hasClients) {
  const Inbound& row = candidate.Row;
  const json::value settings = SettingsWithoutClients(row.Settings.Text);
  store::CoreData data{.Inbounds = {{.Listen = row.Listen,
                                     .Port = row.Port,
                                     .Protocol = row.Protocol,
                                     .Settings = {settings.is_object() ? CompactJson(settings) : ""},
                                     .StreamSettings = row.StreamSettings,
                                     .Sniffing = row.Sniffing}},
                       .Fallbacks = {{0, candidate.Fallbacks}}};
  if (hasClients && ProtocolOf(row.Protocol).HasClients()) data.Clients[0] = {sampleClient(settings)};
  Draft built;
  AddInbounds(built, data);
  if (built.Inbounds.empty()) return std::nullopt;
  return std::move(built.Inbounds.front());
}

bool isSameRefusal(const Result<void>& before, const Result<void>& after) {
  return !before && before.error().Text == after.error().Text;
}

tl::unexpected<Error> rejected(const InboundConfig& inbound, std::string_view reason) {
  auto rejection = Fail("xray core rejects the inbound: {}", reason);
  Fault fault = FaultOf(inbound, reason);
  return fault.Field.empty() ? rejection : FailAt(std::move(fault), std::move(rejection).value());
}

// The steps before it name the port of the trial.
std::string_view lastStepOf(std::string_view reason) {
  const std::size_t arrow = reason.rfind(" > ");
  return arrow == reason.npos ? reason : reason.substr(arrow + 3);
}

// Like TryBind, but also fails if the template itself listens there: the core may share a port with itself,
// and then gives connections to the wrong listener.
Result<void> tryBind(const InboundConfig& sample, const Config& configTemplate) {
  const Config both{.InboundConfigs = {sample}, .API = configTemplate.API, .Metrics = configTemplate.Metrics};
  for (const BindConflict& conflict : RawBindConflicts(both))
    if (conflict.TagB == sample.Tag)
      return FailAt({"port", "taken", conflict.TagA}, "port {} is taken by {} in the core's template",
                    conflict.Port, Quoted(conflict.TagA));
  return TryBind(sample);
}

// The panel's calls enter through the inbound "api", from where the first routing rule leads to the tag
// "api".
Result<void> checkApiAccess(const std::string& configTemplate) {
  const Config config = TRY(FromJson<Config>(configTemplate));
  const json::value api = ParseJson(config.API.Text).value_or(nullptr);
  const InboundConfig* entrance = FindInbound(config, "api");
  const auto isA = [&](const char* protocol) { return EqualIgnoringCase(entrance->Protocol, protocol); };
  std::string_view lack;
  if (!entrance || entrance->Port <= 0 || !(isA("tunnel") || isA("dokodemo-door")))
    lack = R"("inbounds" needs one with the tag "api", the protocol "tunnel" and a port)";
  else if (FindText(api, "tag") != "api") lack = R"("api" needs the tag "api")";
  else if (!FindText(api, "listen").empty())
    lack = R"("api" must not have "listen", which closes its inbound)";
  if (lack.empty()) return {};
  return Fail("the panel could not count traffic or change clients without a restart: {}", lack);
}

// Only a start opens the pools of addresses. Passes if no trial is possible, as on a full disk.
Result<void> tryFakeDNS(const Environment& environment, const Config& config) {
  if (config.FakeDNS.Text.empty()) return {};
  Result<void> started = TryStart(environment, {.FakeDNS = config.FakeDNS, .Env = config.Env}, {});
  return started || !TryStart(environment, {.Env = config.Env}, {}) ? Result<void>() : started;
}

}  // namespace

Result<void> Trials::TryInbound(const Candidate& inbound, const Candidate* before) const {
  if (inbound.Row.NodeID) return {};
  TRY(checkCircle(inbound, before));
  if (!IsInstalled(sources_.Environment)) return {};
  const bool hasClients = listsClients(inbound.Row) || (before && listsClients(before->Row));
  const std::optional<InboundConfig> sample = sampleOf(inbound, hasClients);
  const std::optional<InboundConfig> earlier = before ? sampleOf(*before, hasClients) : std::nullopt;
  if (!sample || (earlier && Equals(*earlier, *sample))) return {};

  const Config variables =
      FromJson<Config>(sources_.Settings.GetXrayConfigTemplate().value_or("")).value_or(Config());
  const auto judge = [&](const InboundConfig& one) {
    return judgeInbound(variables, one, earlier ? SocketPathOf(*earlier) : "");
  };
  if (const Result<void> verdict = judge(*sample); !verdict)
    return earlier && isSameRefusal(judge(*earlier), verdict) ? Result<void>() : verdict;

  // The port may be held by the panel's own server for the inbound that is replaced.
  const bool staysPut = before && before->Row.Port == inbound.Row.Port;
  if (staysPut && !earlier) return {};
  const Result<void> bound = tryBind(*sample, variables);
  return !bound && staysPut && isSameRefusal(tryBind(*earlier, variables), bound) ? Result<void>() : bound;
}

// Returns whether it sends strangers to this machine.
bool Trials::sendsHere(const Candidate& inbound) const {
  OwnInbounds alone(sources_.Hosts);
  alone.Add(inbound.Row, inbound.Fallbacks);
  if (alone.Last().Sites.empty()) return false;
  bool leadsHere = false;
  const auto look = [&] {
    for (const Destination& site : alone.Last().Sites) leadsHere |= !sources_.Hosts.Known(site.Host).empty();
  };
  look();
  if (sources_.Hosts.LookUpNew(Context())) look();
  return leadsHere;
}

Result<void> Trials::checkCircle(const Candidate& inbound, const Candidate* before) const {
  if (!sendsHere(inbound)) return {};

  const std::vector<Inbound> others = TRY(store::GetServedInbounds(sources_.Database));
  const Config config =
      sources_.Builder.Preview(sources_.Settings.GetXrayConfigTemplate().value_or("")).value_or(Config());
  const json::value routing = ParseJson(config.RouterConfig.Text).value_or(nullptr);
  const json::value outbounds = ParseJson(config.OutboundConfigs.Text).value_or(nullptr);
  const auto circleOf = [&](const Candidate& candidate) {
    OwnInbounds own(sources_.Hosts,
                    [&](const OwnInbound& tunnel) { return LeavesDirectly(routing, outbounds, tunnel); });
    for (const Inbound& other : others)
      if (other.Id != candidate.Row.Id) own.Add(other);
    own.Add(candidate.Row, candidate.Fallbacks);
    return own.CircleOf(own.Last());
  };
  const std::string circle = circleOf(inbound);
  if (circle.empty() || (before && !circleOf(*before).empty())) return {};
  return Fail("the inbound {}, in a circle that would leave no connections for anybody", circle);
}

Result<void> Trials::judgeInbound(const Config& variables, InboundConfig sample,
                                  const std::string& ownSocket) const {
  if (const RefusedInbounds refused = FindRefusedInbounds(sources_.Loader, variables, {&sample, 1});
      !refused.empty())
    return rejected(sample, refused.front().Reason);

  // The running core must not notice the start, so it gets another port, and none of its devices or sockets.
  const std::string socket = SocketPathOf(sample);
  const Result<net::ReservedPort> port = net::ReservedPort::Take();
  if (sample.Protocol == "tun" || (!socket.empty() && socket == ownSocket) || !port) return {};
  if (socket.empty()) sample.Port = port->Number();
  if (!TryBind(sample)) return {};  // the caller has clearer words for that
  const auto refused = FindUnstartableInbounds(sources_.Environment, variables, {&sample, 1});
  if (!refused || refused->empty()) return {};
  return rejected(sample, lastStepOf(refused->front().Reason));
}

// Fails for a missing target that the stored template doesn't miss already.
Result<void> Trials::checkTargets(const std::string& text, const store::OutboundRenames& renamed) const {
  std::vector<MissingTarget> missing = missingTargets(text);
  std::erase_if(missing, [&](const MissingTarget& target) { return renamed.contains(target.Entry); });
  if (missing.empty()) return {};
  const std::vector<MissingTarget> before = missingTargets(TRY(sources_.Settings.GetXrayConfigTemplate()));
  for (const MissingTarget& target : missing)
    if (std::ranges::find(before, target.Entry, &MissingTarget::Entry) == before.end())
      return Fail("{}", target.Fault);
  return {};
}

// Returns none for a template from which no configuration can be built.
std::vector<MissingTarget> Trials::missingTargets(const std::string& text) const {
  const Result<Config> config = sources_.Builder.Preview(text);
  auto targets = config ? sources_.Builder.TargetsIn(*config) : tl::unexpected(config.error());
  if (!targets) return {};
  targets->insert("api");  // the panel's own way in, which is checked apart
  const json::value configTemplate = ParseJson(text).value_or(nullptr);
  // One that is left out is still there for those who name it.
  for (const RefusedPart& outbound : config->LeftOutOutbounds) targets->insert(outbound.Tag);
  std::vector<MissingTarget> missing = FindMissingTargets(configTemplate, *targets);
  const auto add = [&](std::string entry, const RefusedPart& outbound) {
    missing.push_back(
        {std::move(entry), fmt::format("outbound {}: {}", Quoted(outbound.Tag), outbound.Reason)});
  };
  for (const RefusedPart& outbound : config->MissingOutbounds) add(outbound.Tag, outbound);
  for (const RefusedPart& outbound : config->LeftOutOutbounds)
    for (const json::value& own : Elements(configTemplate, "outbounds"))
      if (FindText(own, "tag") == outbound.Tag) add(SortedJson(own), outbound);
  return missing;
}

Result<void> Trials::TryTemplate(const std::string& text, const store::OutboundRenames& renamed) const {
  Result<void> verdict;
  if (IsInstalled(sources_.Environment)) {
    TRY(Wrap(CheckExecutable(sources_.Environment), "the core can't be started"));
    const std::string stored = TRY(sources_.Settings.GetXrayConfigTemplate());
    // A missing list that was there before would hide further faults.
    for (const Lists missing : {Lists::AreRefused, Lists::AreEmpty}) {
      verdict = judgeTemplate(text, missing);
      if (verdict || !isSameRefusal(judgeTemplate(stored, missing), verdict)) break;
      verdict = {};
    }
    if (verdict && checkApiAccess(stored)) verdict = checkApiAccess(text);
  }
  if (verdict) verdict = checkTargets(text, renamed);
  return verdict ? verdict : Wrap(verdict.error(), "xray config refused");
}

Result<void> Trials::judgeTemplate(const std::string& text, Lists missing) const {
  Config config = TRY(sources_.Builder.Preview(text));
  if (missing == Lists::AreEmpty)
    config = WithEmptyLists(std::move(config), GeodataFolder(sources_.Environment));
  const std::vector<InboundConfig> own = TRY(FromJson<Config>(text)).InboundConfigs;
  const auto others = std::span(config.InboundConfigs).subspan(own.size());
  for (const BindConflict& conflict : RawBindConflicts(config))
    if (std::ranges::find(others, conflict.TagA, &InboundConfig::Tag) == others.end())
      return Fail("{}", conflict.Text());
  const json::value outbounds = ParseJson(config.OutboundConfigs.Text).value_or(nullptr);
  if (!outbounds.is_array() || outbounds.get_array().empty())
    return Fail("there is no outbound, so no client could reach anything");

  if (Result<void> tested = sources_.Loader.TestConfig(TRY(WriteConfig(config))); !tested) {
    // A stored inbound that is refused by itself would hide the faults of the template.
    const RefusedInbounds refused = FindRefusedInbounds(sources_.Loader, config, others);
    if (refused.empty()) return tested;
    Omit(config.InboundConfigs, refused);
    TRY(sources_.Loader.TestConfig(TRY(WriteConfig(config))));
  }
  // The core may have this port already. It runs with an earlier template if what is stored is held back.
  const auto tryMetrics = [&](const std::string& running) {
    return TryBindMetrics(config, FromJson<Config>(ReadFile(running).value_or("")).value_or(config));
  };
  if (!tryMetrics(GetConfigPath(sources_.Environment)))
    TRY(Wrap(tryMetrics(GetLastTemplatePath(sources_.Environment)), "metrics"));
  TRY(Wrap(TryBindApi(config), "api"));
  TRY(tryFakeDNS(sources_.Environment, config));
  const RefusedInbounds unbound = FindUnbindableInbounds(own);
  if (unbound.empty()) return {};
  return Fail("inbound {} {}", Quoted(unbound.front().Tag), unbound.front().Reason);
}

}  // namespace core
