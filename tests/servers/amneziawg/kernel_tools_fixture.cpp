#include "servers/amneziawg/kernel_tools_fixture.h"

#include <net/if.h>
#include <signal.h>

#include "base/files/files.h"
#include "base/text/text.h"
#include "net/own_network_fixture.h"

namespace servers::amneziawg {
namespace {

constexpr std::chrono::seconds patience(30);

Finished failed(const std::string& errors) { return {.Status = 1, .Errors = errors}; }

bool isNumber(const std::string& text) { return ParseInteger(text).value_or(-1) >= 0; }

bool isRange(const std::string& text) {
  const std::vector<std::string> ends = Split(text, '-');
  return ends.size() <= 2 && isNumber(ends.front()) && isNumber(ends.back());
}

// Whether awg takes this value for a key that WireGuard lacks.
std::optional<bool> takes(const std::string& key, const std::string& value) {
  const auto isOneOf = [&](const std::string& keys) { return (" " + keys + " ").contains(" " + key + " "); };
  if (isOneOf("Jc Jmin Jmax S1 S2 S3 S4")) return isNumber(value);
  if (isOneOf(
          "H1 H2 H3 H4 ContentPaddingAddition RekeyAfterTime RekeyTimeout RejectAfterTime KeepaliveTimeout "
          "MaxHandshakeAttempts"))
    return isRange(value);
  if (isOneOf("I1 I2 I3 I4 I5")) return value.starts_with('<');
  if (isOneOf("RandomTrailers DisableCookies")) return value == "on" || value == "off";
  if (key == "HeaderProtectionKey") return value.size() == 44;
  return std::nullopt;
}

}  // namespace

KernelTools::KernelTools() : network_(test::InOwnNetwork("").Arguments.at(0)) {}

KernelTools::~KernelTools() {
  while (!links_.empty()) deleteLink(std::string(links_.begin()->first));
}

Result<Finished> KernelTools::Run(Command command) {
  const std::vector<std::string>& words = command.Arguments;
  const std::string line = command.Program + " " + Join(words, " ");
  const bool onlyReads = words.at(0) == "show" || words.at(0) == "list" || line.contains("-S FORWARD");
  if (!onlyReads) changes_.push_back(command.Program + " " + words.at(line.starts_with("iptables") ? 2 : 0));
  if (!Broken.empty() && line.starts_with(Broken)) return failed("broken");
  if (line.starts_with("ip link add")) return addLink(words.at(3));
  if (line.starts_with("ip link del") && links_.contains(words.at(3))) {
    deleteLink(words.at(3));
    return Finished();
  }
  if (command.Program == "awg") {
    if (words.at(0) != "show") return configure(words.at(0), words.at(1), words.at(2));
    command.Program = "wg";
  }
  command.Arguments.insert(command.Arguments.begin(), {network_, command.Program});
  command.Program = "nsenter";
  return RunCommand(Context().WithTimeout(patience), command);
}

Finished KernelTools::addLink(const std::string& interface) {
  if (if_nametoindex(interface.c_str()) != 0) return failed("RTNETLINK answers: File exists");
  const auto ready = std::make_shared<test::Inbox>();
  Command command = test::InOwnNetwork("wireguard-go -f " + interface);
  command.Environment = {{"LOG_LEVEL", "verbose"}};
  links_[interface] = ChildProcess::Start(command, {.Line =
                                                        [ready](std::string_view text) {
                                                          if (text.contains("UAPI listener"))
                                                            ready->Push(text);
                                                        }})
                          .value();
  EXPECT_NE(ready->Next(), "");
  return {};
}

// Only an orderly end removes its control socket, which lies outside the namespace.
void KernelTools::deleteLink(const std::string& interface) {
  links_.at(interface)->Signal(SIGTERM);
  EXPECT_TRUE(links_.at(interface)->WaitFor(patience));
  links_.erase(interface);
}

Result<Finished> KernelTools::configure(const std::string& how, const std::string& interface,
                                        const std::string& file) {
  std::string known;
  for (const std::string& line : Split(TRY(ReadFile(file)), '\n')) {
    const std::size_t equals = line.find(" = ");
    const auto taken =
        equals == line.npos ? std::nullopt : takes(line.substr(0, equals), line.substr(equals + 3));
    if (taken == false) return failed(fmt::format("Unable to parse: `{}'", line));
    if (!taken) known += line + "\n";
  }
  Command command = test::InOwnNetwork(fmt::format("wg {} {} /dev/stdin", how, interface), known);
  return RunCommand(Context().WithTimeout(patience), command);
}

}  // namespace servers::amneziawg
