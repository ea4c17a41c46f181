#include "subscription/collect/inbound_views.h"

#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/secrets/wireguard_keys.h"
#include "base/threads/panic.h"
#include "model/emails.h"
#include "model/inbounds/certificates.h"
#include "model/inbounds/document.h"
#include "model/inbounds/settings.h"
#include "model/protocols/tunnel_clients.h"
#include "model/stream/finalmask.h"
#include "subscription/collect/reach.h"
#include "subscription/collect/shareable_stream.h"

namespace subscription {
namespace {

constexpr UnixMs timeToLive = 60'000;  // reading 50,000 clients takes half a second

json::object streamOf(const Inbound& inbound) {
  return ParseJsonObject(inbound.StreamSettings.Text).value_or(json::object());
}

// The parent terminates TLS, so clients need its address, masks and security, but the child's own transport.
void projectThroughParent(const Inbound& parent, Inbound& child, json::object& stream) {
  child.Listen = parent.Listen;
  child.Port = parent.Port;
  child.Certificates = parent.Certificates;
  const auto outer = ParseJsonObject(parent.StreamSettings.Text);
  if (!outer) return;
  for (const char* key : {"security", "tlsSettings", "realitySettings"}) stream.erase(key);
  for (const char* key : {"security", "tlsSettings", "realitySettings", "externalProxy"})
    if (const json::value* member = FindMember(*outer, key)) stream[key] = *member;
  if (const json::value& masks = At(*outer, "finalmask"); HasTwoSidedMask(masks, "tcp"))
    stream["finalmask"] = masks;
}

// The part of an entry that a view needs. Reading whole entries would take several times as long.
struct Peer : TunnelIdentity {
  std::string Email;

  static std::span<const Field> Fields() {
    static constexpr Field keepAlive = {
        .Json = "keepAlive", .Read = [](std::string_view text, void* record) -> Result<void> {
          static_cast<Peer*>(record)->KeepAlive = TRY(KeepAliveFromJson(text));
          return {};
        }};
    static constexpr Field fields[] = {
        Key<&Peer::Email>("email"),           Key<&Peer::PrivateKey>("privateKey"),
        Key<&Peer::PublicKey>("publicKey"),   Key<&Peer::PreSharedKey>("preSharedKey"),
        Key<&Peer::AllowedIPs>("allowedIPs"), keepAlive,
    };
    return fields;
  }
};

Result<void> readPeers(InboundView& view) {
  const SettingsDocument settings = TRY(SettingsDocument::Parse(std::move(view.Row.Settings.Text)));
  std::unordered_map<std::string, TunnelIdentity> peers;
  for (const json::value& entry : settings.Entries()) {
    if (!entry.is_object()) continue;
    Peer peer = TRY(FromJson<Peer>(entry.get_object()));
    if (!peer.Email.empty()) peers.try_emplace(FoldedEmail(peer.Email), std::move(peer));
  }
  view.Peers = std::move(peers);
  return {};
}

Result<std::shared_ptr<const InboundView>> load(db::Handle& database, std::int64_t id, UnixMs now) {
  store::SharedInbound stored = TRY(store::ReadSharedInbound(database, id));
  InboundView view{.Row = std::move(stored.Row), .Hosts = std::move(stored.Hosts)};

  view.Settings = SettingsWithoutClients(view.Row.Settings.Text);
  if (!view.Settings.is_object()) view.Settings = json::object();
  if (IsTunnelProtocol(view.Row.Protocol))
    if (const auto read = readPeers(view); !read)
      logger::Error("SubService - matchingClients: inbound {} tunnel settings: {}", id, read.error().Text);
  if (view.Row.Protocol == "wireguard")
    view.PublicKey = PublicKeyFromPrivate(FindText(view.Settings, "secretKey")).value_or("");

  json::object stream = streamOf(view.Row);
  if (ListenIsInternalOnly(view.Row.Listen))
    if (const auto parent = TRY(store::FindFallbackParent(database, view.Row))) {
      view.IsReachable = parent->Enable;
      if (parent->Id) projectThroughParent(*parent, view.Row, stream);
    }
  for (const json::value& element : Elements(stream, "externalProxy"))
    if (element.is_object()) view.ExternalProxies.push_back(ExternalProxyToEndpoint(element.get_object()));
  stream.erase("externalProxy");
  view.Certificates = CertificatesOf(view.Row);
  // From the end on, apps need the hash.
  for (net::ServedCertificate& shown : view.Certificates) shown.IsTrusted &= shown.NotAfter > now;
  view.Network = FindText(stream, "network");
  view.Security = FindText(stream, "security");
  view.Stream = ShareableStream(std::move(stream));

  // Assigning an empty string would keep the memory.
  std::string().swap(view.Row.Settings.Text);
  std::string().swap(view.Row.StreamSettings.Text);
  return std::make_shared<const InboundView>(std::move(view));
}

}  // namespace

// A purge raises a slot's `Generation`. A view is good for whoever finds no higher one than when its load
// began, so it holds every change that was reported before the call. One caller loads an inbound, and the
// others wait unless they can have the view that is there.

Result<std::shared_ptr<const InboundView>> InboundViews::Get(std::int64_t id) {
  UniqueLock lock(mutex_);
  Slot& slot = slots_[id];
  const std::uint64_t needed = slot.Generation;
  const auto isUsable = [&] { return slot.View && slot.ViewGeneration >= needed; };

  // A view that is merely old serves the others while one caller renews it.
  loaded_.wait(lock, [&] { return isUsable() || !slot.IsLoading; });
  if (isUsable() && (slot.IsLoading || std::abs(clock_() - slot.LoadedAt) < timeToLive)) return slot.View;

  slot.IsLoading = true;
  const std::uint64_t generation = slot.Generation;
  lock.unlock();
  Result<std::shared_ptr<const InboundView>> view;
  if (const auto panic = CatchPanic([&] { view = load(database_, id, clock_()); }))
    view = Fail("panic: {}", panic->Text);
  lock.lock();
  slot.IsLoading = false;
  slot.View = view.value_or(nullptr);
  slot.ViewGeneration = generation;
  slot.LoadedAt = clock_();
  loaded_.notify_all();
  return view;
}

void InboundViews::PurgeAll() {
  const LockGuard lock(mutex_);
  for (auto& [id, slot] : slots_) {
    ++slot.Generation;
    slot.View.reset();
  }
}

void InboundViews::PurgeClientsOf(std::int64_t id) {
  const LockGuard lock(mutex_);
  Slot& slot = slots_[id];
  // Only the view of a tunnel holds anything of its clients.
  const bool isCurrent = slot.View && slot.ViewGeneration == slot.Generation;
  if (!isCurrent || IsTunnelProtocol(slot.View->Row.Protocol)) ++slot.Generation;
}

}  // namespace subscription
