#include "servers/amneziawg/outbounds.h"

#include <set>

#include "base/text/text.h"
#include "base/threads/parallel.h"
#include "model/protocols/amneziawg.h"

namespace servers::amneziawg {
namespace {

constexpr std::chrono::seconds resolveTimeout(5);
constexpr int mostLookups = 16;  // at a time

// Reads HOST:PORT. A host name is looked up, and its first address taken.
Result<net::Endpoint> resolveEndpoint(const Context& context, std::string_view endpoint) {
  const std::string text = Trim(endpoint);
  const std::size_t colon = std::min(text.rfind(':'), text.size());
  std::string host = text.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  const auto port = ParseInteger(std::string_view(text).substr(std::min(colon + 1, text.size())));
  if (!port || *port < 1 || *port > 65535) return Fail("endpoint {}: bad port", Quoted(text));
  const auto addresses = TRY(Wrap(net::Resolve(context, host), "endpoint {}: resolve host", Quoted(text)));
  if (addresses.empty()) return Fail("endpoint {}: host resolved to no addresses", Quoted(text));
  return net::Endpoint{net::Ip::FromBytes(addresses.front().Bytes), static_cast<std::uint16_t>(*port)};
}

std::int64_t mtuOf(const OutboundInstance& outbound) {
  return EffectiveMTU(outbound.MTU, outbound.Obfuscation.S4);
}

std::string outboundStructure(const OutboundInstance& outbound) {
  return fmt::format("{}|{}", mtuOf(outbound), Join(outbound.Address, ","));
}

}  // namespace

Outbounds::Outbounds(Sources sources) : sources_(std::move(sources)) {}

Outbounds::~Outbounds() { StopAll(); }

void Outbounds::Reconcile(const Context& context, std::span<const OutboundInstance> outbounds) {
  const Endpoints endpoints = resolve(context, outbounds);
  const LockGuard lock(mutex_);
  if (context.Ended()) return;
  std::set<std::string> wanted;
  for (const OutboundInstance& outbound : outbounds) wanted.insert(outbound.Tag);
  for (auto running = running_.begin(); running != running_.end();) {
    const std::string tag = running++->first;
    if (wanted.contains(tag)) continue;
    stop(tag);
    logger::Info("amneziawgnet: stopped embedded outbound {}", Quoted(tag));
  }
  std::erase_if(failures_, [&](const auto& failure) { return !wanted.contains(failure.first); });
  if (outbounds.empty()) return stopAll();

  listen();
  for (const OutboundInstance& outbound : outbounds) {
    const Result<void> ensured = loop_ ? ensure(outbound, endpoints) : Fail("there is no event loop");
    const std::string failure = ensured ? "" : ensured.error().Text;
    std::string& logged = failures_[outbound.Tag];
    if (!failure.empty() && failure != logged)
      logger::Warning("amneziawgnet: reconcile failed for outbound {}: {}", Quoted(outbound.Tag), failure);
    logged = failure;
  }
}

void Outbounds::StopAll() {
  const LockGuard lock(mutex_);
  stopAll();
}

bool Outbounds::Has(const OutboundInstance& outbound) {
  const LockGuard lock(mutex_);
  return isKnown(outbound);
}

bool Outbounds::isKnown(const OutboundInstance& outbound) const {
  const auto known = running_.find(outbound.Tag);
  return known != running_.end() && known->second.Structure == outboundStructure(outbound) &&
         known->second.Text == DeviceTextOf(outbound).value_or("");
}

void Outbounds::stopAll() {
  if (!loop_) return;
  loop_->Call([this] {
    egress_.reset();
    exits_.clear();
  });
  loop_.reset();
  running_.clear();
  port_ = EgressServer::UsualPort;
}

// Looking up names takes seconds, so nobody may hold the lock meanwhile.
Outbounds::Endpoints Outbounds::resolve(const Context& context, std::span<const OutboundInstance> outbounds) {
  std::set<std::string> wanted;
  {
    const LockGuard lock(mutex_);
    for (const OutboundInstance& outbound : outbounds) {
      if (isKnown(outbound)) continue;
      for (const OutboundPeer& peer : outbound.Peers) wanted.insert(peer.Endpoint);
    }
  }
  const std::vector<std::string> texts(wanted.begin(), wanted.end());
  const Context limited = context.WithTimeout(resolveTimeout);
  auto resolved =
      Parallel(texts.size(), mostLookups, [&](std::size_t i) { return resolveEndpoint(limited, texts[i]); });
  Endpoints endpoints;
  for (std::size_t i = 0; i < texts.size(); ++i) endpoints.emplace(texts[i], std::move(resolved[i]));
  return endpoints;
}

void Outbounds::listen() {
  if (!loop_) {
    auto loop = net::Loop::Start("awg-outbounds");
    if (logger::WarnIfFailed(loop, "amneziawgnet")) return;
    loop_ = *std::move(loop);
  }
  if (egress_) return;
  loop_->Call([this]() REQUIRES(mutex_) {
    auto egress = EgressServer::Open(*loop_, sources_.Password, exits_);
    if (logger::WarnIfFailed(egress, "amneziawgnet: egress listener unavailable")) return;
    egress_ = *std::move(egress);
    port_ = egress_->Port();
  });
}

Result<void> Outbounds::ensure(const OutboundInstance& outbound, const Endpoints& endpoints) {
  const std::string& tag = outbound.Tag;
  const std::string structure = outboundStructure(outbound);
  auto rendered = TRY(Wrap(DeviceTextOf(outbound), "render UAPI config"));
  Running wanted{structure, std::move(rendered), outbound.DNS};
  const auto known = running_.find(tag);
  const bool keepsTunnel = known != running_.end() && known->second.Structure == structure;
  if (!keepsTunnel && known != running_.end()) stop(tag);

  if (!keepsTunnel || known->second.Text != wanted.Text) {
    const auto find = [&](std::string_view text) -> Result<net::Endpoint> {
      if (const auto found = endpoints.find(text); found != endpoints.end()) return found->second;
      return Fail("endpoint {}: not resolved yet", Quoted(text));
    };
    auto config = net::wireguard::ParseConfig(wanted.Text, find);
    const std::vector<std::string> warnings = config ? config->Warnings : std::vector<std::string>();
    Result<void> applied;
    if (!config) applied = tl::unexpected(std::move(config).error());
    else if (!keepsTunnel) applied = start(outbound, *std::move(config));
    else loop_->Call([&] { applied = exits_.at(tag).Tunnel->Configure(*std::move(config)); });
    TRY(Wrap(std::move(applied), "{} outbound {}", keepsTunnel ? "reconfigure" : "start", Quoted(tag)));
    for (const std::string& warning : warnings)
      logger::Warning("amneziawgnet: outbound {}: {}", Quoted(tag), warning);
  }
  if (keepsTunnel && known->second.DNS != wanted.DNS)
    loop_->Call([&]() REQUIRES(mutex_) {
      auto& exit = exits_.at(tag);
      exit.Names = namesFor(outbound, *exit.Tunnel);
    });
  running_[tag] = std::move(wanted);
  return {};
}

Result<void> Outbounds::start(const OutboundInstance& outbound, net::wireguard::Config config) {
  Tunnel::Options options{.Addresses = outbound.Address, .MTU = mtuOf(outbound)};
  if (!sources_.Environment.Get("AMNEZIAWGNET_DEBUG").empty()) options.DebugName = "(awg#0) ";
  Result<void> started;
  loop_->Call([&]() REQUIRES(mutex_) {
    auto tunnel = Tunnel::Open(*loop_, options, {});
    if (tunnel) started = (*tunnel)->Configure(std::move(config));
    else started = tl::unexpected(std::move(tunnel).error());
    if (!started) return;
    auto names = namesFor(outbound, **tunnel);
    exits_[outbound.Tag] = {*std::move(tunnel), std::move(names)};
  });
  if (started)
    logger::Info("amneziawgnet: started embedded outbound {} ({} peers)", outbound.Tag,
                 outbound.Peers.size());
  return started;
}

void Outbounds::stop(const std::string& tag) {
  loop_->Call([&] { exits_.erase(tag); });
  running_.erase(tag);
}

std::unique_ptr<TunnelResolver> Outbounds::namesFor(const OutboundInstance& outbound, Tunnel& tunnel) {
  std::vector<net::Ip> addresses;
  for (const std::string& address : outbound.Address)
    if (const auto ip = net::Ip::Parse(address.substr(0, address.find('/')))) addresses.push_back(*ip);
  return std::make_unique<TunnelResolver>(*loop_, tunnel.Inside(), addresses, outbound.DNS);
}

}  // namespace servers::amneziawg
