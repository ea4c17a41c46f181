#include <fcntl.h>

#include "app/commands.h"

int main(int count, char** words) {
  // Reopens closed standard streams. Otherwise the log file could get one of their descriptors, and with it
  // the first user's password.
  for (int stream = 0; stream <= 2; ++stream)
    if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);
  const std::vector<std::string> arguments(words + 1, words + count);
  return app::RunCommandLine(arguments);
}
