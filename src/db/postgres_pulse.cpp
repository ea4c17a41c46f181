// The server answers, or is being asked (`isAsking_`), or has left a question unanswered and is asked again
// and again (`isAway_`, too). Who sets `isAsking_` owns `told_` until the answer comes.
#include "db/postgres_pulse.h"

#include <libpq-fe.h>

#include "base/c_library.h"
#include "base/threads/uninterruptible.h"

namespace db {
namespace {

using namespace std::chrono_literals;

constexpr auto betweenQuestions = 3s;  // while the server answers
constexpr auto longestQuestion = 10s;  // the library's own limit goes by the time of day

// While the server is away. Most servers that restart are back at once.
constexpr auto firstPause = 100ms;
constexpr auto longestPause = 1s;

// How many have told of a trouble that isn't over. The last one tells of the end.
std::atomic<int> pulsesInTrouble = 0;

// A refusal by the server is an answer, too. So are parameters that libpq can't use: then nothing is known of
// the server. Among several hosts, a standby may answer, although the DSN asks for one that writes. So only a
// connection tells.
bool answers(const std::string& dsn) {
  const char* const keys[] = {"dbname", "connect_timeout", nullptr};
  const char* const values[] = {dsn.c_str(), "3", nullptr};
  const PGPing answer = PQpingParams(keys, values, 1);
  if (answer != PQPING_OK) return answer != PQPING_NO_RESPONSE;
  const Owned<PGconn, PQfinish> connection(PQconnectdbParams(keys, values, 1));
  return PQstatus(connection.get()) == CONNECTION_OK || IsOfServer(PQerrorMessage(connection.get()));
}

}  // namespace

bool IsOfServer(std::string_view refusal) { return refusal.contains(":  "); }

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
  std::ignore = endTrouble();
  isAsking_ = false;
}

// The message is what others will say, so it is told once, however many pulses a server has.
void PostgresPulse::tell(std::string_view trouble) {
  if (!told_.empty()) return;
  ++pulsesInTrouble;
  logger::Warning("{}", trouble);
  for (const std::string_view phrase : {DoesNotAnswer, CannotConnect})
    told_.emplace_back(std::string(phrase));
}

// Returns whether something was told that is now over for all.
bool PostgresPulse::endTrouble() {
  if (told_.empty()) return false;
  told_.clear();
  return --pulsesInTrouble == 0;
}

void PostgresPulse::askUntilAnswered(const Context& context) {
  if (!isAnswered(context)) {
    tell(DoesNotAnswer);
    isAway_ = true;
    std::chrono::milliseconds pause = firstPause;
    while (context.Sleep(pause) && !isAnswered(context))
      pause = std::min<std::chrono::milliseconds>(2 * pause, longestPause);
  }
  isAway_ = false;
  if (endTrouble() && !context.Ended()) logger::Info("PostgreSQL answers again");
  answered_ = std::chrono::steady_clock::now();
  isAsking_ = false;
}

bool PostgresPulse::isAnswered(const Context& context) const {
  return AwaitCall<bool>(context.WithTimeout(longestQuestion), [dsn = dsn_] { return answers(dsn); })
      .value_or(false);
}

}  // namespace db
