// The very first start of the real program, which also makes its database and its user: how soon it responds,
// and how much memory it holds once it is idle.
#include "base/files/files.h"
#include "base/process/child_process.h"
#include "net/dial.h"
#include "support/http_client.h"
#include "support/ports.h"
#include "table.h"

namespace {

using namespace std::chrono_literals;

double residentMegabytes(const ChildProcess& process) {
  const std::string status = ReadFile(fmt::format("/proc/{}/status", process.Id())).value();
  const std::string mark = "VmRSS:";
  return std::stod(status.substr(status.find(mark) + mark.size())) / 1024;
}

}  // namespace

int main() {
  const PrivateFolder folder = PrivateFolder::Create().value();
  const auto port = static_cast<std::uint16_t>(test::FreePort());
  const Command command{.Program = PANEL_PROGRAM,
                        .Environment = {{"TOLVI_DB_FOLDER", "."},
                                        {"TOLVI_LOG_FOLDER", "."},
                                        {"TOLVI_BIN_FOLDER", "."},
                                        {"TOLVI_IPV4_ECHO", ""},
                                        {"TOLVI_IPV6_ECHO", ""},
                                        {"TOLVI_PORT", std::to_string(port)}},
                        .Folder = folder.Path()};
  const Context patience = Context().WithTimeout(20s);
  std::unique_ptr<ChildProcess> panel;
  int status = 0;
  const double waited = bench::Milliseconds([&] {
    panel = ChildProcess::Start(command, {}).value();
    while (!net::Dial(patience, "127.0.0.1", port, net::Reach::Private) && patience.Sleep(1ms)) {
    }
    return status = test::Ask(port, "GET /").Status;
  });
  if (status != 200) return fmt::print(stderr, "the panel did not answer\n"), 2;

  const bool soon =
      bench::Row("first answer, seconds after the start", waited / 1000, bench::Bound::Most, 0.3);
  Context().Sleep(10s);  // the frequent jobs have all run by then
  const bool small = bench::Row("idle memory, MB", residentMegabytes(*panel), bench::Bound::Most, 40);
  return soon && small ? 0 : 1;
}
