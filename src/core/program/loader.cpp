#include "core/program/loader.h"

#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "core/program/document_run.h"
#include "core/program/verdict_memory.h"
#include "xray/core.pb.h"

namespace core {
namespace {

constexpr std::chrono::seconds patience(30);

// The core's gRPC server takes messages of up to 4 MiB. The rest is left for the request around a piece.
constexpr std::size_t largestPiece = (4 << 20) - 1024;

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

Result<Built> pack(std::string type, std::string bytes) {
  if (bytes.size() > largestPiece)
    return Fail("{} bytes of {} are too many for the core's API", bytes.size(), type);
  return Built{std::move(type), std::move(bytes)};
}

template <class Message>
Result<std::vector<Built>> packAll(const google::protobuf::RepeatedPtrField<Message>& messages) {
  std::vector<Built> built;
  for (const Message& message : messages)
    built.push_back(TRY(pack(message.GetTypeName(), message.SerializeAsString())));
  return built;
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
    BuiltPieces built;
    built.Inbounds = TRY(packAll(config.inbound()));
    built.Outbounds = TRY(packAll(config.outbound()));
    if (built.Inbounds.size() != pieces.Inbounds.size() || built.Outbounds.size() != pieces.Outbounds.size())
      return Fail("the core's loader left a part of the configuration out");
    if (!pieces.Routing) return built;
    for (const auto& app : config.app())
      if (app.type() == "xray.app.router.Config") built.Routing = TRY(pack(app.type(), app.value()));
    if (!built.Routing) return Fail("the core's loader made nothing of the routing");
    return built;
  }

  std::vector<Result<void>> ValidateOutbounds(const std::vector<RawJson>& outbounds) override {
    std::vector<Result<void>> verdicts(outbounds.size());
    std::vector<Question> questions;
    const std::string core = CoreStamp(environment_);
    for (std::size_t i = 0; i < outbounds.size(); ++i) {
      const std::string key = Sha256(outbounds[i].Text);
      if (auto known = memory_.Recall(core, key)) verdicts[i] = *std::move(known);
      else questions.push_back({key, &outbounds[i], &verdicts[i]});
    }
    if (!questions.empty()) ask(core, questions);
    return verdicts;
  }

  Result<void> TestConfig(const std::string& config) override {
    const auto run = runOn(config, {"run", "-test", "-c"});
    if (logger::WarnIfFailed(run, "the core could not check its configuration")) return {};
    const std::string said = run->Answer.Errors + run->Answer.Output;
    const bool refused = said.contains("Failed to start") || said.contains("panic: ");
    if (run->Answer.Status <= 0 || !refused) return {};
    return tl::unexpected(RefusalIn(*run));
  }

 private:
  struct Question {
    std::string Key;
    const RawJson* Outbound;
    Result<void>* Verdict;
  };

  Result<DocumentRun> runOn(const std::string& document, std::vector<std::string> arguments) const {
    return RunOnDocument(Context().WithTimeout(patience), environment_, document, std::move(arguments));
  }

  Result<xray::core::Config> convert(const std::string& document) {
    const DocumentRun run = TRY(runOn(document, {"convert", "pb", "-o", "OUTPUT"}));
    if (run.Answer.Status != 0) return tl::unexpected(RefusalIn(run));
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
    if (!converted && (!converted.error().Is(RefusedByCore) || WasCutShort(converted.error()))) {
      logger::Warning("outbounds are not checked, the core does not answer: {}", converted.error().Text);
      return;
    }
    if (converted || questions.size() == 1) {
      for (const Question& question : questions) {
        if (!converted) *question.Verdict = tl::unexpected(converted.error());
        if (converted || IsLasting(converted.error()))
          memory_.Remember(core, question.Key, *question.Verdict);
      }
      return;
    }
    ask(core, questions.first(questions.size() / 2));
    ask(core, questions.subspan(questions.size() / 2));
  }

  const Environment& environment_;
  VerdictMemory memory_;
};

}  // namespace

std::unique_ptr<Loader> Loader::Create(const Environment& environment) {
  return std::make_unique<ExecutableLoader>(environment);
}

}  // namespace core
