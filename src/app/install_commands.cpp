/*
 * Installs system packages: what kernel mode for AmneziaWG lacks, or PostgreSQL's client programs.
 * installAwgKernel probes the host, has a package manager install what the blockers call for, then
 * probes again and goes by that second answer. Failures of single packages are printed and passed
 * over, while a failed modprobe or a remaining blocker fails the command. pgclient works with
 * apt-get alone and needs no probe.
 */
#include <sys/utsname.h>
#include <unistd.h>

#include "app/commands.h"
#include "base/process/child_process.h"
#include "base/text/text.h"
#include "servers/amneziawg/kernel_readiness.h"

namespace app {
namespace {

using servers::amneziawg::Blocker;

// New servers update themselves in their first minutes, and apt-get would fail until that is done.
constexpr const char* waitForOthers = "-oDPkg::Lock::Timeout=1800";

// A package manager, and its names for what kernel mode needs.
struct PackageManager {
  const char* Program;
  std::vector<std::string> Refresh;
  std::vector<std::string> Install;
  const char* Module;
  const char* Headers;  // of the kernel, whose release follows; the module is built with them
  const char* Iproute;
};

// The first manager of the table that the host has wins, so apt-get goes before dnf. It is
// returned as a copy, since the table ends with the call.
std::optional<PackageManager> findPackageManager() {
  const PackageManager managers[] = {
      {"apt-get", {"update"}, {"install", "-y", waitForOthers}, "amneziawg", "linux-headers-", "iproute2"},
      {"dnf", {"makecache"}, {"install", "-y"}, "amneziawg-dkms", "kernel-devel-", "iproute"},
  };
  for (const PackageManager& manager : managers)
    if (HasProgram(manager.Program)) return manager;
  return std::nullopt;
}

Result<void> runProgram(const std::string& program, const std::vector<std::string>& arguments) {
  // The variable keeps Debian's package tools from asking questions that nobody could answer here.
  const Finished done = TRY(RunCommand(
      {},
      {.Program = program, .Arguments = arguments, .Environment = {{"DEBIAN_FRONTEND", "noninteractive"}}}));
  if (done.Status == 0) return {};
  return Fail("{} {}: {}\n{}", program, Join(arguments, " "), done.Describe(), done.Errors);
}

void tellFailure(const Result<void>& done) {
  if (!done) fmt::print(stderr, "{}\n", Trim(done.error().Text));
}

void announce(const std::string& package) {
  fmt::print("Installing {}, which may take minutes\n", package);
  // Standard output may be buffered when it is no terminal, and the notice has to appear before
  // the long wait.
  std::fflush(stdout);
}

std::vector<std::string> packagesFor(const Blocker& blocker, const PackageManager& manager) {
  if (blocker.Code == "module") {
    utsname kernel{};
    ::uname(&kernel);
    // With apt-get and release "6.8.0-31-generic" this gives "linux-headers-6.8.0-31-generic" and
    // "amneziawg". The headers come first, as the module is built with them.
    return {std::string(manager.Headers) + kernel.release, manager.Module};
  }
  if (blocker.Code == "nft") return {"nftables"};
  return {blocker.Detail == "ip" ? manager.Iproute : "amneziawg-tools"};
}

// Installs one by one, so that a package that the host's sources lack keeps out no other.
void installWhatIsMissing(const PackageManager& manager) {
  // A failed refresh is only told: the package lists that are already there may do.
  tellFailure(runProgram(manager.Program, manager.Refresh));
  for (const Blocker& blocker : servers::amneziawg::ProbeHost().Blockers)
    for (const std::string& package : packagesFor(blocker, manager)) {
      announce(package);
      std::vector<std::string> arguments = manager.Install;
      arguments.push_back(package);
      tellFailure(runProgram(manager.Program, arguments));
    }
}

std::string describeBlocker(const Blocker& blocker) {
  if (blocker.Code != "module") return blocker.Text();  // that one would advise to run this command
  return "the amneziawg kernel module; if there is no package of it, add the package source of the AmneziaWG "
         "project to the host's own";
}

Result<void> installAwgKernel(Environment&, const Flags&) {
  if (geteuid() != 0) return Fail("installing packages needs root");
  if (!servers::amneziawg::ProbeHost().Ready) {
    const auto manager = findPackageManager();
    if (!manager) return Fail("packages can't be installed: there is neither apt-get nor dnf");
    installWhatIsMissing(*manager);
  }
  std::vector<std::string> missing;
  // Probing anew also finds what was installed despite an error, or is still missing despite
  // success.
  for (const Blocker& blocker : servers::amneziawg::ProbeHost().Blockers)
    missing.push_back(describeBlocker(blocker));
  if (!missing.empty()) return Fail("still missing:\n{}", Join(missing, "\n"));
  // A package on disk is not yet a loaded module, so loading it is the last proof.
  TRY(runProgram("modprobe", {"amneziawg"}));
  fmt::print("The host can serve AmneziaWG inbounds in its kernel.\n");
  return {};
}

constexpr Flag pgclientFlags[] = {{"", "NUMBER", "the major version of the PostgreSQL server"}};

Result<void> pgclient(Environment&, const Flags& flags) {
  // A missing or unreadable number becomes 0 and is refused with the usage, before root is asked
  // for.
  const std::int64_t number = ParseInteger(flags.Text("")).value_or(0);
  if (number < 1) return FailAs(UsageError, "pgclient needs the server's major version, such as 15");
  if (geteuid() != 0) return Fail("installing packages needs root");
  const auto package = fmt::format("postgresql-client-{}", number);
  announce(package);
  // Only the installation decides: if the refresh fails, an older package list may still name the
  // package.
  tellFailure(runProgram("apt-get", {"update"}));
  const auto installed = runProgram("apt-get", {"install", "-y", waitForOthers, package});
  if (!installed)
    return Fail(
        "{}\nIf this system has no such package, add the package source of the PostgreSQL project. Backups "
        "don't need it: without a fitting pg_dump they are SQLite files, which any panel can restore.",
        Trim(installed.error().Text));
  fmt::print("pg_dump and pg_restore of version {} are installed.\n", number);
  return {};
}

constexpr Command installCommands[] = {
    {"install-awg-kernel", "install the amneziawg kernel module", {}, installAwgKernel},
    {"pgclient", "install PostgreSQL's client programs", pgclientFlags, pgclient},
};

}  // namespace

std::span<const Command> InstallCommands() { return installCommands; }

}  // namespace app
