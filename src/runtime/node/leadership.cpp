#include "runtime/node/leadership.h"

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "store/nodes/rows.h"

// A copy that is to take over listens for half a minute and then leads. If it hears the other panel
// meanwhile, it is contested, and only TakeOver has it lead. That goes also for a copy that somebody has put
// in place by hand, except that it leads already while it listens: it looks like the panel's own data after a
// power failure.
namespace runtime {
namespace {

constexpr UnixMs longestListening = 30'000;

// Without nodes, nothing tells whether another panel is alive.
bool hasNodes(db::Handle& handle) {
  const auto nodes = store::GetNodes(handle);
  return !nodes || std::ranges::any_of(*nodes, &Node::Enable);
}

std::string proofOf(const store::Line& line, std::int64_t term) {
  return HexEncode(HmacSha256(line.Secret, fmt::format("{} {}", line.Id, term)));
}

}  // namespace

std::string Leadership::Claim() const {
  const auto line = store::GetLine(database_);
  if (!line || line->Id.empty()) return "";
  return fmt::format("{} {} {}", line->Id, line->Term, proofOf(*line, line->Term));
}

void Leadership::Hear(std::string_view others, UnixMs askedAt) {
  const std::vector<std::string> words = Split(std::string(others), ' ');
  if (words.size() != 3) return;
  judge(ParseInteger(words[0]).value_or(0), words[1]);
  const auto age = ParseInteger(words[2]);
  {
    const LockGuard lock(mutex_);
    if (!age || !listensSince_ || askedAt - *age <= *listensSince_) return;
    listensSince_.reset();
  }
  logger::Warning("the panel whose database this one has is alive, so this one leaves the nodes to it");
  become(store::Lead::Contested);
}

void Leadership::judge(std::int64_t term, std::string_view proof) {
  const auto line = store::GetLine(database_);
  if (!line || term <= line->Term || !EqualInConstantTime(proof, proofOf(*line, term))) return;
  {
    const LockGuard lock(mutex_);
    latestTerm_ = std::max(latestTerm_, term);
  }
  if (!store::Leads(database_)) return;
  logger::Warning("another panel with a copy of this database has taken over");
  become(store::Lead::Replaced);
}

void Leadership::Look() {
  const store::Lead lead = store::GetLead(database_);
  const bool isAlone = lead == store::Lead::Waits && !hasNodes(database_);
  {
    const LockGuard lock(mutex_);
    if (lead != store::Lead::Waits && !store::Leads(lead)) listensSince_.reset();
    else if (lead == store::Lead::Waits && !listensSince_) listensSince_ = steady_();
    if (!listensSince_ || (!isAlone && steady_() - *listensSince_ < longestListening)) return;
    listensSince_.reset();
    isDecided_ = true;
  }
  become(lead == store::Lead::Waits ? store::Lead::Leads : lead, now_());
}

Result<void> Leadership::TakeOver() {
  const std::int64_t known = TRY(store::GetLine(database_)).Term;
  const std::int64_t term = [&] {
    const LockGuard lock(mutex_);
    listensSince_.reset();
    isDecided_ = true;
    return std::max({now_(), known + 1, latestTerm_ + 1});
  }();
  return writer_.Run([&](store::Write& write) -> Result<void> {
    TRY(store::SetLead(write, store::Lead::Leads));
    return store::SetTerm(write, term);
  });
}

void Leadership::FoundOlder() {
  if (listen()) become(store::Lead::Older);
}

// Returns false if it listens already, or needn't any more.
bool Leadership::listen() {
  const LockGuard lock(mutex_);
  if (isDecided_ || listensSince_) return false;
  listensSince_ = steady_();
  return true;
}

void Leadership::Forget() {
  const LockGuard lock(mutex_);
  listensSince_.reset();
  latestTerm_ = 0;
  isDecided_ = false;
}

void Leadership::become(store::Lead lead, std::int64_t term) {
  const auto stored = writer_.Run([&](store::Write& write) -> Result<void> {
    TRY(store::SetLead(write, lead));
    return term > TRY(store::GetLine(write)).Term ? store::SetTerm(write, term) : Result<void>();
  });
  logger::WarnIfFailed(stored, "note whether this panel leads its nodes");
}

}  // namespace runtime
