/*
 * Reads the data of buttons and finds the client that it names. ChooseAction splits the data and
 * picks the action, but leaves the client's word among the arguments; IdInClientWord and
 * FindClient then turn that word into a client and check whose he is.
 */
#include "notify/telegram/frame/actions.h"

#include "base/text/text.h"
#include "store/traffic/charge.h"

namespace notify::telegram {

std::string ClientWord(std::int64_t id) { return "/" + std::to_string(id); }

std::optional<std::int64_t> IdInClientWord(std::string_view word) {
  return word.starts_with('/') ? ParseInteger(word.substr(1)) : std::nullopt;
}

ActionChoice ChooseAction(std::span<const Action> actions, const std::string& data, Level level) {
  std::vector<std::string> words = Split(data, ' ');
  const std::string code = std::move(words.front());
  words.erase(words.begin());
  // Two blanks in a row or one at the end give an empty word, and such data is refused.
  if (std::ranges::count(words, "") > 0) return {};
  std::string state;
  // The state is taken off before the arguments are counted. "ip_limit_c /7 3 #9f3c01ab" leaves
  // the arguments "/7" and "3" and the state "9f3c01ab".
  if (!words.empty() && words.back().starts_with('#')) {
    state = words.back().substr(1);
    words.pop_back();
  }
  for (const Action& action : actions) {
    // Counts the client's word and one argument, so "ip_limit_c" needs two words. An action that
    // needs none must get none, which lets two actions share a code.
    const std::size_t least = std::size_t{action.NamesClient} + action.HasArguments;
    const bool isMeant = least == 0 ? words.empty() : words.size() >= least;
    if (action.Code == code && isMeant)
      return {level >= action.Least ? &action : nullptr, std::move(words), std::move(state)};
  }
  return {};
}

bool IsClient(db::Handle& database, std::int64_t user) {
  // A failed read counts as no client.
  const auto records = store::GetRecordsByTgID(database, user);
  return records && !records->empty();
}

std::optional<NamedClient> FindClient(db::Handle& database, const Actor& by, std::int64_t id) {
  const auto emails = store::EmailsOfTrafficRows(database, {id});
  if (!emails || !emails->contains(id)) return {};
  const auto client = store::GetRecordByEmail(database, emails->at(id));
  // The rights are checked on the record as it is now, so a client who was given to someone else
  // is lost to his former owner's buttons.
  if (!client || !(by.IsAdmin() || client->TgID == by.User)) return {};
  // Values must hold each setting that a button changes. A setting missing here could change
  // without making the older cards outdated.
  return NamedClient{
      .Id = id,
      .Email = client->Email,
      .Values = fmt::format("{} {} {} {} {} {}", client->Email, client->Enable, client->LimitIP,
                            client->TotalGB, client->ExpiryTime, client->TgID)};
}

}  // namespace notify::telegram
