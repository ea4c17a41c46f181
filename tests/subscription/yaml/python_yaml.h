// An independent reader of YAML 1.1, Debian's python3-yaml.
#pragma once

#include "base/json/json.h"
#include "base/process/child_process.h"

namespace test {

// Fails for whatever JSON can't express, such as a date or a key that is not a string.
inline Result<json::value> ReadYamlWithPython(const std::string& yaml) {
  constexpr const char* script = R"(
import json, sys, yaml
document = yaml.safe_load(sys.stdin.buffer)
text = json.dumps(document, allow_nan=False)
assert json.loads(text) == document, "a key is not a string"
print(text)
)";
  const Finished python =
      TRY(RunCommand({}, {.Program = "/usr/bin/python3", .Arguments = {"-c", script}, .Input = yaml}));
  if (python.Status != 0) return Fail("{}", python.Errors);
  return ParseJson(python.Output);
}

}  // namespace test
