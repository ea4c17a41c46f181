#include <fcntl.h>

#include "app/commands.h"

int main(int count, char** words) {
  // Else the log file could take the number of a closed console, and get the first user's password.
  for (int stream = 0; stream <= 2; ++stream)
    if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);
  const std::vector<std::string> arguments(words + 1, words + count);
  return app::RunCommandLine(arguments);
}
