#include "runtime/node/leadership.h"

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "base/text/text.h"
#include "base/threads/errand.h"
#include "runtime/node/home.h"
#include "store/nodes/rows.h"
#include "store/nodes/sync_marks.h"

// Only a word of the operator raises a term. Of panels with the same term, one at home has the higher rank:
// the others are clones of it. Whoever hears a higher rank leaves the lead, once that panel is known to be
// alive. With the same rank both go on, and the operator is asked.
//
// A claim says a panel's rank, what it calls itself, and of whom the node has told it. As that name is new at
// each start, whoever repeats it is alive. Its beginning tells where the panel runs.
namespace runtime {
namespace {

using store::Lead;

constexpr UnixMs longestAsking = 5'000;  // each node; those of earlier versions never tell of others
constexpr UnixMs listening = 30'000;  // fleets can be slow
constexpr UnixMs listeningAway = 11'000;  // away from home: mostly the panel was moved, and nobody is there
constexpr UnixMs settling = 3'600'000;  // after which a panel is at home where it runs
constexpr std::size_t mostNames = 5;
constexpr std::int64_t highestRank = 1'000'000'000'000'000;  // terms of earlier versions are moments
constexpr std::int64_t noRank = -1;  // of who doesn't lead, and asks whether another does

struct Claimed {
  std::int64_t Rank = noRank;
  std::string Name;
  std::string Heard;
  bool IsSure = false;  // signed with the latest secret, which copies from before the latest password lack
};

std::string proofOf(const std::string& text, const std::string& secret) {
  return HexEncode(HmacSha256(secret, text).substr(0, 8));
}

// With all secrets, as the other panel may not know the latest.
std::string sign(const std::string& text, const std::vector<std::string>& secrets) {
  std::vector<std::string> proofs;
  for (const std::string& secret : secrets) proofs.push_back(proofOf(text, secret));
  return fmt::format("{} {}", text, Join(proofs, "+"));
}

// Returns nullopt unless a panel that knows one of the secrets has signed it.
std::optional<Claimed> read(const std::string& claim, const std::vector<std::string>& secrets) {
  const std::vector<std::string> words = Split(claim, ' ');
  if (words.size() != 4) return {};
  const std::string text = claim.substr(0, claim.rfind(' '));
  const std::vector<std::string> proofs = Split(words[3], '+');
  const auto isProven = [&](const std::string& secret) {
    const std::string proof = proofOf(text, secret);
    return std::ranges::any_of(proofs, [&](const auto& one) { return EqualInConstantTime(one, proof); });
  };
  const auto known = std::ranges::find_if(secrets, isProven);
  const std::int64_t rank = ParseInteger(words[0]).value_or(noRank);
  if (known == secrets.end() || rank > highestRank) return {};
  return Claimed{rank, words[1], words[2], known == secrets.begin()};
}

std::int64_t termOf(std::int64_t rank) { return rank / 2; }

// All names of a panel begin with the same letters.
std::string placeIn(const std::string& home) { return Sha256Hex(home).substr(0, 8); }

bool wantsLead(Lead lead) { return store::Leads(lead) || lead == Lead::Waits; }

constexpr const char* reasonFor(Lead lead) {
  switch (lead) {
    case Lead::Leads:
    case Lead::Waits: return "this panel leads its nodes";
    case Lead::Older: return "this panel's database is older than what its nodes have seen";
    case Lead::Rests: return "another panel with a copy of this database is alive, and leads on";
    case Lead::Replaced: return "another panel with a copy of this database has taken over";
  }
  std::unreachable();
}

// Without nodes, nothing tells whether another panel is alive.
bool hasNodes(db::Handle& handle) {
  const auto nodes = store::GetNodes(handle);
  return !nodes || std::ranges::any_of(*nodes, &Node::Enable);
}

}  // namespace

Leadership::Leadership(db::Database& database, store::Writer& writer, std::string here, Clock steady)
    : database_(database),
      writer_(writer),
      here_(std::move(here)),
      steady_(std::move(steady)),
      life_(begin()) {}

Leadership::Life Leadership::begin() const {
  return {.Began = steady_(), .Name = placeIn(here_) + RandomText(16)};
}

// It is read under the mutex, so that nothing from before a change is kept after it.
std::optional<store::Standing> Leadership::standing() const {
  const LockGuard lock(mutex_);
  if (standing_) return standing_;
  if (Errand::IsVoid()) return {};
  const auto stored = store::GetStanding(database_);
  if (!stored) return {};
  return standing_ = *stored;
}

std::string Leadership::GuidAway() const {
  const auto own = standing();
  if (!own || own->Secrets.empty() || !IsAwayFrom(own->Home, here_)) return "";
  const std::string hash = HexEncode(HmacSha256(own->Secrets.back(), here_));
  return fmt::format("{}-{}-{}-{}-{}", hash.substr(0, 8), hash.substr(8, 4), hash.substr(12, 4),
                     hash.substr(16, 4), hash.substr(20, 12));
}

std::int64_t Leadership::rankOf(const store::Standing& standing) const {
  if (!store::Leads(standing.Lead)) return noRank;
  return 2 * standing.Term + (IsAwayFrom(standing.Home, here_) ? 0 : 1);
}

bool Leadership::listens() const {
  const LockGuard lock(mutex_);
  return steady_() < life_.ListensUntil;
}

bool Leadership::Leads() const {
  return store::Leads(standing().value_or(store::Standing()).Lead) && !listens();
}

bool Leadership::hasAsked() const {
  {
    const LockGuard lock(mutex_);
    if (life_.IsAnswered || steady_() - life_.Began >= longestAsking) return true;
  }
  return !hasNodes(database_);
}

bool Leadership::IsReady() const { return Leads() && hasAsked(); }

bool Leadership::MayLeadSoon() const {
  const auto own = standing();
  return own && wantsLead(own->Lead) && !Leads();
}

std::string Leadership::Claim(std::int64_t nodeId) const {
  const auto own = standing();
  if (!own || !wantsLead(own->Lead)) return "";
  const LockGuard lock(mutex_);
  const auto heard = life_.Heard.find(nodeId);
  const bool isAlone = heard == life_.Heard.end() || heard->second.empty();
  return sign(fmt::format("{} {} {}", rankOf(*own), life_.Name, isAlone ? "-" : heard->second), own->Secrets);
}

void Leadership::Hear(std::int64_t nodeId, std::string_view others) {
  const auto own = standing();
  if (!own || others.empty()) return;
  const std::int64_t rank = rankOf(*own);
  std::int64_t yieldsTo = noRank;
  bool mayBeBehind = false;
  {
    const LockGuard lock(mutex_);
    if (!standing_ || standing_->Term != own->Term) return;  // the operator has decided meanwhile
    life_.Contested.erase(nodeId);
    std::vector<std::string> names;
    for (const std::string& text : Split(others, ',')) {
      const auto claim = read(text, own->Secrets);
      if (!claim || claim->Name == life_.Name || names.size() == mostNames) continue;
      names.push_back(claim->Name);
      const bool isNew = claim->Rank > life_.HighestRank;
      if (isNew) life_.HighestRank = claim->Rank;
      if (!wantsLead(own->Lead) || claim->Rank == noRank || claim->Rank < rank) continue;
      const bool isAlive = claim->Heard.contains(life_.Name);
      if (!isAlive && claim->Name.starts_with(placeIn(here_))) continue;  // this panel's former process
      const bool isHigher = claim->Rank > rank && (claim->IsSure || own->Lead == Lead::Waits);
      if (!isHigher && isAlive) life_.Contested.insert(nodeId);
      if (!isHigher || (!isNew && !isAlive)) continue;
      const bool isClone = own->Lead != Lead::Waits && termOf(claim->Rank) == own->Term;
      mayBeBehind |= isNew && !isClone;
      life_.ListensUntil = steady_() + (isClone ? listeningAway : listening);
      if (isAlive) yieldsTo = std::max(yieldsTo, claim->Rank);
    }
    life_.Heard[nodeId] = Join(names, "+");
  }
  if (mayBeBehind)
    logger::WarnIfFailed(writer_.Run([](store::Write& write) { return store::OutdateMarks(write); }),
                         "learn what the nodes know");
  if (yieldsTo != noRank) yield(*own, termOf(yieldsTo));
  const LockGuard lock(mutex_);
  life_.IsAnswered = true;  // only now, as bots may begin that a panel without the lead doesn't run
}

void Leadership::yield(const store::Standing& own, std::int64_t term) {
  const auto stored = change([&](store::Standing& standing) {
    if (standing.Lead != own.Lead) return;  // the operator has decided meanwhile
    standing.Lead = own.Lead != Lead::Waits && term > own.Term ? Lead::Replaced : Lead::Rests;
    standing.Term = std::max(standing.Term, term);
  });
  logger::WarnIfFailed(stored, "note that another panel leads");
}

void Leadership::Look() {
  Life life;
  {
    const LockGuard lock(mutex_);
    if (auto stored = store::GetStanding(database_)) standing_ = *std::move(stored);  // as after a command
    life = life_;
  }
  const auto own = standing();
  if (!own) return;
  const UnixMs age = steady_() - life.Began;
  const bool isAway = IsAwayFrom(own->Home, here_);
  Result<void> done;
  if (store::Leads(own->Lead) && (own->Home.empty() || (isAway && age >= settling)))
    done = change([&](store::Standing& standing) { standing.Home = here_; });
  // TakeOver gives this panel a higher rank than all others. At home, with a mere backup, it needs none.
  // Elsewhere it gets one only once a node has answered: until then, the panel at home may be alive.
  const bool isAtHome = !own->Home.empty() && !isAway;
  const bool hasListened = !listens() && (age >= 2 * longestAsking || !hasNodes(database_));
  if (own->Lead == Lead::Waits && (isAtHome || hasListened))
    done = life.IsAnswered && !isAtHome ? TakeOver()
                                        : change([](auto& standing) { standing.Lead = Lead::Leads; });
  logger::WarnIfFailed(done, "note whether this panel leads its nodes");
}

std::set<std::int64_t> Leadership::Contested() const {
  if (!Leads()) return {};
  const LockGuard lock(mutex_);
  return life_.Contested;
}

Result<void> Leadership::TakeOver() {
  std::int64_t highest = 0;
  {
    const LockGuard lock(mutex_);
    highest = termOf(life_.HighestRank);
    life_.Contested.clear();
    life_.IsDecided = true;
  }
  TRY(change([&](store::Standing& standing) {
    standing.Lead = Lead::Leads;
    standing.Term = std::max(standing.Term, highest) + 1;
  }));
  const LockGuard lock(mutex_);
  life_.ListensUntil = 0;  // last, as a node may have told of another panel until now
  return {};
}

Result<void> Leadership::StepBack() {
  return change([](store::Standing& standing) { standing.Lead = Lead::Replaced; });
}

void Leadership::FoundOlder() {
  {
    const LockGuard lock(mutex_);
    if (life_.IsDecided) return;
  }
  const auto noted = change([](store::Standing& standing) {
    if (standing.Lead == Lead::Leads) standing.Lead = Lead::Older;
  });
  logger::WarnIfFailed(noted, "note that this panel's database is an older copy");
}

void Leadership::Forget() {
  const LockGuard lock(mutex_);
  standing_.reset();
  life_ = begin();
}

Result<void> Leadership::change(const std::function<void(store::Standing&)>& edit) {
  const auto became = writer_.Run([&](store::Write& write) -> Result<std::optional<Lead>> {
    const store::Standing before = TRY(store::GetStanding(write));
    store::Standing after = before;
    edit(after);
    TRY(store::SetStanding(write, after));
    if (after.Lead == before.Lead) return std::nullopt;
    // While this panel didn't lead, another one may have changed its nodes.
    if (!store::Leads(before.Lead) && store::Leads(after.Lead)) TRY(store::OutdateMarks(write));
    return after.Lead;
  });
  {
    const LockGuard lock(mutex_);
    standing_.reset();
  }
  if (const auto lead = TRY(became)) logger::Warning("{}", reasonFor(*lead));
  return {};
}

}  // namespace runtime
