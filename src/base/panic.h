// Exceptions that nobody expected, caught at the end of a task so that the process goes on.
//
//   if (const auto panic = CatchPanic([&] { handler(event); }))
//     logger::Error("handler of {}: {}\n{}", event.Type, panic->Text, panic->Stack);
#pragma once

#include <functional>
#include <optional>
#include <string>

struct Panic {
  std::string Text;
  std::string Stack;  // where it was thrown, a line for each call
};

// Runs the function and answers the exception that left it, if one did.
std::optional<Panic> CatchPanic(const std::function<void()>& function);
