// The current status of the machine and the core, and the history of their metrics.
#include "api/frame/answer.h"
#include "api/frame/history.h"
#include "api/routes/tables.h"
#include "base/encoding/hash.h"
#include "model/meanings.h"
#include "runtime/node/headers.h"
#include "wiring/host.h"
#include "wiring/nodes.h"
#include "wiring/runtime.h"

namespace api {
namespace {

// Returns what other masters claim, see runtime/node/leadership.h.
std::string othersThan(const Services& panel, const web::Request& request) {
  // Meet is given the SHA-256 of the whole Authorization header, so the token's own text goes no
  // further than this function. The sender and the claim are copied into strings of their own.
  return panel.Nodes.MasterCalls.Meet(
      {.Token = Sha256(request.GetHeader("Authorization")),
       .Process = std::string(request.GetHeader(runtime::NodeTransport::SenderHeader)),
       .Claim = std::string(request.GetHeader(runtime::ClaimHeader))});
}

// A master that managed itself would count its own traffic again and again. It asks every few seconds, so its
// refusal isn't logged.
Answer status(const Services& panel, web::Request& request) {
  using runtime::NodeTransport;
  // This test has to stand before othersThan: a call that is refused here doesn't reach
  // MasterCalls, and so isn't taken for one from another master.
  if (panel.Runtime.NodeTransport.HasSent(request.GetHeader(NodeTransport::SenderHeader))) {
    web::Response refusal = Envelope(false, "this panel can't be its own node");
    SayFault(refusal, {"address", "own"});
    return refusal;
  }
  // The envelope is built by hand, since two headers have to be added before it is returned.
  // SenderHeader names this process in the answer just as callers name theirs in the request. A
  // refused call gets neither header.
  web::Response response = Envelope(true, "", ToJson(panel.Host.Monitor.CurrentStatus()));
  response.Headers.push_back({NodeTransport::SenderHeader, panel.Runtime.NodeTransport.Process()});
  response.Headers.push_back({runtime::OthersHeader, othersThan(panel, request)});
  return response;
}

Answer getFail2banStatus(const Services& panel, web::Request&) {
  return panel.Host.Monitor.Fail2ban.GetFail2banStatus();
}

Answer getXrayMetricsState(const Services& panel, web::Request&) {
  return panel.Host.Monitor.CoreMetrics.State();
}

Answer getXrayObservatory(const Services& panel, web::Request&) {
  return panel.Host.Monitor.CoreMetrics.ObservatorySnapshot();
}

// One point of the older-style CPU list, whose value is sent under the key "cpu". The other
// histories here are answered as MetricSample, so a change of those keys doesn't touch this list,
// and the other way round.
struct CpuPoint {
  std::int64_t T = 0;
  double Cpu = 0;

  // The array is static, so the span stays valid after the return. The JSON keys come from this
  // table and not from the member names: T is sent as "t".
  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&CpuPoint::T>("t").Means("the start of the interval: Unix time in seconds"),
        Key<&CpuPoint::Cpu>("cpu").Means(InPercent)};
    return fields;
  }
};

// Reads the series that the general history also offers for the metric cpu, but as CpuPoint. The
// bucket isn't looked at here: PointsOf gets the whole request. By the route's summary an answer
// has 60 steps, so a bucket of 2 s spans 2 minutes and one of 10080 s spans 604800 s, which is 7
// days.
Answer getCpuHistoryBucket(const Services& panel, web::Request& request) {
  const host::Monitor& monitor = panel.Host.Monitor;
  return PointsOf<CpuPoint>(monitor.SystemHistory, monitor.SystemMetricKey("cpu"), request, panel.Now());
}

// The name from the path is checked before a key is made of it, so an unknown metric ends as an
// error and not as an empty history.
Answer getMetricHistoryBucket(const Services& panel, web::Request& request) {
  const std::string& metric = request.Parameters.at("metric");
  if (!host::IsSystemMetric(metric)) return Answer(Fail("unknown metric")).Saying("invalid metric");
  const host::Monitor& monitor = panel.Host.Monitor;
  return PointsOf(monitor.SystemHistory, monitor.SystemMetricKey(metric), request, panel.Now());
}

// Differs from the system's history in that the metric's name is itself the key in CoreHistory.
// IsXrayMetric therefore decides which series can be read here, and it keeps this route from
// reaching the delays of outbounds, which lie in the same store.
Answer getXrayMetricsHistoryBucket(const Services& panel, web::Request& request) {
  const std::string& metric = request.Parameters.at("metric");
  if (!host::IsXrayMetric(metric)) return Answer(Fail("unknown metric")).Saying("invalid metric");
  return PointsOf(panel.Host.Monitor.CoreHistory, metric, request, panel.Now());
}

// Tags aren't a fixed list as the metrics are. What counts is whether CoreMetrics knows the tag at
// the time of the request.
Answer getXrayObservatoryHistoryBucket(const Services& panel, web::Request& request) {
  const std::string& tag = request.Parameters.at("tag");
  if (!panel.Host.Monitor.CoreMetrics.HasObservatoryTag(tag))
    return Answer(Fail("unknown observatory tag")).Saying("invalid tag");
  // ObsHistoryKey's result is dereferenced without a test, so this line counts on the check above
  // to have turned unknown tags away.
  return PointsOf(panel.Host.Monitor.CoreHistory, *core::XrayMetricsService::ObsHistoryKey(tag), request,
                  panel.Now());
}

// The names after a colon in a pattern are those that the handlers look up with Parameters.at, so
// both have to be changed together. The status is the one route here that also admits the scope
// NodeSync. A field that a route leaves out, such as Scopes for fail2ban, takes the default of
// Route.
constexpr Route serverStatusRoutes[] = {
    {.Method = "GET",
     .Pattern = "/server/status",
     .Scopes = Monitor | NodeSync,
     .Handler = status,
     .Summary = "Tell how the machine and the core are",
     .Reply = Shape<host::Status>()},
    {.Method = "GET",
     .Pattern = "/server/fail2banStatus",
     .Handler = getFail2banStatus,
     .Summary = "Tell whether fail2ban can act on the limits of addresses",
     .Reply = Shape<host::Fail2banStatus>()},
    {.Method = "GET",
     .Pattern = "/server/cpuHistory/:bucket",
     .Scopes = Monitor,
     .Handler = getCpuHistoryBucket,
     .Summary = "The use of the processors in 60 steps of 2, 30, 60, 180, 360, 720, 1440, 2880 or 10080 s",
     .Reply = ListShape<CpuPoint>()},
    {.Method = "GET",
     .Pattern = "/server/history/:metric/:bucket",
     .Scopes = Monitor,
     .Handler = getMetricHistoryBucket,
     .Summary = "The history of cpu, mem, swap, netUp, netDown, pktUp, pktDown, diskRead, diskWrite, "
                "diskUsage, tcpCount, udpCount, online, load1, load5 or load15",
     .Reply = ListShape<MetricSample>()},
    {.Method = "GET",
     .Pattern = "/server/xrayMetricsState",
     .Scopes = Monitor,
     .Handler = getXrayMetricsState,
     .Summary = "Tell whether the core's own figures can be read",
     .Reply = Shape<core::XrayMetricsState>()},
    {.Method = "GET",
     .Pattern = "/server/xrayMetricsHistory/:metric/:bucket",
     .Scopes = Monitor,
     .Handler = getXrayMetricsHistoryBucket,
     .Summary = "The history of the core's xrAlloc, xrSys, xrHeapObjects, xrNumGC or xrPauseNs",
     .Reply = ListShape<MetricSample>()},
    {.Method = "GET",
     .Pattern = "/server/xrayObservatory",
     .Scopes = Monitor,
     .Handler = getXrayObservatory,
     .Summary = "List the outbounds that the core probes",
     .Reply = ListShape<core::ObsTagSnapshot>()},
    {.Method = "GET",
     .Pattern = "/server/xrayObservatoryHistory/:tag/:bucket",
     .Scopes = Monitor,
     .Handler = getXrayObservatoryHistoryBucket,
     .Summary = "The history of a probed outbound's delay",
     .Reply = ListShape<MetricSample>()},
};

}  // namespace

std::span<const Route> ServerStatusRoutes() { return serverStatusRoutes; }

}  // namespace api
