#include "base/threads/panic.h"

#include <array>

// One copy of the debug information for the process; else every thread that panics would load its own and
// keep it.
#define BOOST_STACKTRACE_USE_BACKTRACE
#define BOOST_STACKTRACE_BACKTRACE_FORCE_STATIC
#include <boost/stacktrace.hpp>
#include <dlfcn.h>

#include "base/mutex.h"

namespace {

// When an exception is caught, the stack that it was thrown on is gone. So it is recorded at the throw, on
// threads that are inside CatchPanic.
thread_local int watched = 0;
thread_local std::array<void*, 64> thrownAt;

struct Watched {
  Watched() { ++watched; }
  ~Watched() { --watched; }
};

// From the throw down to CatchPanic, without the standard library's own calls.
std::string stack() {
  static Mutex oneAtATime;  // the debug information is shared
  const LockGuard lock(oneAtATime);
  std::string text;
  for (const auto& frame : boost::stacktrace::stacktrace::from_dump(thrownAt.data(), sizeof thrownAt)) {
    const std::string line = boost::stacktrace::to_string(frame);
    if (line.starts_with("CatchPanic(")) break;
    if (!line.contains(" at /usr/include/")) text += (text.empty() ? "" : " < ") + line;
  }
  return text;
}

}  // namespace

// Interposes the C++ runtime's __cxa_throw, which every throw calls.
[[noreturn]] void recordAndThrow(void* exception, void* type, void (*destroy)(void*)) asm("__cxa_throw");
void recordAndThrow(void* exception, void* type, void (*destroy)(void*)) {
  using Throw = void (*)(void*, void*, void (*)(void*));
  static const Throw original = reinterpret_cast<Throw>(dlsym(RTLD_NEXT, "__cxa_throw"));
  if (watched) boost::stacktrace::safe_dump_to(1, thrownAt.data(), sizeof thrownAt);
  original(exception, type, destroy);
  __builtin_unreachable();
}

std::optional<Panic> CatchPanic(const std::function<void()>& function) {
  const Watched guard;
  thrownAt[0] = nullptr;
  try {
    function();
    return {};
  } catch (const std::exception& exception) {
    return Panic{exception.what(), stack()};
  } catch (...) {
    return Panic{"unknown exception", stack()};
  }
}
