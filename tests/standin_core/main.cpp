// A core to test and to try the panel with, where the real one can't be had. From outside it behaves like the
// real one: command line, messages and exit codes, gRPC API, counters, metrics page. Its SOCKS inbounds carry
// connections; inbounds of other protocols only hold their ports. It refuses what the real one refuses, as
// far as verdict.h tells, but in words of its own. Put it into the panel's bin folder under
// the core's name ("xray-linux-amd64"). Tests steer it through control.h.

#include <csignal>
#include <ctime>
#include <fstream>
#include <sstream>

#include <fcntl.h>
#include <unistd.h>

#include "base/text/text.h"
#include "standin_core/keys.h"
#include "standin_core/metrics.h"
#include "standin_core/services.h"
#include "standin_core/verdict.h"
#include "xray/core.pb.h"

namespace standin {
namespace {

using Words = std::vector<std::string>;

constexpr int refused = 23;
constexpr int notStarted = 255;
constexpr const char* version = "Xray 26.7.28 (Stand-in) 0000000 (linux/amd64)";

int fail(const Error& error, const std::string& sentence, int status) {
  if (error.Is(Panic)) {
    fprintf(stderr, "%s\n\ngoroutine 1 [running]:\nmain.main()\n", error.Text.c_str());
    return 2;
  }
  fprintf(stderr, "%s%s\n", sentence.c_str(), error.Text.c_str());
  return status;
}

Result<json::object> load(const std::string& path) {
  if (path != "stdin:" && !path.ends_with(".json")) return Fail("Failed to get format of {}", path);
  std::ifstream file(path == "stdin:" ? "/dev/stdin" : path);
  if (!file) return Fail("open {}: no such file or directory", path);
  std::ostringstream text;
  text << file.rdbuf();
  json::object document = TRY(ParseJsonObject(text.str()));
  TRY(CheckPieces(document));
  return document;
}

// Returns the argument that follows one of these options.
std::string option(const Words& words, std::initializer_list<std::string_view> names) {
  for (std::size_t i = 0; i + 1 < words.size(); ++i)
    if (std::ranges::find(names, words[i]) != names.end()) return words[i + 1];
  return "";
}

void pack(const json::object& piece, const std::string& kind, auto* settings) {
  settings->set_type(fmt::format("xray.proxy.{}.{}", FindText(piece, "protocol"), kind));
  settings->set_value(CompactJson(piece));
}

// Messages whose settings are the JSON itself, which this core reads again when they come back.
int convert(const Words& words) {
  const auto document = load(words.back());
  if (!document) return fail(document.error(), "failed to load config: ", 1);
  xray::core::Config config;
  for (const json::object* inbound : Objects(*document, "inbounds")) {
    auto* message = config.add_inbound();
    message->set_tag(std::string(FindText(*inbound, "tag")));
    pack(*inbound, "ServerConfig", message->mutable_proxy_settings());
  }
  for (const json::object* outbound : Objects(*document, "outbounds")) {
    auto* message = config.add_outbound();
    message->set_tag(std::string(FindText(*outbound, "tag")));
    pack(*outbound, "ClientConfig", message->mutable_proxy_settings());
  }
  config.add_app()->set_type("xray.app.dispatcher.Config");
  if (const json::object* routing = FindObject(*document, "routing")) {
    auto* app = config.add_app();
    app->set_type("xray.app.router.Config");
    app->set_value(CompactJson(*routing));
  }
  std::ofstream file(option(words, {"-o", "-outpbfile", "--outpbfile"}), std::ios::binary);
  return config.SerializeToOstream(&file) ? 0 : 1;
}

// The sections of a later file take the place of the earlier ones.
Result<json::object> loadAll(const Words& paths) {
  json::object all;
  for (const std::string& path : paths)
    for (auto& [name, section] : TRY(load(path))) all[name] = std::move(section);
  return all;
}

// Returns the configuration of `run`, if it passes every check that opens no socket.
Result<json::object> prepare(const Words& words) {
  Words paths;
  for (std::size_t i = 0; i + 1 < words.size(); ++i)
    if (IsOneOf(words[i], {"-c", "-config", "--config"})) paths.push_back(words[i + 1]);
  const Result<json::object> document = loadAll(paths);
  TRY(Within(fmt::format("main: failed to load config files: [{}]", ::Join(paths, " ")),
             document.map([](auto&) {})));
  TRY(Within("main: failed to create server", CheckWhole(*document)));
  return document;
}

int test(const Words& words) {
  const auto document = prepare(words);
  if (!document) return fail(document.error(), "Failed to start: ", refused);
  puts("Configuration OK.");
  return 0;
}

void crash(int) {
  constexpr std::string_view trace = "panic: told to crash\n\ngoroutine 1 [running]:\nmain.main()\n";
  if (write(STDERR_FILENO, trace.data(), trace.size()) > 0) _exit(2);
  _exit(3);
}

void say(const char* level, const std::string& message) {
  char time[32];
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  std::strftime(time, sizeof(time), "%Y/%m/%d %H:%M:%S", localtime_r(&now, &local));
  printf("%s.000000 [%s] %s\n", time, level, message.c_str());
  fflush(stdout);
}

int run(const Words& words, Control& control) {
  std::signal(SIGUSR1, crash);
  const auto document = prepare(words);
  if (!document) return fail(document.error(), "Failed to start: ", refused);
  puts(version);
  fflush(stdout);

  static Core core(*document, control);
  Result<void> started = CheckFakeDNS(*document);
  if (started) started = core.Start(ServeApi(core, control));
  const std::string metrics(FindText(Member(*document, "metrics"), "listen"));
  if (started && !metrics.empty()) started = ServeMetrics(metrics, core, control);
  if (!started) return fail(started.error(), "Failed to start: ", notStarted);
  // The panel's throw-away cores don't count as starts.
  const bool isTrial =
      words.back().ends_with("/trial.json") || FindText(Member(*document, "log"), "loglevel") == "none";
  if (!isTrial) control.Log("started " + std::to_string(getpid()));
  core.Announce();
  say("Warning", "core: Xray 26.7.28 started");
  while (true) pause();
}

std::string folderOf(const std::string& program) {
  if (const std::size_t slash = program.rfind('/'); slash != program.npos) return program.substr(0, slash);
  char path[4096];
  const ssize_t length = readlink("/proc/self/exe", path, sizeof(path));
  return folderOf(std::string(path, static_cast<std::size_t>(std::max<ssize_t>(length, 0))) + "/");
}

std::string commandOf(const Words& words) {
  const auto has = [&](const char* word) { return std::ranges::find(words, word) != words.end(); };
  if (words.empty() || has("-version") || has("--version")) return "version";
  if (has("-test") || has("--test")) return "test";
  return words.front().starts_with("-") ? "run" : words.front();
}

int main(const std::string& program, const Words& words) {
  static Control control(folderOf(program));
  setenv("XRAY_LOCATION_ASSET", folderOf(program).c_str(), 0);
  const std::string command = commandOf(words);
  control.Log(command + " " + std::to_string(getpid()));
  if (const auto order = control.Take(command)) {
    Obey(*order);
    while (order->Hang) pause();
    if (!order->Print.empty()) return 0;
  }
  if (command == "run") return run(words, control);
  if (command == "test") return test(words);
  if (command == "convert") return convert(words);
  if (command == "version") return puts(version) < 0;
  if (const auto keys = GenerateKeys(words)) return fputs(keys->c_str(), stdout) < 0;
  fprintf(stderr, "xray %s: unknown command\n", command.c_str());
  return 2;
}

}  // namespace
}  // namespace standin

int main(int count, char** words) {
  const int status = standin::main(words[0], {words + 1, words + count});
  fflush(nullptr);
  _exit(status);  // threads that carry connections still use what a full exit would destroy
}
