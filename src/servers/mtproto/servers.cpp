#include "servers/mtproto/servers.h"

#include <filesystem>

#include <poll.h>
#include <signal.h>

#include "base/files/descriptor.h"
#include "base/files/files.h"
#include "base/text/text.h"
#include "base/threads/parallel.h"
#include "model/clients/emails_of.h"
#include "servers/mtproto/proxy/serve.h"

extern "C" {  // missing from the header
#include <sys/pidfd.h>
}

namespace servers::mtproto {
namespace {

namespace fs = std::filesystem;

constexpr int readAtOnce = 16;
constexpr const char* operatorsCommand = "run";

std::string programName() {
#if defined(__aarch64__)
  return "mtg-linux-arm64";
#else
  return "mtg-linux-amd64";
#endif
}

std::string ownProgram() {
  std::error_code error;
  return fs::read_symlink("/proc/self/exe", error);
}

std::string absolute(const std::string& path) {
  std::error_code ignored;
  return fs::absolute(path, ignored).lexically_normal().string();
}

std::string configName(std::int64_t inboundId) { return fmt::format("mtg-{}.toml", inboundId); }

bool isConfigIn(const std::string& folder, const fs::path& file) {
  return file.parent_path() == folder && file.filename().string().starts_with("mtg-") &&
         file.extension() == ".toml";
}

bool runsConfigIn(const std::string& folder, const std::vector<std::string>& words) {
  const auto file = std::ranges::find_if(words, [&](const auto& word) { return isConfigIn(folder, word); });
  return file - words.begin() >= 2 && file != words.end() &&
         (file[-1] == operatorsCommand || file[-1] == ServeCommand);
}

// Waits for its end, as it has the port that its successor needs.
void end(pid_t id) {
  constexpr int patience = 2000;  // ms
  const Descriptor process(::pidfd_open(id, 0));
  ::kill(id, SIGKILL);
  pollfd ended{process.Get(), POLLIN, 0};
  ::poll(&ended, 1, patience);
}

// A program that was given capabilities outlives a killed panel, as the system then ignores the panel's wish
// that it shall not.
void endOrphans(const std::string& folder) {
  std::error_code error;
  for (const auto& process : fs::directory_iterator("/proc", error)) {
    const auto id = ParseInteger(process.path().filename().string());
    if (!id) continue;
    const std::vector<std::string> words = Split(ReadFile(process.path() / "cmdline").value_or(""), '\0');
    if (!runsConfigIn(folder, words)) continue;
    logger::Warning("mtproto: ending process {}, which a killed panel has left behind", *id);
    end(static_cast<pid_t>(*id));
  }
}

}  // namespace

Servers::Servers(const Environment& environment)
    : ownProgram_(ownProgram()),
      operatorsProgram_(absolute(environment.GetBinFolderPath() + "/" + programName())),
      folder_(absolute(environment.GetBinFolderPath() + "/mtproto")) {}

std::vector<ClientTrafficDelta> Servers::CollectClientTraffic() {
  const LockGuard lock(mutex_);
  std::vector<Child*> children;
  for (const auto& [id, child] : running()) children.push_back(child.get());
  collect(children);
  return uncollected_.Take();
}

std::vector<std::string> Servers::GetActiveClients() const {
  const LockGuard lock(mutex_);
  std::vector<std::string> emails;
  for (const auto& [id, child] : running())
    emails.insert(emails.end(), child->OnlineClients().begin(), child->OnlineClients().end());
  return emails;
}

void Servers::ResetQuotas(const std::vector<std::string>& emails) {
  const LockGuard lock(mutex_);
  for (const auto& [id, child] : running()) child->ResetQuotas(emails);
}

void Servers::ResetAllQuotas() {
  const LockGuard lock(mutex_);
  for (const auto& [id, child] : running()) child->ResetQuotas(EmailsOf(child->Served().Secrets));
}

Result<std::unique_ptr<Child>> Servers::start(const Instance& instance) {
  sweep();
  TRY(MakeFolder(folder_));
  std::error_code ignored;
  fs::permissions(folder_, fs::perms(0750), ignored);
  const bool isOwn = !fs::exists(operatorsProgram_, ignored);
  const Child::Options options{.Program = isOwn ? ownProgram_ : operatorsProgram_,
                               .Command = isOwn ? ServeCommand : operatorsCommand,
                               .ConfigFile = folder_ + "/" + configName(instance.Id),
                               .Http = http_};
  auto child = TRY(Child::Start(options, instance));
  logger::Info("mtproto: started mtg for inbound {} on {}", instance.Id, instance.BindTo());
  return child;
}

Result<bool> Servers::update(Child& child, const Instance& instance) {
  if (!child.IsRunning() || !DifferOnlyInSecrets(child.Served(), instance)) return false;
  child.SetTag(instance.Tag);
  if (child.Served().Secrets == instance.Secrets) return true;
  collect({&child});  // the traffic of clients that are about to leave too
  const bool isTaken = child.SetSecrets(instance);
  if (!isTaken) {
    logger::Warning("mtproto: live secret update unavailable for inbound {}, restarting", instance.Id);
    return false;
  }
  collect({&child});  // it may have begun to count some clients anew
  logger::Info("mtproto: applied secret update to inbound {} in place", instance.Id);
  return true;
}

Result<void> Servers::stop(std::int64_t, Child& child) {
  collect({&child});
  return {};
}

void Servers::removeLeftovers(const std::set<std::int64_t>& wanted) {
  sweep();
  removeWhereabouts(wanted);
}

// Removes the whereabouts of inbounds that are gone, after a day: one that was switched off by mistake still
// has its own.
void Servers::removeWhereabouts(const std::set<std::int64_t>& wanted) const {
  constexpr std::chrono::hours longest(24);
  std::set<std::string> used;
  for (const std::int64_t id : wanted) used.insert(configName(id) + WhereaboutsSuffix);
  std::error_code error;
  for (const auto& file : fs::directory_iterator(folder_, error))
    if (file.path().extension() == WhereaboutsSuffix && !used.contains(file.path().filename()) &&
        file.last_write_time(error) < fs::file_time_type::clock::now() - longest)
      fs::remove(file.path(), error);
}

// Removes what an earlier panel has left behind, which is all that is there before the first start.
void Servers::sweep() {
  if (std::exchange(isSwept_, true)) return;
  endOrphans(folder_);
  std::error_code error;
  for (const auto& file : fs::directory_iterator(folder_, error))
    if (isConfigIn(folder_, file.path()) || file.path().extension() == ".tmp") fs::remove(file.path(), error);
}

std::string Servers::describeFailure(const Instance& instance, const std::string& reason) const {
  return fmt::format("mtproto: reconcile failed for inbound {}: {}", instance.Id, reason);
}

std::string Servers::describeRemoval(std::int64_t inboundId, const Child&) const {
  return fmt::format("mtproto: stopped mtg for inbound {}", inboundId);
}

// A process that doesn't answer is read later, if it still runs then.
void Servers::collect(const std::vector<Child*>& children) {
  const auto readings = Parallel(children.size(), readAtOnce,
                                 [&](std::size_t i) { return children[i]->CollectClientTraffic(); });
  for (const auto& reading : readings)
    if (reading) uncollected_.Add(*reading);
}

}  // namespace servers::mtproto
