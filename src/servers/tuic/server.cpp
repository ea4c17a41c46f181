/*
 * Runs one QUIC listener on a loop thread of its own and gives each connection a session. Public
 * calls that touch live state go through onLoop, which waits for the work, so that state needs no
 * lock. Checks that can fail, and the plan for new users, come first on the caller's thread. Once
 * Close has ended the loop, onLoop runs work directly, which is how the last traffic can still be
 * collected.
 */
#include "servers/tuic/server.h"

#include <unordered_set>

#include "base/files/files.h"
#include "base/text/text.h"
#include "net/quic/server.h"
#include "servers/tuic/session.h"

namespace servers::tuic {
namespace {

using logger::Level;

constexpr std::int64_t longestTimeout = 3600;  // seconds
constexpr std::size_t mostUnsentBytes = 16 << 20;

// Keeps a timeout within 1 to 3600 seconds: 0 becomes 1, and 7200 becomes 3600.
std::chrono::seconds timeoutOf(std::int64_t seconds) {
  return std::chrono::seconds(std::clamp<std::int64_t>(seconds, 1, longestTimeout));
}

Result<net::KeyPair> loadCertificate(const TuicServerSettings& server) {
  if (server.Certificate.empty() || server.PrivateKey.empty())
    return Fail("tuic: certificate or private key missing");
  // Names the setting at fault in the error, and adds the rule "unknown" only if a file is
  // missing.
  const auto read = [](const char* key, const std::string& setting) -> Result<std::string> {
    Result<std::string> pem = ReadPem(setting);
    if (pem) return pem;
    const char* rule = pem.error().Is(FileMissing) ? "unknown" : "";
    return FailAt({key, rule}, Wrap(std::move(pem).error(), "tuic: load tls certificate").value());
  };
  net::KeyPair keys;
  keys.CertificatePem = TRY(read("certificate", server.Certificate));
  keys.KeyPem = TRY(read("private_key", server.PrivateKey));
  TRY(Wrap(net::CheckPairPem(keys), "tuic: load tls certificate"));
  return keys;
}

// CheckInstance, Start and UpdateCertificate all build their options here, so what passes the
// check is judged by the same rules at the start.
Result<net::quic::ServerOptions> optionsFor(const Instance& instance) {
  const TuicServerSettings& server = instance.Server;
  if (server.MaxUdpRelayPacketSize > LargestTuicPacket)
    return Fail("tuic: max UDP relay packet size {} exceeds {}", server.MaxUdpRelayPacketSize,
                LargestTuicPacket);
  net::quic::ServerOptions options;
  options.Keys = TRY(loadCertificate(server));
  if (!instance.Listen.empty())
    options.Local.Ip = TRY(Blame({"listen", "format"}, Wrap(net::Ip::Parse(instance.Listen),
                                                            "tuic: listen packet on {}", instance.BindTo())));
  options.Local.Port = static_cast<std::uint16_t>(instance.Port);
  const std::chrono::seconds idle = timeoutOf(server.MaxIdleTime);
  // Keep-alives come at half the idle timeout, so with 30 seconds a quiet connection shows life
  // after 15, before it would count as idle.
  options.Terms = {.Protocols = server.ALPN, .IdleTimeout = idle, .KeepAlive = idle / 2};
  options.EarlyData = server.ZeroRTTHandshake;
  return options;
}

}  // namespace

// All but the loop belongs to the loop's thread. PlanUsers reads the users from outside; they change only
// while the caller waits.
struct Server::Parts {
  // What is copied into const members here holds for the server's life; a change of the packet
  // size or the login timeout needs a new server.
  Parts(const servers::Relay& relay, const Instance& instance)
      : InboundId(instance.Id),
        Relay(relay),
        LargestPacket(static_cast<std::size_t>(instance.Server.MaxUdpRelayPacketSize)),
        LoginTimeout(timeoutOf(instance.Server.AuthenticationTimeout)),
        Log(instance.Id) {}

  using Sessions = std::list<std::unique_ptr<Session>>;

  void Accept(std::unique_ptr<net::quic::Connection> connection);
  void LimitSessions(const Session& newest);
  void Configure(const std::string& tag, const std::string& congestionControl, const std::string& logLevel);
  void End();

  const std::int64_t InboundId;
  std::string Tag;
  const servers::Relay Relay;
  const std::size_t LargestPacket;
  const std::chrono::seconds LoginTimeout;
  tuic::Log Log;
  UserRegistry Users;
  ByteBudget WaitingDatagrams{mostUnsentBytes};
  std::unique_ptr<net::quic::Server> Quic;
  std::string Controller;  // for the log
  // A list, as the hooks of each session keep an iterator to its place, which must stay valid
  // while others come and go.
  Sessions Open;  // the oldest first
  net::Endpoint Local;
  // Declared last and so destroyed first: if Start fails after the loop has begun, the loop goes
  // before the members that its callbacks use.
  std::unique_ptr<net::Loop> Loop;  // null after Close
};

void Server::Parts::Accept(std::unique_ptr<net::quic::Connection> connection) {
  Log.Write(Level::Debug, "{} congestion controller", Controller);
  // The place comes before the session, because the hooks need its iterator. Ended destroys the
  // session through it, so a session must not touch itself after that call.
  const auto place = Open.emplace(Open.end());
  *place = std::make_unique<Session>(
      Session::Sources{
          .Loop = *Loop,
          .Relay = Relay,
          .Users = Users,
          .Log = Log,
          .WaitingDatagrams = WaitingDatagrams,
          .LargestPacket = LargestPacket,
          .LoginTimeout = LoginTimeout,
      },
      std::move(connection),
      Session::Hooks{.LoggedIn = [this, place] { LimitSessions(**place); },
                     .Ended = [this, place] { Open.erase(place); }});
}

// Makes room for the newest session of a user by closing its oldest. Several logins may come before the loop
// destroys what was closed.
void Server::Parts::LimitSessions(const Session& newest) {
  // There is a user, as the session calls LoggedIn only after it has set one.
  const User& user = *newest.User();
  // `Sessions` falls only when a session is destroyed, so it may include closed ones and serves as
  // a quick first test. The exact count follows: with a limit of 4 and six sessions, one of them
  // already closed, five are open and one more is closed.
  if (user.Sessions <= MostSessions) return;
  const auto counts = [&](const auto& session) { return session->User() == &user && !session->IsClosed(); };
  auto open = static_cast<std::size_t>(std::ranges::count_if(Open, counts));
  for (auto oldest = Open.begin(); open > MostSessions; ++oldest) {
    if (!counts(*oldest)) continue;
    (*oldest)->Close(0, "tuic: too many connections");
    --open;
  }
}

void Server::Parts::Configure(const std::string& tag, const std::string& congestionControl,
                              const std::string& logLevel) {
  Tag = tag;
  Log.Configure(tag, logLevel);
  // Needs `Quic`, so Start calls Configure only after the listener is open. "cubic" runs as
  // NewReno, and the log text says so.
  Quic->SetCongestion(congestionControl == "bbr" ? net::quic::Congestion::Bbr
                                                 : net::quic::Congestion::NewReno);
  Controller = congestionControl == "cubic" ? "cubic is not available; applied new_reno"
                                            : "applied " + congestionControl;
}

// Sessions go while the listener, the log and the users still exist, since their destructors take
// their counts off the users. `Users` stays, with the traffic not yet collected.
void Server::Parts::End() {
  for (const auto& session : Open) session->Close(0, "tuic: server closed");
  Open.clear();
  Quic.reset();
  Log.Write(Level::Info, "listener stopped");
}

Server::Server(std::unique_ptr<Parts> parts) : parts_(std::move(parts)) {}

Result<void> CheckInstance(const Instance& instance) {
  return net::quic::Server::Check(TRY(optionsFor(instance)));
}

Server::~Server() { Close(); }

Result<std::unique_ptr<Server>> Server::Start(const Relay& relay, const Instance& instance) {
  TRY(UserRegistry::ValidateClients(instance.Clients));
  const net::quic::ServerOptions options = TRY(optionsFor(instance));
  auto parts = std::make_unique<Parts>(relay, instance);
  // No loop runs yet, so the users can be set directly from this thread.
  parts->Users.SetUsers(parts->Users.PlanUsers(instance.Clients));
  parts->Loop = TRY(net::Loop::Start(fmt::format("tuic-{}", instance.Id)));
  Result<void> opened;
  // Opening and configuring share one call on the loop's thread, so no connection is accepted
  // before the log and the controller are set. An error leaves through `opened`.
  parts->Loop->Call([&] {
    // `inside` refers to the Parts object itself, which stays in place when its pointer moves into
    // the Server.
    auto quic = net::quic::Server::Open(
        *parts->Loop, options, [&inside = *parts](auto connection) { inside.Accept(std::move(connection)); });
    if (!quic) {
      opened = Wrap(std::move(quic).error(), "tuic: quic listen on {}", instance.BindTo());
      return;
    }
    parts->Quic = *std::move(quic);
    parts->Local = parts->Quic->Local();
    parts->Configure(instance.Tag, instance.Server.CongestionControl, instance.Server.LogLevel);
    parts->Log.Write(Level::Info, "listener started on {}", instance.BindTo());
  });
  TRY(opened);
  return std::unique_ptr<Server>(new Server(std::move(parts)));
}

void Server::UpdateRuntimeSettings(const std::string& tag, const std::string& congestionControl,
                                   const std::string& logLevel) {
  onLoop([&] { parts_->Configure(tag, congestionControl, logLevel); });
}

Result<void> Server::UpdateCertificate(const Instance& instance) {
  // A bad certificate returns here, before the running listener is touched.
  const net::quic::ServerOptions options = TRY(optionsFor(instance));
  Result<void> updated;
  onLoop([&] { updated = parts_->Quic->SetKeys(options); });
  return updated;
}

void Server::UpdateUsers(std::span<const TuicClientSettings> clients) {
  const UserRegistry::Changes changes = parts_->Users.PlanUsers(clients);
  // The new users are set and the old sessions closed in one piece of work, so nobody can log in
  // with old details in between.
  onLoop([&] {
    parts_->Users.SetUsers(changes);
    if (changes.Leaving.empty()) return;
    parts_->Log.Write(Level::Debug, "Revoked {} user registrations", changes.Leaving.size());
    std::unordered_set<const User*> leaving;
    for (const auto& user : changes.Leaving) leaving.insert(user.get());
    for (const auto& session : parts_->Open)
      if (leaving.contains(session->User())) session->Close(0x100, "tuic: user revoked");
  });
}

// Needs no trip to the loop, as only Start writes it, before the caller has the server.
net::Endpoint Server::Local() const { return parts_->Local; }

std::vector<std::string> Server::GetActiveEmails(std::chrono::seconds window) {
  std::vector<std::string> emails;
  onLoop([&] { emails = parts_->Users.GetActiveEmails(window); });
  return emails;
}

void Server::AddClientIPs(ClientIPs& clients) {
  onLoop([&] {
    for (const auto& session : parts_->Open) session->AddClientIP(clients);
  });
}

void Server::EndFrom(const std::string& email, const std::string& address) {
  onLoop([&] {
    for (const auto& session : parts_->Open) {
      // A fresh map for each session, so that a match means this very session and not another one
      // of the same client.
      ClientIPs from;
      session->AddClientIP(from);
      const auto client = from.find(email);
      if (client != from.end() && client->second.contains(address))
        session->Close(0x100, "tuic: the address is beyond the client's limit");
    }
  });
}

std::vector<ClientTrafficDelta> Server::CollectClientTraffic() {
  std::vector<ClientTrafficDelta> deltas;
  // The tag is the one of this moment, so after a rename, bytes not yet collected go with the new
  // tag.
  onLoop([&] { deltas = parts_->Users.CollectTrafficDeltas(parts_->Tag); });
  for (ClientTrafficDelta& delta : deltas) delta.InboundID = parts_->InboundId;
  return deltas;
}

// The loop goes last, since sessions and listener work on it. A null loop marks the server as
// closed, which makes a second call harmless.
void Server::Close() {
  if (!parts_->Loop) return;
  parts_->Loop->Call([this] { parts_->End(); });
  parts_->Loop.reset();
}

void Server::onLoop(const std::function<void()>& work) {
  if (parts_->Loop) parts_->Loop->Call(work);
  else work();
}

}  // namespace servers::tuic
