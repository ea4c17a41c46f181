#include <unistd.h>

#include "app/commands.h"
#include "base/child_process.h"
#include "base/text.h"

namespace app {
namespace {

Result<void> installAwgKernel(Environment&, const Flags&) {
  return Fail("the amneziawg kernel module can't be installed: this build lacks the AmneziaWG server");
}

constexpr Flag pgclientFlags[] = {{"", "NUMBER", "the major version of the PostgreSQL server"}};

Result<void> pgclient(Environment&, const Flags& flags) {
  const std::int64_t number = ParseInteger(flags.Text("")).value_or(0);
  if (number < 1) return FailAs(UsageError, "pgclient needs the server's major version, such as 15");
  if (geteuid() != 0) return Fail("installing packages needs root");
  for (const std::vector<std::string>& arguments :
       {std::vector<std::string>{"update"}, {"install", "-y", fmt::format("postgresql-client-{}", number)}}) {
    const Finished done = TRY(RunCommand({}, {.Program = "apt-get",
                                              .Arguments = arguments,
                                              .Environment = {{"DEBIAN_FRONTEND", "noninteractive"}}}));
    if (done.Status != 0) return Fail("apt-get {}: {}\n{}", arguments[0], done.Describe(), done.Errors);
  }
  return {};
}

constexpr Command commands[] = {
    {"install-awg-kernel", "install the amneziawg kernel module", {}, installAwgKernel},
    {"pgclient", "install PostgreSQL's client programs", pgclientFlags, pgclient},
};

}  // namespace

std::span<const Command> InstallCommands() { return commands; }

}  // namespace app
