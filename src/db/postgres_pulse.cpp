// The server answers, or is being asked (`isAsking_`), or has left a question unanswered and is asked again
// and again (`isAway_`, too). Who sets `isAsking_` owns `told_` until the answer comes.
#include "db/postgres_pulse.h"

#include <libpq-fe.h>

#include "base/threads/uninterruptible.h"

namespace db {
namespace {

using namespace std::chrono_literals;

constexpr auto betweenQuestions = 3s;  // while the server answers
constexpr auto longestQuestion = 10s;  // the library's own limit goes by the time of day

}  // namespace

void PostgresPulse::Ask() {
  if (std::chrono::steady_clock::now() - answered_.load() >= betweenQuestions && !isAsking_.exchange(true))
    ask();
}

void PostgresPulse::AskAfterRefusal(std::string_view reason) {
  if (isAsking_.exchange(true)) return;
  tell(std::string(CannotConnect).append(reason));
  ask();
}

void PostgresPulse::ask() {
  const auto work = [this](const Context& context) { askUntilAnswered(context); };
  if (tasks_.Start("pulse of PostgreSQL", work)) return;
  told_.clear();
  isAsking_ = false;
}

// The message is what others will say, so it is told once, however many pulses a server has.
void PostgresPulse::tell(std::string_view trouble) {
  if (!told_.empty()) return;
  logger::Warning("{}", trouble);
  for (const std::string_view phrase : {DoesNotAnswer, CannotConnect})
    told_.emplace_back(std::string(phrase));
}

void PostgresPulse::askUntilAnswered(const Context& context) {
  while (!answers(context)) {
    tell(DoesNotAnswer);
    isAway_ = true;
    if (!context.Sleep(1s)) return;
  }
  told_.clear();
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
