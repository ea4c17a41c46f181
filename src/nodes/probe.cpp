/*
 * Turns a node panel's answer to one status request into a heartbeat, and fetches its inbounds or
 * its certificate's fingerprint on request. A probe sends this panel's claim along and hands the
 * claims of other masters to the leadership before it judges the answer. Failures on the way, from
 * the connection to the JSON, end up as a reason and as the node's field to blame. What the panel
 * reports is bounded or normalized here before it gets into the heartbeat, as it comes from
 * another machine. The variants that use an outbound differ only in the transport they pass on.
 */
#include "nodes/probe.h"

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/text/text.h"
#include "net/client_stream.h"
#include "net/dial.h"
#include "runtime/node/headers.h"
#include "runtime/node/presentable.h"

namespace nodes {
namespace {

constexpr std::size_t longestStatus = 1 << 20;

// The part of a panel's status that its master reads.
struct Memory {
  double Current = 0;
  double Total = 0;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&Memory::Current>("current"), Key<&Memory::Total>("total")};
    return fields;
  }
};

struct CoreStatus {
  std::string Version;
  std::string State;
  std::string ErrorMsg;
  core::RefusedInbounds LeftOut;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&CoreStatus::Version>("version"), Key<&CoreStatus::State>("state"),
                                       Key<&CoreStatus::ErrorMsg>("errorMsg"),
                                       Nested<&CoreStatus::LeftOut>("leftOut")};
    return fields;
  }
};

struct NetRates {
  std::int64_t Up = 0;
  std::int64_t Down = 0;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&NetRates::Up>("up"), Key<&NetRates::Down>("down")};
    return fields;
  }
};

// For the part "reality", the reason holds one line per inbound, which unservedIn takes apart.
struct Trouble {
  std::string Part;
  std::string Reason;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&Trouble::Part>("part"), Key<&Trouble::Reason>("reason")};
    return fields;
  }
};

struct PanelStatus {
  double Cpu = 0;
  std::vector<std::string> UnavailableMetrics;
  Memory Mem;
  CoreStatus Xray;
  std::vector<Trouble> Troubles;
  std::string PanelVersion;
  std::string PanelGuid;
  std::int64_t Uptime = 0;
  NetRates NetIO;
  std::vector<std::string> BeyondIPs;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&PanelStatus::Cpu>("cpu"),
        Key<&PanelStatus::UnavailableMetrics>("unavailableMetrics"),
        Nested<&PanelStatus::Mem>("mem"),
        Nested<&PanelStatus::Xray>("xray"),
        Nested<&PanelStatus::Troubles>("troubles"),
        Key<&PanelStatus::PanelVersion>("panelVersion"),
        Key<&PanelStatus::PanelGuid>("panelGuid"),
        Key<&PanelStatus::Uptime>("uptime"),
        Nested<&PanelStatus::NetIO>("netIO"),
        Key<&PanelStatus::BeyondIPs>("beyondIps"),
    };
    return fields;
  }
};

// The envelope around a panel's answer. Obj is optional so that a panel without a status yet can
// be told from one that reports zeros. The type of Fault needs its leading colons, because the
// member of the same name hides it.
struct Reply {
  bool Success = false;
  std::string Msg;
  std::optional<PanelStatus> Obj;
  std::optional<::Fault> Fault;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&Reply::Success>("success"), Key<&Reply::Msg>("msg"),
                                       Nested<&Reply::Obj>("obj"), Nested<&Reply::Fault>("fault")};
    return fields;
  }
};

Result<PanelStatus> statusIn(const net::Response& answer) {
  // A status that says something about the token blames the token; with others, such as 404 from
  // some unrelated web server, the address is the likelier mistake.
  if (answer.Status != 200)
    return FailAt(runtime::FaultOfToken(answer.Status).value_or(Fault{"address"}),
                  "HTTP {} from remote panel", answer.Status);
  auto reply = TRY(Wrap(FromJson<Reply>(answer.Body), "decode response"));
  if (!reply.Success)
    return FailAt(reply.Fault.value_or(Fault{"address"}), "remote returned success=false: {}", reply.Msg);
  // Success without a status counts as a failure too, or the node would appear online with nothing
  // but zeros.
  if (!reply.Obj) return Fail("remote panel reported no status yet; it may still be starting up");
  return *std::move(reply.Obj);
}

std::vector<std::string> presentableWords(std::vector<std::string> words) {
  constexpr std::size_t most = 20;
  // The minimum keeps resize from padding a short list with empty words.
  words.resize(std::min(words.size(), most));
  for (std::string& word : words) word = runtime::Presentable(word);
  return words;
}

// Returns why inbounds aren't served, by tag. A REALITY inbound whose site is away runs, but lets nobody in.
std::map<std::string, std::string> unservedIn(const PanelStatus& status) {
  constexpr std::string_view before = "inbound \"", after = "\": ";
  std::map<std::string, std::string> unserved;
  // These go in first, and emplace doesn't overwrite: a tag that the core has refused keeps that
  // reason even if a trouble names it as well.
  for (const core::RefusedPart& inbound : status.Xray.LeftOut)
    unserved.emplace(inbound.Tag, runtime::Presentable(inbound.Reason));
  for (const auto& [part, reason] : status.Troubles) {
    if (part != "reality") continue;
    // A line such as: inbound "in-443": site is away, yields the tag in-443 and the reason "site
    // is away". Lines of another form are skipped.
    for (const std::string_view line : LinesOf(reason))
      if (const auto end = line.find(after); line.starts_with(before) && end != line.npos)
        unserved.emplace(line.substr(before.size(), end - before.size()),
                         runtime::Presentable(line.substr(end + after.size())));
  }
  return unserved;
}

// Returns the first of them. Pages and this panel's own masters get them every few seconds, too.
std::vector<std::string> fewNames(std::vector<std::string> names) {
  constexpr std::size_t longest = 50'000;  // bytes, enough for some thousand clients
  // Each name counts 3 bytes more than its length, so of names with 22 bytes 2000 fit, at 25 each.
  // Counting stops at the first name that exceeds the limit, even if a shorter one follows.
  std::size_t length = 0, count = 0;
  while (count < names.size() && (length += names[count].size() + 3) <= longest) ++count;
  names.resize(count);
  return names;
}

// A GUID that is too long or that Presentable would change is dropped rather than shortened or
// altered, since an altered one would be a different identity and might match another node.
std::string guidIn(const PanelStatus& status) {
  constexpr std::size_t longest = 64;
  const std::string& guid = status.PanelGuid;
  return guid.size() <= longest && runtime::Presentable(guid) == guid ? guid : "";
}

double percentage(double share) { return std::clamp(share, 0.0, 100.0); }

// Returns 0 for a difference that the answer's way may explain.
std::int64_t clockAheadSecs(const net::Response& answer, UnixMs now) {
  constexpr std::int64_t tolerance = 60;
  std::tm parts = {};
  const std::string date(answer.GetHeader("Date"));
  // Without a date in this form there is nothing to compare, which counts as no difference.
  if (!::strptime(date.c_str(), "%a, %d %b %Y %H:%M:%S GMT", &parts)) return 0;
  // The header is in GMT, hence timegm and not mktime, which would apply the local time zone. A
  // node 90 s ahead yields 90, one 75 s behind -75, and one 45 s off 0.
  const std::int64_t ahead = ::timegm(&parts) - now / 1000;
  return std::abs(ahead) > tolerance ? ahead : 0;
}

// Which value of the node keeps it from answering.
Fault faultOf(const Node& node, const Error& error) {
  if (error.Fault) return *error.Fault;
  if (error.Is(net::PlainHttpAnswer)) return {"scheme", "plain"};
  if (error.Is(net::PrivateAddress)) return {"allowPrivateAddress"};
  if (error.Is(net::CertificateRefused))
    return {node.TlsVerifyMode == "pin" ? "pinnedCertSha256" : "tlsVerifyMode"};
  return {"address"};
}

std::string reasonOf(const Error& error) {
  if (!error.Is(net::PlainHttpAnswer)) return error.Text;
  return "the server speaks HTTP, not HTTPS; set the node scheme to http";
}

}  // namespace

NodeHeartbeat Prober::probe(const Context& context, const Node& node,
                            const runtime::NodeTransport& transport) const {
  // The time is set before the outcome is known, so a failed probe carries it as well. The clock
  // counts milliseconds, the heartbeat seconds.
  NodeHeartbeat beat{{.LastHeartbeat = clock_() / 1000}, node.Id};
  const auto answer = transport.Send(
      context, node, "panel/api/server/status",
      {.Headers = {{runtime::ClaimHeader, leadership_.Claim(node.Id)}}, .BodyLimit = longestStatus});
  // Comes before the status is looked at: claims of other masters count even if the answer turns
  // out to be an error.
  if (answer) leadership_.Hear(node.Id, answer->GetHeader(runtime::OthersHeader));
  const auto status = answer ? statusIn(*answer) : tl::unexpected(answer.error());
  // From here a failed probe returns early, so its figures, GUID and process keep their defaults.
  if (!status) {
    beat.LastError = runtime::Presentable(reasonOf(status.error()));
    beat.Fault = faultOf(node, status.error());
    return beat;
  }
  beat.Status = "online";
  // Dividing one duration by another gives a plain number, here of milliseconds until the first
  // byte; the time for reading the body isn't included.
  beat.LatencyMs = answer->FirstByte / std::chrono::milliseconds(1);
  beat.XrayVersion = runtime::Presentable(status->Xray.Version);
  beat.PanelVersion = runtime::Presentable(status->PanelVersion);
  beat.CpuPct = percentage(status->Cpu);
  // A total of 0 would divide by zero, so it yields 0 percent. With 3 of 4 GiB in use the result
  // is 75.
  beat.MemPct = status->Mem.Total > 0 ? percentage(status->Mem.Current * 100 / status->Mem.Total) : 0;
  beat.UptimeSecs = status->Uptime;
  beat.UnavailableMetrics = presentableWords(status->UnavailableMetrics);
  beat.NetUp = status->NetIO.Up;
  beat.NetDown = status->NetIO.Down;
  beat.XrayState = runtime::Presentable(status->Xray.State);
  beat.XrayError = runtime::Presentable(status->Xray.ErrorMsg);
  beat.ClockAheadSecs = clockAheadSecs(*answer, clock_());
  beat.Guid = guidIn(*status);
  beat.LeftOut = unservedIn(*status);
  beat.BeyondIPs = fewNames(status->BeyondIPs);
  beat.Process = answer->GetHeader(runtime::NodeTransport::SenderHeader);
  return beat;
}

// The work has to be done when this returns, because both callers fill a local variable in it by
// reference. It must not keep the transport, which may be a temporary made for the proxy.
void Prober::withOutbound(const Node& node,
                          const std::function<void(const runtime::NodeTransport&)>& work) const {
  if (node.OutboundTag.empty()) return work(transport_);
  bridges_.With(node.OutboundTag, [&](const std::string& proxyUrl) {
    // An empty URL means that no bridge is there to go through, so the plain transport is used.
    work(proxyUrl.empty() ? transport_ : transport_.Through(proxyUrl));
  });
}

NodeHeartbeat Prober::ProbeWithOutbound(const Context& context, const Node& node) const {
  NodeHeartbeat beat;
  withOutbound(node, [&](const auto& transport) { beat = probe(context, node, transport); });
  return beat;
}

Result<std::vector<runtime::RemoteInboundOption>> Prober::GetRemoteInboundOptions(const Context& context,
                                                                                  const Node& node) const {
  Result<std::vector<runtime::RemoteInboundOption>> inbounds;
  withOutbound(node, [&](const auto& transport) {
    inbounds = runtime::Remote(node, transport).ListInboundOptions(context);
  });
  // The fault is added here because the caller gets a bare error, not a heartbeat with a field for
  // it.
  return inbounds ? std::move(inbounds) : FailAt(faultOf(node, inbounds.error()), inbounds.error());
}

Result<std::string> FetchCertFingerprint(const Context& context, const Node& node) {
  if (node.Scheme == "http") return Fail("certificate pinning is only available for https nodes\n");
  const auto reach = node.AllowPrivateAddress ? net::Reach::Private : net::Reach::Public;
  // The cast loses nothing for a port that ToNode has let through, as that is within 1-65535.
  net::ClientStream server(
      TRY(net::Dial(context, node.Address, static_cast<std::uint16_t>(node.Port), reach)));
  // Any certificate is accepted, since the operator wants to see the fingerprint of one that may
  // not verify, such as a self-signed one.
  const auto session = TRY(server.StartTls(context, {.Host = node.Address, .AnyCertificate = true}));
  if (session.Chain.empty()) return Fail("node did not present a TLS certificate\n");
  // A TLS server sends its own certificate first and those of its issuers after it, so the front
  // is the one to pin.
  return Base64Encode(Sha256(session.Chain.front()));
}

}  // namespace nodes
