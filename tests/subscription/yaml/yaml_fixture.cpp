#include "subscription/yaml/yaml_fixture.h"

#include "base/text/text.h"
#include "subscription/yaml/yaml.h"

namespace test {

// Written as the member "a", whose value stands behind the key or indented below it.
std::string WriteYaml(const json::value& document) {
  std::string member;
  subscription::AppendYamlMember(member, "a", document);
  if (!member.starts_with("a:\n")) return member.substr(3);
  std::vector<std::string> lines = Split(member, '\n');
  lines.erase(lines.begin());
  for (std::string& line : lines) line.erase(0, 2);
  return Join(lines, "\n");
}

}  // namespace test
