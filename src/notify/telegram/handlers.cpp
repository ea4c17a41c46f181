#include "notify/telegram/handlers.h"

#include "notify/telegram/users.h"

namespace notify::telegram {
namespace {

template <class Row>
std::vector<Row> join(std::vector<std::vector<Row>> lists) {
  std::vector<Row> all;
  for (auto& list : lists) std::ranges::move(list, std::back_inserter(all));
  return all;
}

}  // namespace

std::vector<Command> AllCommands(const Tools&) { return join<Command>({}); }

std::vector<Action> AllActions(const Tools&) { return join<Action>({}); }

Router::Hooks AllHooks(const Tools& tools) {
  return {.IsClient = [&tools](std::int64_t user) { return IsClient(tools, user); },
          .OwnsClient = [&tools](std::int64_t user,
                                 const std::string& email) { return OwnsClient(tools, user, email); },
          .TakeMarker = [](const Message&, Level) { return false; },
          .Search = [](const InlineQuery&, Level) {},
          .TakeInput = [](const Message&, Awaited, Level) {}};
}

}  // namespace notify::telegram
