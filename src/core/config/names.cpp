#include "core/config/names.h"

#include "base/maps.h"
#include "base/text/unicode.h"
#include "core/config/users.h"
#include "model/emails.h"

namespace core {
namespace {

constexpr std::string_view patternMark = "regexp:";

void renameUsers(Config& config, const std::function<std::string(const std::string& name)>& nameOf) {
  for (InboundConfig& inbound : config.InboundConfigs)
    if (!HasAccounts(inbound)) inbound.Settings = RenameUsers(inbound, nameOf);
}

}  // namespace

// Owners ----------------------------------------------------------------------------------------------------

// A name has an owner from the first Give on, for good. If it is given to somebody else, both are known until
// the next HandOver, and what is counted belongs to the first.

void Owners::Give(const std::string& name, std::int64_t owner) {
  const auto [entry, isNew] = owners_.try_emplace(name, owner);
  if (entry->second == owner) next_.erase(name);
  else next_[name] = owner;
  edition_ += isNew;
}

void Owners::HandOver() {
  for (const auto& [name, owner] : next_) owners_[name] = owner;
  edition_ += !next_.empty();
  next_.clear();
}

std::optional<std::int64_t> Owners::Of(const std::string& name) const { return ValueIn(owners_, name); }

bool Owners::IsMeantFor(const std::string& name, std::int64_t owner) const {
  const auto next = ValueIn(next_, name);
  return (next ? next : Of(name)) == owner;
}

// Configurations --------------------------------------------------------------------------------------------

// Each traffic row in `names_` has one name, and `clients_` tells whose each name is. `emails_` tells what
// the clients are called today. `ruled_` and `patterns_` are what the rules said when InCore returned them
// last. FitRules compares that with whom they would mean now.

Config Names::InCore(Config config, const FormerName& formerName) {
  tags_.Enter(config);
  const LockGuard lock(mutex_);
  const bool hasRules = !config.RouterConfig.Text.empty();
  if (hasRules) {
    patterns_.clear();
    for (const std::string& user : UsersInRules(config.RouterConfig)) {
      if (!user.starts_with(patternMark)) continue;
      const auto pattern = Pattern::Compile(user.substr(patternMark.size()));
      patterns_.push_back(pattern ? std::optional(*pattern) : std::nullopt);
    }
  }
  reserveAccounts(config);
  if (config.People) admit(config, formerName);
  const auto isStored = [&](const auto& called) {
    return !config.People || config.People->contains(called.first);
  };
  if (std::ranges::any_of(emails_.ByToday(), isStored))
    renameUsers(config, [this](const std::string& email) REQUIRES(mutex_) { return emails_.NameOf(email); });
  if (!hasRules) return config;
  std::map<std::string, std::vector<std::string>> ruled;
  const auto rename = [&](const auto& user) REQUIRES(mutex_) { return ruled[user] = namesInRules(user); };
  config.RouterConfig = RenameInRules(config.RouterConfig, "user", rename);
  ruled_ = std::move(ruled);
  rules_ = config.RouterConfig;
  return config;
}

RawJson Names::Rules() const {
  const LockGuard lock(mutex_);
  return rules_;
}

// A client of the same name would share the counter of an account.
void Names::reserveAccounts(const Config& config) {
  for (const InboundConfig& inbound : config.InboundConfigs)
    if (HasAccounts(inbound))
      VisitUsers(inbound,
                 [this](const std::string& name, auto) REQUIRES(mutex_) { take(name, Owners::Nobody); });
}

void Names::admit(const Config& config, const FormerName& formerName) {
  std::unordered_map<std::string_view, std::int64_t> newcomers;
  for (const auto& [email, row] : *config.People)
    if (names_.contains(row) || !formerName) join(email, row, "");
    else newcomers.emplace(email, row);
  if (newcomers.empty()) return;
  for (const InboundConfig& inbound : config.InboundConfigs)
    if (!HasAccounts(inbound))
      VisitUsers(inbound, [&](const std::string& email, std::string_view client) REQUIRES(mutex_) {
        const auto newcomer = newcomers.find(email);
        if (newcomer == newcomers.end()) return;
        const std::string former = formerName(inbound.Protocol, ParseJsonObject(client).value());
        if (!former.empty()) join(email, newcomer->second, former);
      });
  for (const auto& [email, row] : newcomers) join(std::string(email), row, "");
}

Config Names::Today(Config config) const {
  tags_.Leave(config);
  const LockGuard lock(mutex_);
  if (!emails_.ByName().empty())
    renameUsers(config, [this](const std::string& name) REQUIRES(mutex_) { return emails_.TodayOf(name); });
  std::unordered_map<std::string_view, std::string> users;
  for (const auto& [user, names] : ruled_)
    for (const std::string& name : names) users.emplace(name, user);
  config.RouterConfig =
      RenameInRules(config.RouterConfig, "user", [&](const std::string& name) REQUIRES(mutex_) {
        return std::vector{ValueIn(users, name).value_or(emails_.TodayOf(name))};
      });
  config.Names = nullptr;
  return config;
}

People Names::KnownPeople() const {
  const LockGuard lock(mutex_);
  People people;
  for (const auto& [row, name] : names_)
    if (std::string email = emails_.TodayOf(name); !email.empty()) people.emplace(std::move(email), row);
  return people;
}

People Names::KnownNames() const {
  const LockGuard lock(mutex_);
  People people;
  for (const auto& [row, name] : names_)
    if (clients_.IsMeantFor(name, row)) people.emplace(name, row);
  return people;
}

Config NamedAnew(Config config) {
  if (const auto earlier = config.Names) {
    config = earlier->Today(std::move(config));
    config.People = std::make_shared<const People>(earlier->KnownPeople());
  }
  const auto names = std::make_shared<Names>();
  config = names->InCore(std::move(config));
  config.Names = names;
  return config;
}

// Names -----------------------------------------------------------------------------------------------------

std::string Names::Join(const std::string& email, std::int64_t row, const std::string& formerName) {
  const LockGuard lock(mutex_);
  return join(email, row, formerName);
}

const std::string& Names::join(const std::string& email, std::int64_t row, const std::string& formerName) {
  std::string& name = names_[row];
  if (name.empty() || !clients_.IsMeantFor(name, row) || !fits(name, email)) {
    name = !formerName.empty() && fits(formerName, email) ? formerName : freeName(email);
    if (!fits(name, email)) name = email;
    take(name, row);
  }
  emails_.Note(name, email);
  return name;
}

void Names::take(const std::string& name, std::int64_t owner) {
  clients_.Give(name, owner);
  if (std::string folded = FoldedEmail(name); folded != name) folded_.insert(std::move(folded));
}

std::string Names::freeName(const std::string& email) const {
  const std::string wanted = InOneWord(email);
  std::string name = wanted;
  for (int number = 2; isTaken(name, email); ++number) name = fmt::format("{}~{}", wanted, number);
  return name;
}

// Some protocols don't tell "Ann" from "ann".
bool Names::isTaken(const std::string& name, const std::string& email) const {
  const std::string folded = FoldedEmail(name);
  if (clients_.Of(folded) || folded_.contains(folded)) return true;
  return std::ranges::any_of(ruled_, [&](const auto& rule) {
    return rule.first != email && std::ranges::count(rule.second, folded, FoldedEmail) > 0;
  });
}

// Rules with patterns must find people by their emails.
bool Names::fits(const std::string& name, const std::string& email) const {
  return name == email || std::ranges::all_of(patterns_, [&](const auto& pattern) {
           return pattern && pattern->FoundIn(name) == pattern->FoundIn(email);
         });
}

// Returns what a rule on this user must name in the core. If nobody is called "ann" now, that is the name
// that the next "ann" will get.
std::vector<std::string> Names::namesInRules(const std::string& user) const {
  if (user.starts_with(patternMark)) return {user};
  std::vector<std::string> names;
  const bool isAccount = clients_.Of(user) == Owners::Nobody;
  if (isAccount) names.push_back(user);
  const std::string name = emails_.NameOf(user);
  if (emails_.TodayOf(name) == user && name != user) names.push_back(name);
  else if (!isAccount) names.push_back(emails_.TodayOf(name) == user ? name : freeName(user));
  return names;
}

bool Names::Knows(std::int64_t row) const {
  const LockGuard lock(mutex_);
  return names_.contains(row);
}

bool Names::Fits(const std::string& name, const std::string& email) const {
  const LockGuard lock(mutex_);
  return fits(name, email);
}

bool Names::FitRules() const {
  const LockGuard lock(mutex_);
  return tags_.FitRules() && std::ranges::all_of(ruled_, [this](const auto& rule) REQUIRES(mutex_) {
           return namesInRules(rule.first) == rule.second;
         });
}

std::string Names::Of(const std::string& email) const {
  const LockGuard lock(mutex_);
  return emails_.NameOf(email);
}

std::string Names::EmailOf(const std::string& name) const {
  const LockGuard lock(mutex_);
  return emails_.TodayOf(name);
}

Aliases::Map Names::Emails() const {
  const LockGuard lock(mutex_);
  return emails_.ByName();
}

// Payers ----------------------------------------------------------------------------------------------------

std::optional<std::int64_t> Names::PayerOf(const std::string& name) const {
  const LockGuard lock(mutex_);
  return clients_.Of(name);
}

std::optional<std::int64_t> Names::InboundOf(const std::string& tag) const {
  const auto inbound = tags_.OwnerOf(tag);
  return inbound == InboundTags::NoInbound ? Owners::Nobody : inbound;
}

std::uint64_t Names::Edition() const {
  const LockGuard lock(mutex_);
  return clients_.Edition() + tags_.Edition();
}

bool Names::AreWaiting() const {
  const LockGuard lock(mutex_);
  return clients_.IsWaiting();
}

void Names::HandOver() {
  const LockGuard lock(mutex_);
  clients_.HandOver();
}

}  // namespace core
