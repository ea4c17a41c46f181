/*
 * Turns an inbound from a request into a draft that can be stored. Draft::Of parses and normalizes
 * it, and Complete first judges it and then fills in what TUIC, MTProto or AmneziaWG need; other
 * protocols are only judged. Edits go to the parsed settings, so the inbound's settings text is
 * out of date until Finish, while the stream text is already rewritten when it is normalized. The
 * replaced inbound decides which faults are tolerated and which values carry over.
 */
#include "changes/inbounds/draft.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/clients/rules.h"
#include "model/inbounds/settings.h"
#include "model/protocols.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/mtproto.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/tuic.h"
#include "model/stream/checks.h"
#include "model/stream/rules.h"
#include "net/listen_trial.h"
#include "servers/amneziawg/device_text.h"
#include "store/inbounds/fallbacks.h"
#include "store/inbounds/ports.h"

namespace changes {
namespace {

Result<void> checkAccounts(const std::string& protocol, const json::value& settings) {
  if (!LacksSocksAccounts(protocol, settings)) return {};
  return FailAt({"accounts"}, "{} inbound with password authentication needs at least one account", protocol);
}

// Apps refuse shorter names, and cut longer ones.
Result<void> checkFakeTlsDomain(const std::string& protocol, const json::value& settings) {
  const std::string domain = Trim(FindText(settings, "fakeTlsDomain"));
  // An empty domain passes, as it is optional here. Lengths 4 and 182 are allowed, 3 and 183 are
  // not, counted in bytes after trimming.
  if (protocol != "mtproto" || domain.empty() || (domain.size() >= 4 && domain.size() <= 182)) return {};
  return FailAt({"fakeTlsDomain"}, "mtproto: the fake-TLS domain must have 4 to 182 characters\n");
}

// All checks run, and judge() reports the first new failure in this order.
std::vector<Result<void>> verdictsOn(const Draft& draft) {
  const std::string& protocol = draft.Inbound.Protocol;
  const json::value& settings = draft.Settings.Root();
  return {ValidateStreamSettings(draft.Stream), ValidateXDriveInbound(protocol, settings, draft.Stream),
          checkAccounts(protocol, settings), checkFakeTlsDomain(protocol, settings),
          ValidateShadowsocks2022Inbound(protocol, settings)};
}

// What is stored already may stay. Otherwise a new rule would keep operators from editing anything else of
// the inbound, and masters from adding clients to it.
Result<void> judge(const Draft& draft, const Inbound* old) {
  for (const Result<void>& verdict : verdictsOn(draft)) {
    if (verdict) continue;
    const auto isSame = [&](const Result<void>& earlier) {
      // Faults are recognized by their text alone. A message that names the protocol or a value
      // therefore counts as a new fault once that part changes.
      return !earlier && earlier.error().Text == verdict.error().Text;
    };
    // The old inbound is parsed and checked only when the new one has failed. If its own settings
    // don't parse, that error is returned instead.
    if (!old || std::ranges::none_of(verdictsOn(TRY(Draft::Of(*old))), isSame)) return verdict;
  }
  return {};
}

// The port through which connections enter the core never changes once stored. A copy of another inbound gets
// its own.
Result<std::int64_t> chooseRoutePort(db::Handle& handle, const Inbound& inbound, std::int64_t stored,
                                     std::int64_t wanted) {
  // A stored port of 30000 beats a wanted 40000. An inbound of a node without a stored port gets
  // 0, which the caller takes as none.
  if (stored > 0 || inbound.NodeID) return stored;
  // The wanted port typically comes with a copied inbound, where it still belongs to the original;
  // then a free one is taken instead.
  if (wanted > 0 && !TRY(store::IsPortOfAnotherInbound(handle, inbound.Id, wanted))) return wanted;
  const auto port = net::ReservedPort::Take();
  if (!port) return Fail("mtproto: could not allocate an Xray egress port: {}\n", port.error().Text);
  return port->Number();
}

Result<void> completeMtproto(db::Handle& handle, const Inbound& inbound, const json::value& stored,
                             SettingsDocument& document) {
  TRY(MtprotoServerOf(document.Root()));
  // Works on a copy, so that an error on the way leaves the document as it was, and so that the
  // two can be compared at the end.
  json::object settings = document.Root().get_object();
  StripMtprotoInboundSecret(settings);
  StripMtprotoInboundAdTag(settings);
  HealMtprotoClientSecrets(settings);
  // Whatever port the request brought is dropped first and only comes back through
  // chooseRoutePort. Without routing through Xray, neither a port nor an outbound tag is left.
  settings.erase("routeXrayPort");
  if (MtprotoRoutesThroughXray(inbound.Protocol, document.Root())) {
    const std::int64_t port =
        TRY(chooseRoutePort(handle, inbound, RouteXrayPort(stored), RouteXrayPort(document.Root())));
    if (port > 0) settings["routeXrayPort"] = port;
  } else {
    settings.erase("outboundTag");
  }
  if (settings != document.Root().get_object()) document.Edit() = std::move(settings);
  return {};
}

Result<void> completeAmneziaWG(const json::value& stored, SettingsDocument& document) {
  // Settings without a server start from the default one. The device check comes after
  // normalizing, so it sees the values that will be stored.
  auto server = TRY(AmneziaWGServerOf(document.Root())).value_or(DefaultAmneziaWGServer());
  TRY(NormalizeAmneziaWGServer(stored, server));
  TRY(Wrap(servers::amneziawg::CheckDevice(server), "amneziawg"));
  json::object form = ToStoredForm(server);
  const json::object* given = FindObject(document.Root(), "server");
  if (!given || *given != form) document.Edit()["server"] = std::move(form);
  // Missing or null clients become an empty array, so that the stored settings hold a list.
  if (const json::value* clients = FindMember(document.Root(), "clients"); !clients || clients->is_null())
    document.Edit()["clients"] = json::array();
  return {};
}

Result<SettingsDocument> readSettings(const Inbound& inbound) {
  const std::string& text = inbound.Settings.Text;
  const bool isAmneziaWG = inbound.Protocol == "amneziawg";
  auto settings = SettingsDocument::Parse(text);
  if (settings) return settings;
  // Empty AmneziaWG settings are read as an empty object, which Complete can fill with defaults.
  // For other protocols the parse error stands.
  if (const std::string trimmed = Trim(text); trimmed.empty() || trimmed == "null")
    return isAmneziaWG ? SettingsDocument::Parse("{}") : std::move(settings);
  if (isAmneziaWG) return Wrap(settings.error(), "amneziawg: invalid settings");
  if (inbound.Protocol == "tuic") return Wrap(settings.error(), "invalid TUIC settings");
  return settings;
}

json::value normalizeStream(Inbound& inbound) {
  // Cleared before parsing, so that a protocol without a stream gets null as its stream too, and
  // the later checks don't judge leftovers.
  if (!ProtocolOf(inbound.Protocol).HasStream) inbound.StreamSettings.Text.clear();
  json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
  // The text is written anew only if normalizing changed something; otherwise it keeps its
  // formatting.
  if (NormalizeStreamSettings(stream)) inbound.StreamSettings.Text = WrittenJson(stream);
  return stream;
}

}  // namespace

Result<Draft> Draft::Of(::Inbound inbound) {
  inbound.TrafficResetDay = NormalizeTrafficResetDay(inbound.TrafficResetDay);
  if (inbound.SubSortIndex == 0) inbound.SubSortIndex = 1;
  inbound.Listen = Trim(inbound.Listen);
  SettingsDocument settings = TRY(readSettings(inbound));
  json::value stream = normalizeStream(inbound);
  // The settings and the stream must be read before this move, and normalizeStream also still
  // edits the inbound.
  return Draft{std::move(inbound), std::move(settings), std::move(stream)};
}

Result<void> Draft::Complete(db::Handle& handle, const ::Inbound* old) {
  // Comes first, so that a rejected draft is returned without having been changed.
  TRY(judge(*this, old));
  const std::string& protocol = Inbound.Protocol;
  if (protocol == "tuic") return NormalizeTuicSettings(Settings.Edit());
  if (protocol != "mtproto" && protocol != "amneziawg") return {};
  const json::value stored = old ? SettingsWithoutClients(old->Settings.Text) : nullptr;
  return protocol == "mtproto" ? completeMtproto(handle, Inbound, stored, Settings)
                               : completeAmneziaWG(stored, Settings);
}

Result<void> Draft::TakeFallbacks(const json::value& stored) {
  // Requests often bring an empty list, which must not take away what the table has.
  if (Elements(Settings.Root(), "fallbacks").empty()) return {};
  // An unchanged list stays in the settings, and Fallbacks stays unset, so the table isn't
  // touched.
  if (EqualJson(At(Settings.Root(), "fallbacks"), At(stored, "fallbacks"))) return {};
  if (!store::MayHaveFallbacks(Inbound.Protocol, Stream)) return {};
  // Read before the list is erased, so that entries that can't be read fail with the settings
  // intact.
  Fallbacks = TRY(store::FallbacksIn(Settings.Root()));
  Settings.Edit().erase("fallbacks");
  return {};
}

// One per entry and in their order, with duplicates kept for the caller to find.
std::vector<std::string> Draft::Emails() const {
  std::vector<std::string> emails;
  for (const json::value& entry : Settings.Entries()) emails.emplace_back(EmailOf(entry));
  return emails;
}

unsigned Draft::Transports() const { return InboundTransports(Inbound.Protocol, Stream, Settings.Root()); }

}  // namespace changes
