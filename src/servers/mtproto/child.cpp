#include "servers/mtproto/child.h"

#include <filesystem>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "base/text/text.h"
#include "base/threads/guarded.h"
#include "net/listen_trial.h"

namespace servers::mtproto {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 3s;
constexpr auto startPatience = 10s;
constexpr int usualFailure = 1;  // the exit status of a program that has said itself what is wrong

struct Usage {
  std::int64_t Connections = 0;
  std::int64_t BytesIn = 0;
  std::int64_t BytesOut = 0;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&Usage::Connections>("connections"),
                                       Key<&Usage::BytesIn>("bytes_in"), Key<&Usage::BytesOut>("bytes_out")};
    return fields;
  }
};

json::object payloadOf(const Secret& secret) {
  json::object entry{{"secret", secret.Text}};
  if (!secret.AdTag.empty()) entry["ad_tag"] = secret.AdTag;
  if (secret.Quota > 0) entry["quota"] = QuotaText(secret.Quota);
  return entry;
}

// Secrets, ad tags and the API's token all are long hex numbers.
std::string withoutSecrets(std::string_view line) {
  constexpr std::size_t shortest = 32;
  constexpr std::string_view digits = "0123456789abcdefABCDEF";
  std::string text;
  while (!line.empty()) {
    const std::size_t length = std::min(line.find_first_not_of(digits), line.size());
    text += length >= shortest ? "..." : line.substr(0, length);
    line.remove_prefix(length);
    const std::size_t next = std::min(line.find_first_of(digits), line.size());
    text += line.substr(0, next);
    line.remove_prefix(next);
  }
  return text;
}

// The panel's log has a time of its own for each line.
std::string_view withoutTime(std::string_view line) {
  constexpr std::string_view form = "0000/00/00 00:00:00 ";
  const auto fits = [](char c, char wanted) { return wanted == '0' ? c >= '0' && c <= '9' : c == wanted; };
  const bool hasTime =
      line.size() > form.size() && std::ranges::equal(line.substr(0, form.size()), form, fits);
  return hasTime ? line.substr(form.size()) : line;
}

}  // namespace

// What the process writes and how it ends, which its own thread tells.
struct Child::Output {
  explicit Output(std::int64_t id) : inboundId(id) {}

  void Take(std::string_view bytes) {
    const std::string line = withoutSecrets(withoutTime(Trim(bytes)));
    if (line.empty()) return;
    logger::Info("mtproto: mtg inbound {} | {}", inboundId, line);
    lastLine.Set(line);
  }

  void End(const Finished& finished) {
    if (finished.Status != 0 && finished.Status != usualFailure && !isWanted)
      logger::Error("mtproto: mtg process exited: {}", finished.Describe());
  }

  const std::int64_t inboundId;
  std::atomic<bool> isWanted = false;  // the end
  Guarded<std::string> lastLine;
};

Result<std::unique_ptr<Child>> Child::Start(const Options& options, const Instance& instance) {
  const net::ReservedPort port = TRY(net::ReservedPort::Take());  // until the program has it
  std::unique_ptr<Child> child(new Child(options, instance, {port.Number(), HexEncode(RandomBytes(16))}));
  const auto output = child->output_;
  // On a full disk the program gets its configuration in memory.
  const std::string config = RenderConfig(instance, child->api_);
  const Descriptor memory = TRY(FileInMemory(config));
  Command command{.Program = options.Program,
                  .Arguments = {options.Command, options.ConfigFile},
                  .Folder = std::filesystem::path(options.ConfigFile).parent_path()};
  if (logger::WarnIfFailed(WriteFile(options.ConfigFile, config, 0640), "mtproto")) {
    command.Arguments.back() = fmt::format("/proc/self/fd/{}", memory.Get());
    command.Descriptors = {memory.Get()};
  }
  child->process_ =
      TRY(ChildProcess::Start(command, {.Line = [output](std::string_view line) { output->Take(line); },
                                        .Ended = [output](auto& finished) { output->End(finished); }}));
  TRY(child->waitUntilServing());
  return child;
}

Child::Child(const Options& options, Instance instance, ApiAccess api)
    : options_(options),
      instance_(std::move(instance)),
      api_(std::move(api)),
      output_(std::make_shared<Output>(instance_.Id)) {}

Child::~Child() {
  output_->isWanted = true;
  process_.reset();
  std::error_code ignored;
  std::filesystem::remove(options_.ConfigFile, ignored);
}

bool Child::SetSecrets(const Instance& instance) {
  json::object secrets;
  for (const Secret& secret : instance.Secrets) secrets[secret.Email] = payloadOf(secret);
  const auto answer = ask("PUT", "/secrets", CompactJson(json::object{{"secrets", std::move(secrets)}}));
  if (!answer || answer->Status != 200) return false;
  instance_ = instance;
  return true;
}

Result<std::vector<ClientTrafficDelta>> Child::CollectClientTraffic() {
  const json::object answer = TRY(ParseJsonObject(TRY(ask("GET", "/stats")).Body));
  const json::object* users = FindObject(answer, "users");
  std::vector<ClientTrafficDelta> deltas;
  std::map<std::string, MovedBytes> counted;
  std::vector<std::string> online;
  for (const Secret& secret : instance_.Secrets) {
    const json::object* user = users ? FindObject(*users, secret.Email) : nullptr;
    if (!user) continue;
    const Usage usage = TRY(FromJson<Usage>(*user));
    const MovedBytes now{usage.BytesIn, usage.BytesOut};
    const auto [up, down] = Growth(counted_[secret.Email], now);
    const ClientTrafficDelta delta{.TrafficID = secret.TrafficID,
                                   .Email = secret.Email,
                                   .InboundID = instance_.Id,
                                   .InboundTag = instance_.Server.RouteThroughXray ? "" : instance_.Tag,
                                   .Up = up,
                                   .Down = down};
    if (HasMoved(delta)) deltas.push_back(delta);
    if (usage.Connections > 0) online.push_back(secret.Email);
    counted[secret.Email] = now;
  }
  counted_ = std::move(counted);
  online_ = std::move(online);
  return deltas;
}

void Child::ResetQuotas(std::span<const std::string> emails) const {
  for (const std::string& email : emails) {
    if (!std::ranges::binary_search(instance_.Secrets, email, {}, &Secret::Email)) continue;
    if (!ask("POST", fmt::format("/secrets/{}/reset-quota", UrlEncode(email)))) return;
  }
}

Result<void> Child::waitUntilServing() {
  const Context context = Context().WithTimeout(startPatience);
  while (!process_->WaitFor(20ms)) {
    if (ask("GET", "/stats") || context.Ended()) return {};
  }
  return Fail("mtg has ended: {}", output_->lastLine.Get());
}

Result<net::Response> Child::ask(const char* method, const std::string& path, std::string body) const {
  net::Request request{.Method = method,
                       .Url = fmt::format("http://127.0.0.1:{}{}", api_.Port, path),
                       .Headers = {{"Authorization", "Bearer " + api_.Token}},
                       .Body = std::move(body),
                       .AllowPrivate = true,
                       .Time = patience};
  if (!request.Body.empty()) request.Headers.push_back({"Content-Type", "application/json"});
  return options_.Http.Send({}, std::move(request));
}

}  // namespace servers::mtproto
