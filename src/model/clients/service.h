// Whether a client is served, and if not, why. It is decided here alone: the pages, the client's own page,
// his apps, the bots and the API only put it into words.
//
//   const ClientService service = ServiceOf(facts, now);
//   if (!service.IsServed) tell(service.Hindrances.front());
//
// The database knows a part of the facts (store/views/service.h), the running panel the rest
// (host/hindrances.h). No input or output.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

// Connections may outlive a change of their inbound. The core ends what has been idle for this time.
inline constexpr UnixMs Outliving = 5 * 60'000;

// Something that keeps a client from being served as he should be.
struct Hindrance {
  static constexpr std::string_view Ended = "ended";  // his time is over
  static constexpr std::string_view UsedUp = "usedUp";
  static constexpr std::string_view Off = "off";  // the operator has switched him off
  static constexpr std::string_view NoServer = "noServer";  // he is on no inbound
  static constexpr std::string_view InboundOff = "inboundOff";  // so are all of his
  static constexpr std::string_view BeyondIPs = "beyondIps";
  static constexpr std::string_view CoreStopped = "coreStopped";
  static constexpr std::string_view ServerAway = "serverAway";  // the node doesn't answer
  static constexpr std::string_view LeftOut = "leftOut";  // the core can't serve the inbound
  static constexpr std::string_view OldSubscription = "oldSubscription";
  static constexpr std::string_view OldLink = "oldLink";
  static constexpr std::string_view BeyondDevices = "beyondDevices";
  static constexpr std::string_view UnnamedDevice = "unnamedDevice";

  std::string Reason;
  std::vector<std::int64_t> Inbounds;  // where it holds; empty: wherever he is

  bool operator==(const Hindrance&) const = default;
  static std::span<const Field> Fields();
};

// A reason holds from what begins it until what ends it. No clock ends it meanwhile.
struct ReasonSpan {
  std::string_view Reason;
  const char* Since;
  const char* Until;
};
inline constexpr ReasonSpan ReasonSpans[] = {
    {Hindrance::Ended, "his time is over", "he is extended or renewed"},
    {Hindrance::UsedUp, "his traffic is used up", "he gets more, or his traffic is reset"},
    {Hindrance::Off, "the operator has switched him off", "he is switched on or renewed"},
    {Hindrance::NoServer, "he is on no inbound", "he is put on one"},
    {Hindrance::InboundOff, "all of his inbounds are switched off", "one is switched on"},
    {Hindrance::BeyondIPs, "a device goes on trying to connect beyond his IP limit",
     "he has kept within it for some minutes, or gets another"},
    {Hindrance::CoreStopped, "the core of his server has stopped", "it runs"},
    {Hindrance::ServerAway, "the node doesn't answer", "it answers"},
    {Hindrance::LeftOut, "the core can't serve the inbound", "it serves it"},
    {Hindrance::OldSubscription,
     "the inbound refuses what his apps were told, he was moved to others, or a refused device may come in "
     "now",
     "they update the subscription, or the change is taken back"},
    {Hindrance::OldLink, "the same, for whoever never fetches a subscription",
     "he connects, or the change is taken back"},
    {Hindrance::BeyondDevices, "a device was refused for want of a place",
     "there is one, or it asks no more"},
    {Hindrance::UnnamedDevice, "an app was refused, as it names no device",
     "he has no limit, uses another app, or it asks no more"},
};

struct ClientService {
  bool IsServed = true;  // somewhere, if maybe not by all of his inbounds
  std::vector<Hindrance> Hindrances;  // the most important first; none if all is well

  bool operator==(const ClientService&) const = default;
};

// Apps that were refused a subscription, and go on asking for it.
struct DeviceRefusals {
  bool HasSurplus = false;  // on a device for which there is no place
  bool HasUnnamed = false;  // naming no device
  bool MayReturn = false;  // it would be let in now
};

// Some apps and links know an inbound by what was told of it in this period.
struct ToldPeriod {
  UnixMs Since = 0;
  UnixMs Until = 0;

  bool Has(UnixMs moment) const { return Since <= moment && moment < Until; }
  bool operator==(const ToldPeriod&) const = default;
};

struct ServiceFacts {
  // An inbound of the client.
  struct Place {
    std::int64_t Inbound = 0;
    bool Enable = false;
    std::string_view Hindrance;  // CoreStopped, ServerAway, LeftOut or ""
    UnixMs Since = 0;  // see ClientInbound::CreatedAt
    std::vector<ToldPeriod> Refused;  // whoever was told of the inbound then can't connect
  };

  bool Enable = false;
  std::string EndedBy;  // see EndedByQuota
  UnixMs ExpiryTime = 0;
  std::int64_t Total = 0;
  std::int64_t Used = 0;
  UnixMs CreatedAt = 0;
  UnixMs LastOnline = 0;  // 0: never
  UnixMs LastSubFetch = 0;  // 0: never
  std::vector<Place> Places;
  bool HasOtherServers = false;  // his subscription has links of servers elsewhere
  bool IsBeyondIPs = false;
  DeviceRefusals Refused;
};

ClientService ServiceOf(const ServiceFacts& facts, UnixMs now);

// One of the clients who share a subscription.
struct Sharer {
  ClientService Service;
  std::vector<std::int64_t> Inbounds;  // his
};

// Returns the service of the subscription: that of whoever is served best, and what hinders the servers of
// the others.
ClientService Together(const std::vector<Sharer>& sharers);
