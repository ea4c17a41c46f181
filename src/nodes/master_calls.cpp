#include "nodes/master_calls.h"

#include <optional>

#include "base/text/text.h"

namespace nodes {
namespace {

constexpr UnixMs longestSilence = 3'600'000;  // after which a process is forgotten
constexpr std::size_t longestClaim = 200;
constexpr std::size_t mostLines = 100;

struct Claim {
  std::string Line;
  std::int64_t Term = 0;
  std::string Proof;
};

// A panel of an earlier version names only its GUID.
Claim readClaim(const std::string& text) {
  std::vector<std::string> words = Split(text.substr(0, longestClaim), ' ');
  words.resize(3);
  return {words[0], ParseInteger(words[1]).value_or(0), words[2]};
}

}  // namespace

void MasterCalls::Note(const Caller& caller) {
  const Claim claim = readClaim(caller.Claim);
  const auto lines = lines_.Lock();
  if (lines->size() >= mostLines) lines->clear();
  Line& line = (*lines)[{caller.Token, claim.Line}];
  if (claim.Term >= line.Term) {
    line.Term = claim.Term;
    line.Proof = claim.Proof;
  }
  const UnixMs now = steady_();
  std::erase_if(line.Processes, [&](const auto& known) { return now - known.second.Last > longestSilence; });
  line.Processes.try_emplace(caller.Process, Calls{.First = now}).first->second.Last = now;
}

std::string MasterCalls::OthersOf(const Caller& caller) const {
  const auto lines = lines_.Lock();
  const auto found = lines->find({caller.Token, readClaim(caller.Claim).Line});
  if (found == lines->end()) return "";
  const Line& line = found->second;
  const auto own = line.Processes.find(caller.Process);
  std::optional<UnixMs> last;
  for (const auto& [process, calls] : line.Processes)
    if (process != caller.Process && (own == line.Processes.end() || calls.First < own->second.First))
      last = std::max(last.value_or(calls.Last), calls.Last);
  return fmt::format("{} {} {}", line.Term, line.Proof, last ? std::to_string(steady_() - *last) : "-");
}

}  // namespace nodes
