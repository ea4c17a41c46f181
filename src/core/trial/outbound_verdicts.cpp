#include "core/trial/outbound_verdicts.h"

#include <thread>

#include "base/hash.h"
#include "base/logger.h"
#include "base/parallel.h"
#include "base/redact.h"
#include "base/text.h"
#include "core/program/document_run.h"

namespace core {
namespace {

// Outbounds in one run.
constexpr std::size_t fewest = 32;
constexpr std::size_t most = 256;

// For one run. An outbound on which the core hangs must not use up the time of the others.
constexpr std::chrono::seconds patience(5);

int runsAtOnce() { return std::clamp<int>(std::thread::hardware_concurrency(), 1, 4); }

std::string withoutTag(const json::value& outbound) {
  json::value copy = outbound;
  if (json::object* object = copy.if_object()) object->erase("tag");
  return CompactJson(copy);
}

constexpr std::string_view beforeTag = "outbound config with tag ";

// Returns the number of the outbound that the core blames, which is its tag in the document.
std::optional<std::size_t> culpritIn(std::string_view refusal) {
  const std::size_t at = refusal.find(beforeTag);
  if (at == refusal.npos) return std::nullopt;
  const std::string_view rest = refusal.substr(at + beforeTag.size());
  const auto number = ParseInteger(rest.substr(0, rest.find(' ')));
  return number ? std::optional<std::size_t>(*number) : std::nullopt;
}

void hideSecretsOf(const json::value& value, std::string& text) {
  for (const char* key :
       {"id", "password", "pass", "auth", "encryption", "secretKey", "publicKey", "preSharedKey"})
    Redact(text, FindText(value, key));
  if (value.is_object())
    for (const auto& member : value.get_object()) hideSecretsOf(member.value(), text);
  if (value.is_array())
    for (const json::value& element : value.get_array()) hideSecretsOf(element, text);
}

// The core cites an id or key that it can't read. Its number for the outbound means nothing to the reader.
Error readable(Error refusal, const std::string& outbound) {
  if (const std::size_t at = refusal.Text.find(beforeTag); at != refusal.Text.npos)
    if (const std::size_t reason = refusal.Text.find(" > ", at); reason != refusal.Text.npos)
      refusal.Text.erase(0, reason + 3);
  hideSecretsOf(ParseJson(outbound).value_or(nullptr), refusal.Text);
  return refusal;
}

tl::unexpected<Error> unjudged(const Error& reason) {
  Error error = {"xray can't be run: " + reason.Text, reason.Kinds};
  if (reason.Is(Expired) || reason.Is(Cancelled)) error.Text = "xray did not answer in time";
  error.Kinds.push_back(&Unjudged);
  return tl::unexpected(std::move(error));
}

}  // namespace

struct OutboundVerdicts::Question {
  std::string Key;
  std::string Outbound;  // without its tag
  Result<void>* Verdict;
};

std::vector<Result<void>> OutboundVerdicts::Judge(const Context& context,
                                                  std::span<const json::value> outbounds) {
  std::vector<Result<void>> verdicts(outbounds.size());
  if (!IsInstalled(environment_)) {
    if (!outbounds.empty())
      logger::Warning("{} outbounds pass unchecked: there is no core", outbounds.size());
    return verdicts;
  }
  const std::string core = CoreStamp(environment_);
  std::vector<Question> questions;
  for (std::size_t i = 0; i < outbounds.size(); ++i) {
    std::string text = withoutTag(outbounds[i]);
    std::string key = Sha256(text);
    if (auto known = memory_.Recall(core, key)) verdicts[i] = *std::move(known);
    else questions.push_back({std::move(key), std::move(text), &verdicts[i]});
  }
  // Each refusal takes another run, so that a list with many would take long if it weren't shared out.
  const std::size_t size = std::clamp(questions.size() / runsAtOnce() + 1, fewest, most);
  std::vector<std::span<Question>> batches;
  for (std::span<Question> rest = questions; !rest.empty(); rest = rest.subspan(batches.back().size()))
    batches.push_back(rest.first(std::min(rest.size(), size)));
  const auto asked =
      Parallel(batches.size(), runsAtOnce(), [&](std::size_t i) { ask(context, core, batches[i]); });
  for (std::size_t i = 0; i < batches.size(); ++i)
    if (!asked[i])
      for (const Question& question : batches[i]) *question.Verdict = unjudged(asked[i].error());
  return verdicts;
}

void OutboundVerdicts::ask(const Context& context, const std::string& core, std::span<Question> questions) {
  while (!questions.empty()) {
    const Result<void> verdict = judge(context, questions);
    // A smaller batch may be quick enough.
    const bool isTooLarge =
        !verdict && verdict.error().Is(Expired) && questions.size() > 1 && !context.Ended();
    if (!verdict && verdict.error().Is(Unjudged) && !isTooLarge) {
      for (const Question& question : questions) *question.Verdict = verdict;
      return;
    }
    if (verdict || questions.size() == 1) {
      for (const Question& question : questions) answer(core, question, verdict);
      return;
    }
    const auto culprit = culpritIn(verdict.error().Text);
    if (!culprit || *culprit >= questions.size()) {
      ask(context, core, questions.first(questions.size() / 2));
      questions = questions.subspan(questions.size() / 2);
      continue;
    }
    answer(core, questions[*culprit], verdict);
    std::swap(questions[*culprit], questions.back());
    questions = questions.first(questions.size() - 1);
  }
}

Result<void> OutboundVerdicts::judge(const Context& context, std::span<const Question> questions) {
  if (const auto goesOn = context.Check(); !goesOn) return unjudged(goesOn.error());
  std::string list;
  for (std::size_t i = 0; i < questions.size(); ++i) {
    const std::string& outbound = questions[i].Outbound;
    list += fmt::format("{}{{\"tag\":\"{}\"{}{}", i ? "," : "", i, outbound == "{}" ? "" : ",",
                        std::string_view(outbound).substr(1));
  }
  ++runs_;
  const auto run = RunOnDocument(context.WithTimeout(patience), environment_,
                                 fmt::format("{{\"outbounds\":[{}]}}", list), {"run", "-test", "-c"});
  if (!run) return unjudged(run.error());
  if (run->Answer.Status == 0) return {};
  Error refusal = RefusalIn(*run);
  if (WasCutShort(refusal)) return unjudged(refusal);
  return tl::unexpected(std::move(refusal));
}

void OutboundVerdicts::answer(const std::string& core, const Question& question,
                              const Result<void>& verdict) {
  *question.Verdict = verdict ? verdict : tl::unexpected(readable(verdict.error(), question.Outbound));
  if (verdict || IsLasting(verdict.error())) memory_.Remember(core, question.Key, *question.Verdict);
}

}  // namespace core
