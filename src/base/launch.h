// Starts a child process and reads what it writes; used by child_process.cpp alone.
#pragma once

#include <functional>
#include <string_view>

#include "base/child_process.h"
#include "base/descriptor.h"

class Launched {
 public:
  static Result<Launched> Start(const Command& command);

  int Id() const { return id_; }
  void Signal(int signal) const;  // does nothing once it ended

  // Hands on what the child writes (stream 0 is its output, 1 its errors) until it ends, and answers its
  // status as in Finished. Kills it when `wake` becomes readable or `take` answers false. Call it once.
  int Follow(int wake, const std::function<bool(int stream, std::string_view bytes)>& take);

 private:
  int id_ = 0;
  Descriptor process_;
  Descriptor streams_[2];
};
