#include "servers/amneziawg/kernel_readiness.h"

#include <filesystem>

#include <unistd.h>

#include "base/process/child_process.h"

namespace servers::amneziawg {
namespace {

using namespace std::chrono_literals;

std::string installCommand() {
  std::error_code error;
  std::string program = std::filesystem::read_symlink("/proc/self/exe", error);
  constexpr std::string_view replaced = " (deleted)";  // by an update, while this one runs on
  if (program.ends_with(replaced)) program.resize(program.size() - replaced.size());
  if (program.empty()) program = "/usr/local/tolvi/tolvi";
  return fmt::format("sudo {} install-awg-kernel", program);
}

bool hasModule() {
  std::error_code error;
  if (std::filesystem::exists("/sys/module/amneziawg", error)) return true;
  const auto found = RunCommand(Context().WithTimeout(20s),
                                {.Program = "modprobe", .Arguments = {"--dry-run", "--quiet", "amneziawg"}});
  return found && found->Status == 0;
}

}  // namespace

std::span<const Field> Blocker::Fields() {
  static constexpr Field fields[] = {Key<&Blocker::Code>("code"),
                                     Key<&Blocker::Detail>("detail").OmitEmpty()};
  return fields;
}

std::string Blocker::Text() const {
  if (Code == "root") return "the panel is not running as root, so it cannot create a network interface";
  if (Code == "tools")
    return fmt::format("{} not found in PATH (install amneziawg-tools and iproute2)", Detail);
  if (Code == "module")
    return fmt::format("the amneziawg kernel module is not installed (run {})", installCommand());
  if (Code == "nft")
    return "nft not found in PATH (install nftables); it is needed for the tunnel's NAT rules";
  return Code;
}

std::span<const Field> Readiness::Fields() {
  static constexpr Field fields[] = {Key<&Readiness::Ready>("ready"),
                                     Nested<&Readiness::Blockers>("blockers"),
                                     Key<&Readiness::InstallCommand>("installCommand")};
  return fields;
}

Readiness ProbeHost() {
  Readiness readiness{.InstallCommand = installCommand()};
  if (geteuid() != 0) readiness.Blockers.push_back({"root", ""});
  for (const char* tool : {"awg", "ip"})
    if (!HasProgram(tool)) readiness.Blockers.push_back({"tools", tool});
  if (!hasModule()) readiness.Blockers.push_back({"module", ""});
  if (!HasProgram("nft")) readiness.Blockers.push_back({"nft", ""});
  readiness.Ready = readiness.Blockers.empty();
  return readiness;
}

Readiness HostReadiness::Get() {
  const LockGuard lock(mutex_);
  if (std::chrono::steady_clock::now() >= validUntil_) {
    last_ = ProbeHost();
    validUntil_ = std::chrono::steady_clock::now() + 10s;
  }
  return last_;
}

std::vector<std::string> HostReadiness::Lacks() {
  std::vector<std::string> texts;
  for (const Blocker& blocker : Get().Blockers) texts.push_back(blocker.Text());
  return texts;
}

}  // namespace servers::amneziawg
