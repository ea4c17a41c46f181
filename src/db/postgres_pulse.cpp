#include "db/postgres_pulse.h"

#include <libpq-fe.h>

#include "base/logger.h"
#include "base/uninterruptible.h"

namespace db {
namespace {

using namespace std::chrono_literals;

constexpr auto betweenQuestions = 3s;  // while the server answers
constexpr auto longestQuestion = 10s;  // the library's own limit goes by the time of day

}  // namespace

void PostgresPulse::Ask() {
  if (std::chrono::steady_clock::now() - answered_.load() >= betweenQuestions) AskAtOnce();
}

void PostgresPulse::AskAtOnce() {
  if (isAsking_.exchange(true)) return;
  const auto ask = [this](const Context& context) { askUntilAnswered(context); };
  if (!tasks_.Start("pulse of PostgreSQL", ask)) isAsking_ = false;
}

void PostgresPulse::askUntilAnswered(const Context& context) {
  std::optional<logger::KnownTrouble> known;
  while (!answers(context)) {
    if (!isAway_.exchange(true)) {
      logger::Warning("PostgreSQL does not answer");
      known.emplace(std::string(DoesNotAnswer));
    }
    if (!context.Sleep(1s)) return;
  }
  known.reset();
  if (isAway_.exchange(false)) logger::Info("PostgreSQL answers again");
  answered_ = std::chrono::steady_clock::now();
  isAsking_ = false;
}

// A refusal is an answer, too. So are parameters that libpq can't use: then nothing is known of the server.
bool PostgresPulse::answers(const Context& context) const {
  const auto ask = [dsn = dsn_] {
    const char* const keys[] = {"dbname", "connect_timeout", nullptr};
    const char* const values[] = {dsn.c_str(), "3", nullptr};
    return PQpingParams(keys, values, 1);
  };
  const auto answer = AwaitCall<PGPing>(context.WithTimeout(longestQuestion), ask);
  return answer.value_or(PQPING_NO_RESPONSE) != PQPING_NO_RESPONSE;
}

}  // namespace db
