#include "core/program/key_pair.h"

#include "base/text/text.h"

namespace core {

Result<KeyPair> MakeKeyPair(const Context& context, const Environment& environment, const std::string& kind,
                            const std::string& secret) {
  std::vector<std::string> arguments{kind};
  if (!secret.empty()) arguments.insert(arguments.end(), {"-i", secret});
  const Finished finished = TRY(RunCommand(context, CoreCommand(environment, std::move(arguments))));
  if (finished.Status != 0) return Fail("{}", finished.Describe());
  // "PrivateKey: A" and "Password: B". The labels change between versions of the core.
  const std::vector<std::string> lines = Split(finished.Output, '\n');
  if (lines.size() < 2 || !lines[0].contains(':') || !lines[1].contains(':'))
    return Fail("unexpected key generator output\n");
  return KeyPair{Trim(Split(lines[0], ':')[1]), Trim(Split(lines[1], ':')[1])};
}

}  // namespace core
