// Tells whether an address and port lead back to this server, and to which of its inbounds.
//
//   OwnInbounds own(hosts);
//   for (const Inbound& inbound : enabled) own.Add(inbound);
//   for (const OwnInbound* inbound : own.At({"example.com", 443}, Tcp)) ...
#pragma once

#include <functional>

#include "core/config/document.h"
#include "core/config/servers.h"
#include "model/inbounds/inbound.h"
#include "model/ports.h"
#include "net/own_hosts.h"

namespace core {

// Returns the site that an inbound poses as by REALITY; nullopt for none, and for a Unix socket.
std::optional<Destination> PosedSite(const json::value& stream);

struct OwnInbound {
  std::string Tag;
  std::string Protocol;
  std::string Listen;
  std::int64_t Port = 0;
  unsigned Transports = 0;  // see model/ports.h
  std::string_view Settings;  // JSON, with its clients

  // Where it sends connections of strangers as they come: the site that it poses as, its fallbacks, or what a
  // tunnel forwards to.
  std::vector<Destination> Sites;
  unsigned SiteTransports = 0;
};

class OwnInbounds {
 public:
  // Tells of a tunnel whether this machine itself connects to what it forwards to, see LeavesDirectly.
  // Through a proxy, the same address may be another machine's.
  using IsDirect = std::function<bool(const OwnInbound&)>;

  explicit OwnInbounds(
      net::OwnHosts& hosts, IsDirect isDirect = [](const OwnInbound&) { return true; })
      : hosts_(hosts), isDirect_(std::move(isDirect)) {}

  // The inbound must outlive this object. `fallbacks` are those that are stored apart from it, see
  // store/inbounds/fallbacks.h.
  void Add(const ::Inbound& inbound, const json::array& fallbacks = {});
  void Add(const InboundConfig& inbound);

  // The inbound that was added last.
  const OwnInbound& Last() const { return all_.back(); }
  void RemoveLast() { all_.pop_back(); }

  // Returns the inbounds that a connection from this machine would reach over one of the transports. A name
  // that nobody has looked up yet leads nowhere; see net::OwnHosts.
  std::vector<const OwnInbound*> At(const Destination& destination, unsigned transports) const;

  // Returns how strangers come back to an inbound that sends them on, in words that follow its name, or "" if
  // they don't. They would go round until the core has no socket left for anybody.
  std::string CircleOf(const OwnInbound& inbound) const;

 private:
  void add(OwnInbound inbound, const json::value& stream, const json::array& fallbacks);

  net::OwnHosts& hosts_;
  const IsDirect isDirect_;
  std::vector<OwnInbound> all_;
};

}  // namespace core
