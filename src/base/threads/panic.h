// Catches unexpected exceptions at the top of a task, so that the process survives them.
//
//   if (const auto panic = CatchPanic([&] { handler(event); }))
//     logger::Error("handler of {}: {} | {}", event.Type, panic->Text, panic->Stack);
#pragma once

#include <functional>
#include <optional>
#include <string>

struct Panic {
  std::string Text;
  std::string Stack;  // the stack trace of the throw, innermost frame first
};

// Runs the function. Returns the exception that escaped from it, if any.
std::optional<Panic> CatchPanic(const std::function<void()>& function);
