#include <cstddef>
#include <filesystem>

#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include "app/commands.h"
#include "app/core_alone.h"
#include "app/maintenance.h"
#include "app/panel.h"
#include "app/profile.h"
#include "app/signals.h"
#include "base/files/descriptor.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/process/version.h"
#include "base/threads/guarded.h"
#include "db/claim.h"
#include "host/first_login.h"
#include "servers/mtproto/proxy/serve.h"
#include "servers/mtproto/servers.h"
#include "store/schema/init.h"

namespace app {
namespace {

using namespace std::chrono_literals;

Result<void> setLogLevel(const Environment& environment) {
  std::string name = environment.Get("TOLVI_LOG_LEVEL");
  if (name.empty()) name = "info";
  if (environment.Get("TOLVI_DEBUG") == "true") name = "debug";
  const auto level = logger::ParseLevel(name);
  if (!level) return Fail("Unknown log level: {}", name);
  logger::SetLevel(*level);
  return {};
}

// Tells systemd that the panel serves. Starting the service and updating its package wait for that, and fail
// if the panel ends before. Does nothing if the panel was not started by systemd.
void tellServiceManager(const Environment& environment) {
  constexpr std::string_view message = "READY=1";
  const std::string name = environment.Get("NOTIFY_SOCKET");
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  if (name.empty() || name.size() >= sizeof address.sun_path) return;
  name.copy(address.sun_path, name.size());
  if (name.starts_with('@')) address.sun_path[0] = '\0';  // in the abstract namespace
  const Descriptor socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + name.size());
  ::sendto(socket.Get(), message.data(), message.size(), 0, reinterpret_cast<const sockaddr*>(&address),
           length);
}

// Opening may wait for the database server, so SIGINT and SIGTERM must end the process meanwhile.
Result<std::unique_ptr<wiring::Storage>> openStorage(const Environment& environment) {
  const Signals::EndAtOnce meanwhile;
  return wiring::Storage::Open(environment);
}

Result<void> awaitServer(const Environment& environment) {
  return store::AwaitServer(TRY(store::FindDatabase(environment)));
}

// Waits for the database server, and for a panel that has just been killed, if its claim still stands.
//
// The panel of an old server may be started again and again, and would get in once the database restarts. So
// a file notes that it was refused.
Result<db::Claim> claimDatabase(const Environment& environment) {
  const Signals::EndAtOnce meanwhile;
  TRY(Wrap(awaitServer(environment), "Error initializing database"));
  if (!environment.IsPostgres()) return db::Claim::Take(environment);
  const std::string note = environment.GetDBFolderPath() + "/refused-by-database";
  auto claim = db::Claim::Take(environment, Exists(note) ? 10s : 0s);
  std::error_code error;
  if (claim) std::filesystem::remove(note, error);
  else if (claim.error().Is(db::Taken) && MakeFolder(environment.GetDBFolderPath()))
    logger::WarnIfFailed(WriteFile(note, ""), "note that another panel is running");
  return claim;
}

// Takes the claim again after the database server has restarted. If another panel was faster, `trouble` says
// so until that one has ended.
void keepClaim(db::Claim& claim, const Context& context, Guarded<std::string>& trouble) {
  while (claim.Watch(context)) {
    const auto kept = claim.Keep();
    if (!kept && !kept.error().Is(db::Taken)) continue;  // the server is away
    const bool wasAlone = trouble.Get().empty();
    if (!kept && wasAlone)
      logger::Error("{}; stop one of them, or each overwrites what the other stores", kept.error().Text);
    if (kept && !wasAlone) logger::Info("this panel is the only one on its database again");
    trouble.Set(kept ? "" : kept.error().Text);
  }
}

// Idle connections of strangers soon use up the usual 1024.
void allowAllDescriptors() {
  rlimit limit = {};
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

std::unique_ptr<ProfilePage> startProfile(const Environment& environment) {
  if (environment.Get("TOLVI_PPROF") != "true") return nullptr;
  auto page = ProfilePage::Start();
  if (logger::WarnIfFailed(page, "profiling endpoint")) return nullptr;
  return *std::move(page);
}

// A password belongs into no log, and what no terminal shows ends in one, such as the system's journal. So it
// is kept in a file until somebody has logged in.
void showNewUser(const Panel& panel, const Environment& environment) {
  if (!panel.NewUser) return;
  const host::FirstLogin login = {panel.NewUser->Username, panel.NewUser->Password, panel.Address()};
  if (isatty(STDERR_FILENO))
    return logger::Print("\n  A new panel, a new user. This is shown only once:\n" + FormatFirstLogin(login));
  const auto kept = host::KeepFirstLogin(environment, login);
  if (kept) return logger::Info("A new panel, a new user: see {}", *kept);
  logger::Error(
      "the new user's login can't be kept; choose one with \"tolvi setting -username NAME -password WORD\": "
      "{}",
      kept.error().Text);
}

void restart(Panel& panel) {
  if (const auto done = panel.Restart(); !done)
    logger::Error("Error starting web server: {}; trying again in 5 s", done.error().Text);
}

// Handles signals until End or Replace arrives, and returns that one.
Signals::Signal serve(Panel& panel, Signals& signals) {
  for (;;) {
    const auto signal = signals.Wait(panel.IsServing() && !panel.LacksAddress() ? 3600s : 5s);
    if (signal == Signals::End || signal == Signals::Replace) return *signal;
    if (signal == Signals::RestartCore) {
      logger::Info("Received USR1 signal, restarting xray-core...");
      panel.RestartCore();
    } else if (signal == Signals::Restart || !panel.IsServing() || panel.HasAddressNow()) {
      restart(panel);
    }
  }
}

// Serves with the core alone until `isOver`, or until a signal comes. Any signal but that for the end starts
// the panel anew, which looks at the database again. Fails if no core has run yet.
Result<std::optional<Signals::Signal>> serveWithoutDatabase(const Environment& environment, Signals& signals,
                                                            const Error& reason,
                                                            const std::function<bool()>& isOver) {
  const auto core = TRY(CoreAlone::Start(environment));
  logger::Error("{}", reason.Text);
  logger::Error(
      "Until then the core serves the clients that it had, and no quota or expiry ends any access. What they "
      "use is charged later");
  tellServiceManager(environment);
  const auto signal = core->ServeUntil(signals, isOver);
  if (!signal || *signal == Signals::End) return signal;
  return Signals::Replace;
}

Result<Signals::Signal> runDamaged(const Environment& environment, Signals& signals, const Error& damage) {
  const auto signal = serveWithoutDatabase(environment, signals, damage, [] { return false; });
  return signal ? **signal : Result<Signals::Signal>(tl::unexpected(damage));
}

// Returns nullopt once the database server answers. If no core has run yet, at once: then there is nobody to
// serve, and the panel's own start tells what is wrong.
std::optional<Signals::Signal> serveUntilDatabaseAnswers(const Environment& environment, Signals& signals) {
  const auto source = store::FindDatabase(environment);
  if (!source || !environment.IsPostgres()) return std::nullopt;
  const auto ask = [&source] { return db::Database(*source).Execute("SELECT 1"); };
  const auto answer = ask();
  if (answer || !answer.error().Is(db::Unreachable)) return std::nullopt;
  std::atomic<bool> isBack = false;
  Tasks waiting;
  waiting.Start("database server", [&](const Context& context) {
    while (!isBack && context.Sleep(store::UsualPause)) isBack = ask().has_value();
  });
  return serveWithoutDatabase(environment, signals, answer.error(), [&] { return isBack.load(); })
      .value_or(std::nullopt);
}

Result<Signals::Signal> runPanel(Environment& environment, Signals& signals) {
  logger::Info("Starting korvo {}", GetPanelVersion());
  TRY(LoadEnvironmentFile(environment));
  TRY(setLogLevel(environment));
  logger::OpenFile(environment.GetLogFolder());
  allowAllDescriptors();
  const auto profile = startProfile(environment);
  if (const auto signal = serveUntilDatabaseAnswers(environment, signals)) return *signal;
  db::Claim claim = TRY(claimDatabase(environment));  // first, as opening may change the schema
  Guarded<std::string> claimTrouble;
  Tasks upkeep;
  if (environment.IsPostgres())
    upkeep.Start("claim of the database",
                 [&](const Context& context) { keepClaim(claim, context, claimTrouble); });
  auto opened = openStorage(environment);
  if (!opened && opened.error().Is(db::Damaged)) return runDamaged(environment, signals, opened.error());
  auto storage = TRY(std::move(opened));
  const auto panel =
      TRY(Panel::Open(std::move(storage), {.Restart = [] { Signals::Send(Signals::Restart); },
                                           .Replace = [] { Signals::Send(Signals::Replace); },
                                           .ClaimTrouble = [&] { return claimTrouble.Get(); }}));
  showNewUser(*panel, environment);
  TRY(Wrap(panel->Start(), "Error starting web server"));
  tellServiceManager(environment);
  const Signals::Signal reason = serve(*panel, signals);
  panel->Stop();
  logger::Info("Shutting down servers.");
  return reason;
}

// The environment as it was before the file of variables was loaded: the next executable reads that itself.
std::vector<char*> firstVariables() {
  std::vector<char*> variables;
  for (char** variable = environ; *variable; ++variable) variables.push_back(*variable);
  variables.push_back(nullptr);
  return variables;
}

Result<void> run(Environment& environment, const Flags&) {
  Signals signals;
  std::error_code error;
  const std::string executable = std::filesystem::read_symlink("/proc/self/exe", error);
  const std::vector<char*> variables = firstVariables();
  const auto ended = runPanel(environment, signals);
  if (!ended) logger::Error("{}", ended.error().Text);
  logger::CloseFile();
  if (!ended) return FailAs(AlreadyTold, "{}", ended.error().Text);
  if (*ended != Signals::Replace) return {};
  signals.Release();
  execle(executable.c_str(), executable.c_str(), "run", nullptr, variables.data());
  return Fail("can't start {}: {}", executable, strerrordesc_np(errno));
}

Result<void> serveMtproto(Environment&, const Flags& flags) {
  allowAllDescriptors();
  return tl::unexpected(servers::mtproto::Serve(flags.Text("")));
}

constexpr Flag configFile[] = {{"", "FILE", "its configuration, which the panel writes"}};

constexpr Command runCommands[] = {
    {"run", "run the panel", {}, run},
    {servers::mtproto::ServeCommand, "serve an MTProto inbound; for the panel itself", configFile,
     serveMtproto},
};

}  // namespace

std::span<const Command> PanelCommands() { return runCommands; }

}  // namespace app
