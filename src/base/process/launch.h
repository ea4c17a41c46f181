// Starts a child process and reads what it writes; used by child_process.cpp alone.
#pragma once

#include <functional>
#include <string_view>

#include "base/files/descriptor.h"
#include "base/process/child_process.h"

class Launched {
 public:
  // Of Records, each write of the child to its standard output arrives by itself.
  enum class Output { Bytes, Records };
  static Result<Launched> Start(const Command& command, Output output = Output::Bytes);

  int Id() const { return id_; }

  // Does nothing once the child has exited.
  void Signal(int signal) const;

  // Passes what the child writes to `take` (stream 0 is standard output, 1 standard error) until the child
  // exits, and returns its status as in Finished::Status. Kills the child when the descriptor `wake` becomes
  // readable or `take` returns false. Call it once.
  int Follow(int wake, const std::function<bool(int stream, std::string_view bytes)>& take);

 private:
  int id_ = 0;
  Descriptor process_;
  Descriptor streams_[2];
  Output output_ = Output::Bytes;
};
