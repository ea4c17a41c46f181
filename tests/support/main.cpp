// Runs the tests of a program in a network of its own, so that tests that run at the same time never want the
// same port. They reach PostgreSQL through its Unix socket.
#include <gmock/gmock.h>

#include "support/own_command.h"
#include "support/own_network.h"

int main(int count, char** words) {
  testing::InitGoogleMock(&count, words);
  if (count > 1) return test::OwnCommand::Run({words + 1, words + count});
  test::EnterOwnNetwork();
  return RUN_ALL_TESTS();
}
