#include <fcntl.h>
#include <malloc.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include "app/commands.h"

int main(int count, char** words) {
  // By default, nearly each of the panel's many threads gets a heap of its own, with its own gaps, and memory
  // grows for an hour. With fewer heaps than this, threads that serve requests wait for each other.
  mallopt(M_ARENA_MAX, 2 * get_nprocs());

  // By default, whoever has freed a long block lets each heap keep as much for good. Now such blocks go back
  // to the system at once.
  mallopt(M_MMAP_THRESHOLD, 4 << 20);
  mallopt(M_TRIM_THRESHOLD, 8 << 20);

  // Reopens closed standard streams. Otherwise the log file could get one of their descriptors, and with it
  // the first user's password. Nothing can be written to a closed output, so a command notices it.
  for (int stream = 0; stream <= 2; ++stream)
    if (fcntl(stream, F_GETFD) < 0) open("/dev/null", stream == STDOUT_FILENO ? O_RDONLY : O_RDWR);
  const std::vector<std::string> arguments(words + 1, words + count);
  return app::RunCommandLine(arguments);
}
