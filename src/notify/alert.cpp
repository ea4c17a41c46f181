/*
 * Turns events into alerts. factsOf picks a builder by the event's type, the builder takes the
 * facts from the payload, and AlertOf adds the time and whether a stranger caused it. SubjectOf,
 * ValueOf and KindOf read finished alerts, and KindOf builds on the other two.
 */
#include "notify/alert.h"

#include "model/events.h"

namespace notify {
namespace {

using Facts = std::map<Fact, std::string>;

void addDelay(Facts& facts, std::int64_t delay) {
  // A delay of 0 or less leaves no fact, so no channel gets it as a measured one.
  if (delay > 0) facts[Fact::Delay] = std::to_string(delay);
}

void add(Facts& facts, Fact fact, const std::string& value) {
  if (!value.empty()) facts[fact] = value;
}

Alert nodeAlert(const Event& event) {
  Alert alert{event.Type == "node.up" ? Occasion::NodeUp : Occasion::NodeDown, {{Fact::Node, event.Source}}};
  // Given a pointer, any_cast returns null for a missing or different payload instead of throwing.
  // The alert then names just the node.
  const auto* data = std::any_cast<NodeHealthData>(&event.Data);
  if (data && alert.About == Occasion::NodeUp) addDelay(alert.Facts, data->LatencyMs);
  if (data && alert.About == Occasion::NodeDown) add(alert.Facts, Fact::Error, data->XrayError);
  return alert;
}

Alert outboundAlert(const Event& event) {
  Alert alert{event.Type == "outbound.up" ? Occasion::OutboundUp : Occasion::OutboundDown,
              {{Fact::Outbound, event.Source}}};
  const auto* data = std::any_cast<OutboundHealthData>(&event.Data);
  // The delay is told for both occasions here, whereas nodeAlert tells it only for a node that is
  // up.
  if (data) addDelay(alert.Facts, data->Delay);
  if (data && alert.About == Occasion::OutboundDown) add(alert.Facts, Fact::Error, data->Error);
  return alert;
}

std::optional<Alert> loadAlert(Occasion about, const Event& event, const EventFilter& filter) {
  const auto threshold = ExceededThreshold(filter, event);
  if (!threshold) return std::nullopt;
  // This form of any_cast throws for another payload. It relies on ExceededThreshold giving a
  // threshold only for events that carry SystemMetricData. A load of 93.456 is written as 93.46.
  const double percent = std::any_cast<SystemMetricData>(event.Data).Percent;
  return Alert{
      about,
      {{Fact::Percent, fmt::format("{:.2f}", percent)}, {Fact::Threshold, std::to_string(*threshold)}}};
}

Alert crashAlert(const Event& event) {
  const auto* error = std::any_cast<std::string>(&event.Data);
  return {Occasion::CoreCrash, error ? Facts{{Fact::Error, *error}} : Facts()};
}

Alert disturbanceAlert(const Event& event) {
  Alert alert{Occasion::Disturbance, {{Fact::Client, event.Source}}};
  if (const auto* what = std::any_cast<std::string>(&event.Data)) add(alert.Facts, Fact::Error, *what);
  return alert;
}

Alert loginAlert(const Event& event) {
  const auto* data = std::any_cast<LoginEventData>(&event.Data);
  // Without its data a login counts as failed, and the event's source becomes its subject in place
  // of the address.
  if (!data) return {Occasion::FailedLogin, {{Fact::Source, event.Source}}};
  // Any status other than success makes it a failed login.
  Alert alert{data->Status == "success" ? Occasion::Login : Occasion::FailedLogin,
              {{Fact::Username, data->Username}, {Fact::Address, data->IP}}};
  if (alert.About == Occasion::FailedLogin) add(alert.Facts, Fact::Reason, data->Reason);
  add(alert.Facts, Fact::Time, data->Time);
  return alert;
}

std::optional<Alert> factsOf(const Event& event, const EventFilter& filter) {
  if (event.Type == "node.up" || event.Type == "node.down") return nodeAlert(event);
  if (event.Type == "outbound.up" || event.Type == "outbound.down") return outboundAlert(event);
  if (event.Type == "cpu.high") return loadAlert(Occasion::CpuHigh, event, filter);
  if (event.Type == "memory.high") return loadAlert(Occasion::MemoryHigh, event, filter);
  if (event.Type == "xray.crash") return crashAlert(event);
  if (event.Type == "client.disturbs") return disturbanceAlert(event);
  if (event.Type == "panel.copy") return Alert{Occasion::Copy, {{Fact::Node, event.Source}}};
  if (event.Type == "login.attempt") return loginAlert(event);
  return std::nullopt;
}

bool namesSubject(Fact fact) {
  // Has no default, so that compilers can warn when a new fact is missing here. The return after
  // it covers numbers that are no enumerator.
  switch (fact) {
    case Fact::Node:
    case Fact::Outbound:
    case Fact::Address:
    case Fact::Source:
    case Fact::Client: return true;
    case Fact::Error:
    case Fact::Delay:
    case Fact::Percent:
    case Fact::Threshold:
    case Fact::Username:
    case Fact::Reason:
    case Fact::Time:
    case Fact::Count: return false;
  }
  return false;
}

}  // namespace

std::optional<Alert> AlertOf(const Event& event, const EventFilter& filter) {
  auto alert = factsOf(event, filter);
  if (!alert) return alert;
  alert->Time = event.Timestamp;
  alert->IsByStranger = event.IsByStranger;
  return alert;
}

std::optional<Fact> SubjectOf(const Alert& alert) {
  // Goes through the facts in the order of the enumeration, and the first that names a subject
  // wins. For a login with username and address, Username is passed over and Address returned.
  for (const auto& [fact, value] : alert.Facts)
    if (namesSubject(fact)) return fact;
  return std::nullopt;
}

std::string KindOf(const Alert& alert) {
  const auto subject = SubjectOf(alert);
  // A node called a that is down gives 1:a. A high CPU load has no subject and gives just 5, so
  // such alerts count as repeats whatever their percentage.
  return std::to_string(static_cast<int>(alert.About)) + (subject ? ":" + ValueOf(alert, *subject) : "");
}

std::string ValueOf(const Alert& alert, Fact fact) {
  const auto found = alert.Facts.find(fact);
  return found == alert.Facts.end() ? "" : found->second;
}

}  // namespace notify
