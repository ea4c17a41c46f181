#include "notify/telegram/frame/actions.h"

#include "base/text/text.h"

namespace notify::telegram {
namespace {

// The data without arguments is the whole text, so a blank without anything behind it makes it unknown.
ActionChoice split(const std::string& data, std::string& code) {
  const auto blank = data.find(' ');
  code = data;
  if (blank == data.npos || blank + 1 == data.size() || data[blank + 1] == ' ') return {};
  code = data.substr(0, blank);
  std::string rest = data.substr(blank + 1);
  return {.Arguments = Split(rest, ' '), .Email = std::move(rest)};
}

}  // namespace

ActionChoice ChooseAction(std::span<const Action> actions, const std::string& data, Level level,
                          const std::function<bool(const std::string& email)>& owns) {
  std::string code;
  ActionChoice choice = split(data, code);
  const bool hasArguments = !choice.Arguments.empty();
  const auto action = std::ranges::find_if(
      actions, [&](const Action& each) { return each.Code == code && each.HasArguments == hasArguments; });
  const bool exists = action != actions.end();
  if (exists) choice.Chosen = &*action;

  if (level == Level::Admin) {
    choice.Verdict = exists ? ActionChoice::Run : ActionChoice::Refuse;
  } else if (level == Level::Client && exists && action->For != Audience::Admins) {
    const bool isAllowed = action->For == Audience::Clients || owns(choice.Email);
    choice.Verdict = isAllowed ? ActionChoice::Run : ActionChoice::Refuse;
  }
  return choice;
}

}  // namespace notify::telegram
