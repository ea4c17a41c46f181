// Tells whether a button that changes something was made for what is there now. It was not if it has been
// pressed already, be it by another admin on a card of his own, or if the same has changed on the pages.
//
//   const std::string state = states.Of(ann);        // while the card is made, whose button keeps it
//   if (!states.Begin(ann, state)) return showNewCard();
//   if (!change(ann)) states.Undo(ann, state);       // so that the button can be pressed again
//
// Outlives the bot's restarts, but not the process: after its end, Telegram may repeat a press that has been
// carried out. Thread-safe.
#pragma once

#include <map>
#include <string>

#include "base/random.h"
#include "base/threads/guarded.h"

namespace notify::telegram {

// What a button changes, such as one client.
struct Subject {
  std::string Name;
  std::string Values = "";  // those that can also change elsewhere
};

class CardStates {
 public:
  // Returns a short word without blanks, which changes with the subject.
  std::string Of(const Subject& subject) const;

  // Notes that the subject is about to change. Returns false, and notes nothing, if this is no longer its
  // state.
  bool Begin(const Subject& subject, const std::string& state);

  // Takes back a Begin after which nothing has changed. Does nothing if another one has followed it.
  void Undo(const Subject& subject, const std::string& state);

 private:
  std::string wordFor(const Subject& subject, int changes) const;

  const std::string process_ = RandomText(16);
  Guarded<std::map<std::string, int>> changes_;  // by the subject's name
};

}  // namespace notify::telegram
