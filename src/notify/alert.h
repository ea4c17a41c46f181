// An event as plain facts, from which each channel makes a message in its own form. Facts without a value are
// left out.
//
// Alerts that wait are stored with the numbers of occasions and facts, for the next process. So new ones come
// last in these lists.
#pragma once

#include "notify/event_filter.h"

namespace notify {

// Each occasion needs a row in the `forms` of every channel's alerts.cpp, or they don't compile.
enum class Occasion {
  NodeUp,
  NodeDown,
  OutboundUp,
  OutboundDown,
  CoreCrash,
  CpuHigh,
  MemoryHigh,
  Login,
  FailedLogin,
  Disturbance,  // by a client
  Copy,  // of this panel leads the same nodes
  Count  // how many there are
};
inline constexpr std::size_t Occasions = static_cast<std::size_t>(Occasion::Count);

enum class Fact {
  Node,  // its name
  Outbound,  // its tag
  Error,
  Delay,  // in milliseconds
  Percent,  // the load, with two decimals
  Threshold,  // in percent
  Username,  // escaped for HTML, unlike all others
  Address,
  Reason,
  Time,  // local
  Source,  // of a login about which nothing else is known
  Client,  // his email
  Count  // how many there are
};
inline constexpr std::size_t KindsOfFacts = static_cast<std::size_t>(Fact::Count);

struct Alert {
  Occasion About = Occasion::CoreCrash;
  std::map<Fact, std::string> Facts;
  UnixMs Time = 0;
  bool IsByStranger = false;  // anybody can cause any number of these
};

// Returns nullopt for an event that has no Occasion, and for a load that doesn't exceed the filter's
// threshold.
std::optional<Alert> AlertOf(const Event& event, const EventFilter& filter);

// Returns "" if there is no such fact.
std::string ValueOf(const Alert& alert, Fact fact);

// Returns the fact that names what the alert is about, such as its node, or nullopt if none does.
std::optional<Fact> SubjectOf(const Alert& alert);

// Returns the same text for alerts that repeat each other: the occasion and the subject's name.
std::string KindOf(const Alert& alert);

}  // namespace notify
