#include "core/trial/outbound_verdicts.h"

#include <thread>

#include "base/encoding/hash.h"
#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/threads/parallel.h"
#include "core/assembly/outbound_config.h"
#include "core/program/document_run.h"
#include "model/stream/client_values.h"

namespace core {
namespace {

// Outbounds in one run.
constexpr std::size_t fewest = 32;
constexpr std::size_t most = 256;

// For one call. Each refusal takes further runs, and a list may hold thousands.
constexpr std::size_t mostRuns = 100;

// For one run. An outbound on which the core hangs must not use up the time of the others.
constexpr std::chrono::seconds patience(5);

int runsAtOnce() { return std::clamp<int>(std::thread::hardware_concurrency(), 1, 4); }

// Returns what the core gets, without the tag.
std::string questionAbout(const json::value& outbound) {
  json::value asked = OutboundForCore(outbound);
  if (json::object* object = asked.if_object()) object->erase("tag");
  return CompactJson(asked);
}

// What the core refuses is mostly a method or a transport. Those that share it are best asked about together.
std::string kindOf(const json::value& outbound) {
  std::string kind;
  for (const char* key : {"protocol", "method", "network", "security", "encryption", "flow"})
    kind.append(TextOf(SearchKey(&outbound, key))) += ' ';
  return kind;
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
  std::string Kind;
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
    std::string text = questionAbout(outbounds[i]);
    std::string key = Sha256(text);
    if (auto known = memory_.Recall(core, key)) verdicts[i] = *std::move(known);
    else questions.push_back({std::move(key), std::move(text), kindOf(outbounds[i]), &verdicts[i]});
  }
  std::ranges::stable_sort(questions, {}, &Question::Kind);
  const std::size_t size = std::clamp(questions.size() / runsAtOnce() + 1, fewest, most);
  Batches batches;
  for (std::span<Question> rest = questions; !rest.empty(); rest = rest.subspan(batches.back().size())) {
    const std::span<Question> batch = rest.first(std::min(rest.size(), size));
    const auto alike = std::ranges::count(batch, batch.front().Kind, &Question::Kind);
    batches.push_back(std::cmp_less(alike, fewest) ? batch : batch.first(static_cast<std::size_t>(alike)));
  }

  // All batches take turns, so that what is fine is found before a list of refusals has used up the runs.
  for (std::size_t left = mostRuns; left > 0 && !batches.empty();) {
    const std::size_t runs = std::min(left, batches.size());
    std::vector<Batches> undecided(runs);
    const auto asked =
        Parallel(runs, runsAtOnce(), [&](std::size_t i) { undecided[i] = ask(context, core, batches[i]); });
    for (std::size_t i = 0; i < runs; ++i)
      if (!asked[i])
        for (const Question& question : batches[i]) *question.Verdict = unjudged(asked[i].error());
    left -= runs;
    batches.erase(batches.begin(), batches.begin() + static_cast<std::ptrdiff_t>(runs));
    for (const Batches& parts : undecided) batches.insert(batches.end(), parts.begin(), parts.end());
  }
  for (const std::span<Question> batch : batches)
    for (const Question& question : batch) {
      const std::string reason =
          *question.Verdict ? "" : ": " + readable(question.Verdict->error(), question.Outbound).Text;
      *question.Verdict = FailAs(Untried, "not tried, as xray refuses too many like it{}", reason);
    }
  return verdicts;
}

// Returns the parts of the batch about which to ask again.
OutboundVerdicts::Batches OutboundVerdicts::ask(const Context& context, const std::string& core,
                                                std::span<Question> batch) {
  const Result<void> verdict = judge(context, batch);
  // A smaller batch may be quick enough.
  const bool isTooLarge = !verdict && verdict.error().Is(Expired) && batch.size() > 1 && !context.Ended();
  if (!verdict && verdict.error().Is(Unjudged) && !isTooLarge) {
    for (const Question& question : batch) *question.Verdict = verdict;
    return {};
  }
  if (verdict || batch.size() == 1) {
    for (const Question& question : batch) answer(core, question, verdict);
    return {};
  }
  if (const auto culprit = culpritIn(verdict.error().Text); culprit && *culprit < batch.size()) {
    answer(core, batch[*culprit], verdict);
    std::swap(batch[*culprit], batch.back());
    batch = batch.first(batch.size() - 1);
  } else {
    for (const Question& question : batch) *question.Verdict = verdict;  // for those whose turn never comes
  }
  if (batch.size() == 1) return {batch};
  return {batch.first(batch.size() / 2), batch.subspan(batch.size() / 2)};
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
