#include "core/program/loader.h"

#include <mutex>
#include <unordered_map>

#include <sys/stat.h>

#include "base/files.h"
#include "base/hash.h"
#include "base/logger.h"
#include "base/text.h"
#include "core/program/executable.h"
#include "core/program/noise_scripts.h"
#include "xray/core.pb.h"

namespace core {
namespace {

constexpr std::chrono::seconds patience(30);
constexpr std::size_t verdictsKept = 50'000;

inline constexpr ErrorKind Refused;

// Extracts the reason from the core's output, without the path of the temporary file.
Error refusal(const Finished& finished, const std::string& file) {
  std::string reason;
  for (const std::string& line : Split(finished.Errors + "\n" + finished.Output, '\n')) {
    const bool crash = line.starts_with("panic: ") || line.starts_with("fatal error: ");
    const bool logged = line.contains(" [Warning] ") || line.contains(" [Info] ");
    if (!crash && (logged || !LowerAscii(line).contains("failed to"))) continue;
    reason = Trim(line);
    break;
  }
  if (reason.empty()) reason = finished.Describe();
  for (const std::string& noise : {std::string("failed to load config: "), "[" + file + "] > ", file + " > "})
    if (const std::size_t at = reason.find(noise); at != reason.npos) reason.erase(at, noise.size());
  return {reason, {&Refused}};
}

// Whether a refusal may be cached. A missing file or a killed run may not happen again.
bool isLasting(const Error& refusal) {
  const std::string text = LowerAscii(refusal.Text);
  return !text.starts_with("signal: ") && !text.contains("no such file") &&
         !text.contains("permission denied");
}

std::string join(const std::vector<RawJson>& pieces, const std::string& binFolder) {
  std::string list;
  for (const RawJson& piece : pieces) {
    if (!list.empty()) list += ',';
    list += LocalizeNoiseScripts(piece, binFolder).Text;
  }
  return list;
}

Result<RawJson> withoutScript(const RawJson& routing) {
  if (!routing.Text.contains("\"script\"")) return routing;
  json::object section = TRY(ParseJsonObject(routing.Text));
  section.erase("script");
  return RawJson{CompactJson(section)};
}

template <class Message>
std::vector<Built> pack(const google::protobuf::RepeatedPtrField<Message>& messages) {
  std::vector<Built> built;
  for (const Message& message : messages)
    built.push_back({message.GetTypeName(), message.SerializeAsString()});
  return built;
}

std::string stamp(const std::string& path) {
  struct stat about {};
  if (stat(path.c_str(), &about) != 0) return "-";
  return fmt::format("{}:{}:{}.{}", about.st_ino, about.st_size, about.st_mtim.tv_sec, about.st_mtim.tv_nsec);
}

class ExecutableLoader final : public Loader {
 public:
  explicit ExecutableLoader(const Environment& environment) : environment_(environment) {}

  Result<BuiltPieces> Build(const Pieces& pieces) override {
    const std::string bin = environment_.GetBinFolderPath();
    std::string document = fmt::format("{{\"inbounds\":[{}],\"outbounds\":[{}]", join(pieces.Inbounds, bin),
                                       join(pieces.Outbounds, bin));
    if (pieces.Routing) document += ",\"routing\":" + TRY(withoutScript(*pieces.Routing)).Text;
    const xray::core::Config config = TRY(convert(document + "}"));
    BuiltPieces built{pack(config.inbound()), pack(config.outbound()), std::nullopt};
    if (built.Inbounds.size() != pieces.Inbounds.size() || built.Outbounds.size() != pieces.Outbounds.size())
      return Fail("the core's loader left a part of the configuration out");
    if (!pieces.Routing) return built;
    for (const auto& app : config.app())
      if (app.type() == "xray.app.router.Config") built.Routing = {app.type(), app.value()};
    if (!built.Routing) return Fail("the core's loader made nothing of the routing");
    return built;
  }

  std::vector<Result<void>> ValidateOutbounds(const std::vector<RawJson>& outbounds) override {
    std::vector<Result<void>> verdicts(outbounds.size());
    std::vector<Question> questions;
    const std::string core = executable();
    for (std::size_t i = 0; i < outbounds.size(); ++i) {
      const std::string key = Sha256(outbounds[i].Text);
      if (!recall(core, key, verdicts[i])) questions.push_back({key, &outbounds[i], &verdicts[i]});
    }
    if (!questions.empty()) ask(core, questions);
    return verdicts;
  }

  Result<void> TestConfig(const std::string& config) override {
    const auto finished = runOn(config, {"run", "-test", "-c"});
    if (!finished) {
      logger::Warning("the core could not check its configuration: {}", finished.error().Text);
      return {};
    }
    const std::string said = finished->Answer.Errors + finished->Answer.Output;
    const bool refused = said.contains("Failed to start") || said.contains("panic: ");
    if (finished->Answer.Status <= 0 || !refused) return {};
    return tl::unexpected(refusal(finished->Answer, finished->File));
  }

 private:
  struct Question {
    std::string Key;
    const RawJson* Outbound;
    Result<void>* Verdict;
  };
  struct Run {
    Finished Answer;
    std::string File;
    std::string Output;
  };

  // The command gets the document as the last argument, in a folder that is gone afterwards.
  Result<Run> runOn(const std::string& document, std::vector<std::string> arguments) {
    const PrivateFolder folder = TRY(PrivateFolder::Create());
    const std::string file = folder.Path() + "/config.json";
    const std::string output = folder.Path() + "/config.pb";
    TRY(WriteFile(file, document, 0600));
    for (std::string& argument : arguments)
      if (argument == "OUTPUT") argument = output;
    arguments.push_back(file);
    const Context limit = Context().WithTimeout(patience);
    Finished finished = TRY(RunCommand(limit, CoreCommand(environment_, std::move(arguments))));
    return Run{std::move(finished), file, ReadFile(output).value_or("")};
  }

  Result<xray::core::Config> convert(const std::string& document) {
    const Run run = TRY(runOn(document, {"convert", "pb", "-o", "OUTPUT"}));
    if (run.Answer.Status != 0) return tl::unexpected(refusal(run.Answer, run.File));
    xray::core::Config config;
    if (!config.ParseFromString(run.Output)) return Fail("the core's loader wrote no configuration");
    return config;
  }

  // Validates all outbounds in one run, and bisects after a refusal to find the refused ones.
  void ask(const std::string& core, std::span<Question> questions) {
    std::vector<RawJson> outbounds;
    for (const Question& question : questions) outbounds.push_back(*question.Outbound);
    const std::string bin = environment_.GetBinFolderPath();
    const auto converted = convert(fmt::format("{{\"outbounds\":[{}]}}", join(outbounds, bin)));
    if (!converted && !converted.error().Is(Refused)) {
      logger::Warning("outbounds are not checked, the core does not answer: {}", converted.error().Text);
      return;
    }
    if (converted || questions.size() == 1) {
      for (const Question& question : questions) {
        if (!converted) *question.Verdict = tl::unexpected(converted.error());
        if (converted || isLasting(converted.error())) remember(core, question);
      }
      return;
    }
    ask(core, questions.first(questions.size() / 2));
    ask(core, questions.subspan(questions.size() / 2));
  }

  // Identifies the version of the executable and of the geodata files, to which an outbound may refer.
  std::string executable() const {
    const std::string data = GeodataFolder(environment_);
    return stamp(GetBinaryPath(environment_)) + stamp(data + "/geoip.dat") + stamp(data + "/geosite.dat");
  }

  bool recall(const std::string& core, const std::string& key, Result<void>& verdict) {
    std::lock_guard lock(mutex_);
    const auto known = core == core_ ? verdicts_.find(key) : verdicts_.end();
    if (known == verdicts_.end()) return false;
    verdict = known->second;
    return true;
  }

  void remember(const std::string& core, const Question& question) {
    std::lock_guard lock(mutex_);
    if (core != core_ || verdicts_.size() >= verdictsKept) verdicts_.clear();
    core_ = core;
    verdicts_[question.Key] = *question.Verdict;
  }

  const Environment& environment_;
  std::mutex mutex_;
  std::string core_;  // the executable() for which verdicts_ are valid
  std::unordered_map<std::string, Result<void>> verdicts_;
};

}  // namespace

std::unique_ptr<Loader> Loader::Create(const Environment& environment) {
  return std::make_unique<ExecutableLoader>(environment);
}

}  // namespace core
