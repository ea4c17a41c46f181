#include "runtime/node/leadership.h"

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "base/text/text.h"
#include "base/threads/errand.h"
#include "store/nodes/rows.h"
#include "store/nodes/sync_marks.h"

// A claim says since which term a panel leads, what it calls itself, and of whom the node has told it. As
// that name is new at each start, whoever repeats it is alive. Only to such a claim does a panel leave its
// nodes, so that a hacked node can't end it with old ones.
//
// A panel that leads yields to a later term, and for the same term, as a copy has that somebody has put in
// place by hand, to whoever has started earlier. If it can't tell yet whether the later one is alive, it
// listens for half a minute, like a copy that is to take over, and doesn't lead meanwhile. After that it
// leads with the latest term of all. If no node has answered meanwhile, a copy keeps its term, and yields to
// the original once one does.
namespace runtime {
namespace {

using store::Lead;

constexpr UnixMs listening = 30'000;
constexpr UnixMs longestListening = 2 * listening;  // if another may still answer: fleets can be slow
constexpr UnixMs freshness = 15'000;
constexpr UnixMs longestAsking = 10'000;  // after a start; nodes of earlier versions never tell of others
constexpr std::size_t mostNames = 5;
constexpr std::int64_t noTerm = -1;  // of who doesn't lead, and asks whether another does

struct Claimed {
  std::int64_t Term = noTerm;
  std::string Name;
  std::string Heard;
};

std::string newName(UnixMs now) { return fmt::format("{:014}-{}", now, RandomText(16)); }

std::string proofOf(const std::string& text, const std::string& secret) {
  return HexEncode(HmacSha256(secret, text));
}

// Also with earlier secrets, as the other panel may not know the latest.
std::string sign(const std::string& text, const std::vector<std::string>& secrets) {
  std::vector<std::string> proofs;
  for (const std::string& secret : secrets) proofs.push_back(proofOf(text, secret));
  return fmt::format("{} {}", text, Join(proofs, "+"));
}

// Returns nullopt unless a panel that knows this secret has signed it.
std::optional<Claimed> read(const std::string& claim, const std::string& secret) {
  const std::vector<std::string> words = Split(claim, ' ');
  if (words.size() != 4) return {};
  const std::string proof = proofOf(claim.substr(0, claim.rfind(' ')), secret);
  const auto isProof = [&](const std::string& one) { return EqualInConstantTime(one, proof); };
  if (!std::ranges::any_of(Split(words[3], '+'), isProof)) return {};
  return Claimed{ParseInteger(words[0]).value_or(noTerm), words[1], words[2]};
}

// Returns what becomes of a panel, called `name`, that hears the claim, or nullopt if nothing does.
// `hasGuessed` tells that it leads only because no node had answered.
std::optional<Lead> yieldTo(const Claimed& claim, const store::Standing& own, const std::string& name,
                            bool hasGuessed) {
  if (claim.Term == noTerm) return {};
  const bool isAlive = claim.Heard.contains(name);
  if (own.Lead == Lead::Waits && isAlive) return Lead::Contested;
  const bool isLater = claim.Term > own.Term;
  const bool isEarlier = claim.Term == own.Term && claim.Name < name;
  if (!isLater && !isEarlier) return {};
  if (isAlive && (store::Leads(own.Lead) || own.Lead == Lead::Doubts)) return Lead::Replaced;
  if (!store::Leads(own.Lead)) return {};
  if (hasGuessed) return Lead::Waits;
  return isLater ? std::optional(Lead::Doubts) : std::nullopt;
}

bool listens(Lead lead) { return lead == Lead::Waits || lead == Lead::Doubts; }

constexpr const char* reasonFor(Lead lead) {
  switch (lead) {
    case Lead::Doubts:
    case Lead::Waits: return "another panel may have taken over, so this one listens whether it is alive";
    case Lead::Contested: return "the panel whose backup this one has is alive, and leads on";
    case Lead::Replaced: return "another panel with a copy of this database has taken over";
    case Lead::Older: return "this panel's database is older than what its nodes have seen";
    case Lead::Leads:
    case Lead::Rests: return "this panel leads its nodes";
  }
  std::unreachable();
}

// While this panel didn't lead, another one may have changed its nodes.
Result<void> change(store::Write& write, Lead before, Lead after) {
  if (!store::Leads(before) && store::Leads(after)) TRY(store::OutdateMarks(write));
  return store::SetLead(write, after);
}

// Without nodes, nothing tells whether another panel is alive.
bool hasNodes(db::Handle& handle) {
  const auto nodes = store::GetNodes(handle);
  return !nodes || std::ranges::any_of(*nodes, &Node::Enable);
}

}  // namespace

Leadership::Leadership(db::Database& database, store::Writer& writer, Clock now, Clock steady)
    : database_(database),
      writer_(writer),
      now_(std::move(now)),
      steady_(std::move(steady)),
      startedAt_(steady_()),
      name_(newName(now_())) {}

// It is read under the mutex, so that nothing from before a change is kept after it.
std::optional<store::Standing> Leadership::standing() const {
  const LockGuard lock(mutex_);
  if (standing_) return standing_;
  if (Errand::IsVoid()) return {};
  const auto stored = store::GetStanding(database_);
  if (!stored) return {};
  return standing_ = *stored;
}

bool Leadership::Leads() const { return store::Leads(standing().value_or(store::Standing()).Lead); }

std::string Leadership::Claim(std::int64_t nodeId) const {
  const auto own = standing();
  if (!own) return "";
  const bool leads = store::Leads(own->Lead);
  if (!leads && !listens(own->Lead)) return "";
  const LockGuard lock(mutex_);
  const auto heard = heard_.find(nodeId);
  const bool isAlone = heard == heard_.end() || heard->second.empty();
  return sign(fmt::format("{} {} {}", leads ? own->Term : noTerm, name_, isAlone ? "-" : heard->second),
              own->Secrets);
}

bool Leadership::HasAsked() const {
  {
    const LockGuard lock(mutex_);
    if (isAnswered_ || steady_() - startedAt_ >= longestAsking) return true;
  }
  return !hasNodes(database_);
}

void Leadership::Hear(std::int64_t nodeId, std::string_view others) {
  const auto own = standing();
  if (!own || own->Secrets.empty() || others.empty()) return;
  std::optional<Lead> next;
  {
    const LockGuard lock(mutex_);
    const bool hasGuessed = !isAnswered_ && isDecided_;
    std::vector<std::string> names;
    for (const std::string& text : Split(others, ',')) {
      const auto claim = read(text, own->Secrets.front());
      if (!claim || claim->Name == name_ || names.size() == mostNames) continue;
      names.push_back(claim->Name);
      latestTerm_ = std::max(latestTerm_, claim->Term);
      if (claim->Term != noTerm) heardAt_ = steady_();
      next = std::max(next, yieldTo(*claim, *own, name_, hasGuessed));  // the surest
    }
    heard_[nodeId] = Join(names, "+");
  }
  if (next) become(own->Lead, *next);
  const LockGuard lock(mutex_);
  isAnswered_ = true;  // only now, as bots may begin that a panel without the lead doesn't run
}

void Leadership::Look() {
  {
    const LockGuard lock(mutex_);
    if (auto stored = store::GetStanding(database_)) standing_ = *std::move(stored);  // as after a command
  }
  const auto own = standing();
  if (!own) return;
  const bool isAsking = listens(own->Lead) && hasNodes(database_);
  std::int64_t term = own->Term;
  {
    const LockGuard lock(mutex_);
    if (isAsking) {
      const UnixMs now = steady_();
      const UnixMs since = now - *(listensSince_ = listensSince_.value_or(now));
      const bool mayBeAlive = heardAt_ && now - *heardAt_ < freshness;
      if (since < (mayBeAlive ? longestListening : listening)) return;
    }
    listensSince_.reset();
    if (!listens(own->Lead)) return;
    if (isAnswered_) term = std::max({now_(), term + 1, latestTerm_ + 1});
    isDecided_ = true;
  }
  // Whoever has taken over and ended since knew more than this panel.
  become(own->Lead, own->Lead == Lead::Doubts ? Lead::Older : Lead::Leads, term);
}

Result<void> Leadership::TakeOver() {
  const std::int64_t latest = [&] {
    const LockGuard lock(mutex_);
    isDecided_ = true;
    return latestTerm_;
  }();
  const auto stored = writer_.Run([&](store::Write& write) -> Result<void> {
    const store::Standing own = TRY(store::GetStanding(write));
    TRY(change(write, own.Lead, Lead::Leads));
    return store::SetTerm(write, std::max({now_(), own.Term + 1, latest + 1}));
  });
  const LockGuard lock(mutex_);
  standing_.reset();
  return stored;
}

void Leadership::FoundOlder() {
  {
    const LockGuard lock(mutex_);
    if (isDecided_) return;
  }
  become(Lead::Leads, Lead::Older);
}

void Leadership::Forget() {
  const LockGuard lock(mutex_);
  standing_.reset();
  name_ = newName(now_());
  heard_.clear();
  latestTerm_ = 0;
  listensSince_.reset();
  heardAt_.reset();
  isAnswered_ = false;
  isDecided_ = false;
}

// Does nothing if the operator has decided otherwise meanwhile.
void Leadership::become(Lead before, Lead after, std::int64_t term) {
  const auto stored = writer_.Run([&](store::Write& write) -> Result<bool> {
    const store::Standing now = TRY(store::GetStanding(write));
    if (now.Lead != before) return false;
    TRY(change(write, before, after));
    if (term > now.Term) TRY(store::SetTerm(write, term));
    return true;
  });
  if (!logger::WarnIfFailed(stored, "note whether this panel leads its nodes") && *stored)
    logger::Warning("{}", reasonFor(after));
  const LockGuard lock(mutex_);
  standing_.reset();
}

}  // namespace runtime
