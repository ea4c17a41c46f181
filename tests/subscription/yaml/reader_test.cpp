/*
 * Tests ParseYaml on three fronts: the JSON value it makes of valid text, the error it gives for
 * broken or oversized text, and its stability under random edits. Small generators build inputs
 * that are short to write but huge or deep once read. Results are compared as written JSON, and
 * the last test also writes accepted values back to YAML and reads them again.
 */
#include <random>

#include <gmock/gmock.h>

#include "subscription/yaml/yaml.h"
#include "subscription/yaml/yaml_fixture.h"
#include "support/json.h"

namespace {

using subscription::ParseYaml;

std::string repeated(std::string_view text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

// Nine levels of nine aliases each.
std::string aliasBomb(const std::string& leaf) {
  std::string text = "a0: &a0 " + leaf + "\n";
  // a1 holds the leaf 9 times, a2 81 times and a9 9^9 = 387,420,489 times, so a reader must count
  // what aliases expand to and not the length of the text.
  for (int level = 1; level < 10; ++level)
    text += fmt::format("a{0}: &a{0} [{1}]\n", level, repeated(fmt::format("*a{},", level - 1), 9));
  return text;
}

// Each anchor is shallow, but holds the one before it.
std::string aliasTower() {
  std::string text = "a0: &a0 x\n";
  // a99 is 99 lists deep, although no line opens more than one.
  for (int level = 1; level < 100; ++level) text += fmt::format("a{0}: &a{0} [*a{1}]\n", level, level - 1);
  return text;
}

TEST(YamlReader, ReadsTypesAliasesAndMergeKeys) {
  // The plain words NO, 0123 and 1:30 stay strings, as does a number too big for 64 bits, and keys
  // keep their spelling, so 1.0 becomes "1.0". In a merge the map's own key wins whether it stands
  // before or after "<<", and the first map of a merged list wins over later ones. Of several
  // documents, the first is read.
  const std::pair<const char*, const char*> cases[] = {
      {"", "null"},
      {"# only a comment", "null"},
      {"[1, -2, +3, 0x1F, 0o17, 1.5, 1e3, true, FALSE, ~, null]",
       "[1,-2,3,31,15,1.5,1000,true,false,null,null]"},
      {"['1', \"true\", 'null', !!str 2, !!int '3', NO, 0123, 1:30, inf, 0x, 1.2.3, 99999999999999999999]",
       R"(["1","true","null","2",3,"NO","0123","1:30","inf","0x","1.2.3","99999999999999999999"])"},
      {"80: a\ntrue: b\n1.0: c", R"({"80": "a", "true": "b", "1.0": "c"})"},
      {"a: &x [1, {b: 2}]\nc: *x", R"({"a": [1, {"b": 2}], "c": [1, {"b": 2}]})"},
      {"- &x {a: 1, b: 1}\n- {a: 2, <<: *x}\n- {<<: *x, b: 3}",
       R"([{"a":1,"b":1},{"a":2,"b":1},{"a":1,"b":3}])"},
      {"<<: [{a: 1}, {a: 2, b: 2}]", R"({"a": 1, "b": 2})"},
      {"'<<': {a: 1}", R"({"<<": {"a": 1}})"},
      {"\xEF\xBB\xBF---\r\na: é\r\n---\r\nb: 2", R"({"a": "é"})"},
      {"a: 1\n...\n", R"({"a": 1})"},
  };
  for (const auto& [yaml, expected] : cases) {
    const auto value = ParseYaml(yaml);
    ASSERT_TRUE(value) << yaml << ": " << value.error().Text;
    EXPECT_EQ(test::Written(*value), test::Written(expected)) << yaml;
  }
}

TEST(YamlReader, RefusesWhatIsBrokenOrHostile) {
  // The two bombs differ in their leaf: one explodes in the number of items, the other already in
  // bytes. A run of 1000 brackets is refused for its depth, one of 2,097,152 for its size.
  const std::pair<std::string, const char*> cases[] = {
      {"a: 1\nb: 2\na: 3", "line 3, column 4: mapping key \"a\" is already defined"},
      {"a: [1, 2", "end of sequence flow not found"},
      {"a: 'cut", "EOF in scalar"},
      {"[a], b", "unexpected text after the document"},
      {"  - a\n- b", "unexpected text after the document"},
      {"a: *nowhere", "anchor is not defined"},
      {"a: &x [*x]", "an anchor contains itself"},
      {"<<: text", "only maps can be merged"},
      {"[a]: b", "a key must be a scalar"},
      {"a: 1\x04\nb: 2", "control characters"},
      {"a: \xFF", "invalid UTF-8"},
      {aliasBomb("x"), "too large"},
      {aliasBomb(std::string(100'000, 'x')), "too large"},
      {aliasTower(), "too deeply"},
      {repeated("[", 1000), "too deeply"},
      {repeated("[", 2 << 20), "one item of the document is too large"},
      {repeated("- ", 100'000), "too deeply"},
  };
  for (const auto& [yaml, error] : cases) {
    const auto value = ParseYaml(yaml);
    // Text that is accepted by mistake shows up as "no error". The cut to 80 characters keeps
    // megabytes of brackets out of the message.
    EXPECT_THAT(value ? "no error" : value.error().Text, testing::HasSubstr(error)) << yaml.substr(0, 80);
  }
}

TEST(YamlReader, ReadsLongListsInBothStyles) {
  const std::string rule = "'DOMAIN-SUFFIX,example.org,DIRECT'";
  // The flow list is one line of 25,000 times 36 = 900,000 bytes, which the size limits must still
  // let through.
  const auto value = ParseYaml(fmt::format("block:\n{}flow: [{}]", repeated("- " + rule + "\n", 25'000),
                                           repeated(rule + ", ", 25'000)));
  ASSERT_TRUE(value) << value.error().Text;
  EXPECT_EQ(Elements(*value, "block").size(), 25'000);
  EXPECT_EQ(Elements(*value, "flow").size(), 25'000);
}

TEST(YamlReader, SurvivesMutationsAndReadsBackWhatItAccepted) {
  const std::string sample = R"(%YAML 1.1
---
base: &base {type: http, interval: 86400, "url": 'https://example.org/a#b', ratio: -1.5e3}
rule-providers:
  ads:
    <<: *base
    path: "./a\tb\u00e9.yaml"  # a comment
  ? long
  : !!str 12
note: |-
  two
  lines
rules: [ "RULE-SET,ads,REJECT", MATCH, [~, true] ]
groups:
  - name: >
      folded
    proxies: &all [a, b]
  - {name: c, proxies: *all}
)";
  // If the sample itself were refused, the rounds below would mostly test refusals.
  ASSERT_TRUE(ParseYaml(sample));
  constexpr std::string_view special = " \n\t:-?,[]{}#&*!|>'\"%\\<0.x";
  // The fixed seed gives the same edits on each run, so a failure can be repeated.
  std::mt19937 random(1);
  int accepted = 0;
  for (int round = 0; round < 10'000; ++round) {
    std::string text = sample;
    // An erase or a resize to 0 can empty the text, and the modulo below would then divide by
    // zero.
    for (int count = 1 + random() % 4; count > 0 && !text.empty(); --count) {
      const std::size_t at = random() % text.size();
      switch (random() % 5) {
        case 0: text[at] = static_cast<char>(random()); break;
        case 1: text.insert(at, 1, special[random() % special.size()]); break;
        case 2: text.erase(at, random() % 20); break;
        case 3: text.insert(at, sample, random() % sample.size(), random() % 40); break;
        case 4: text.resize(at); break;
      }
    }
    const auto value = ParseYaml(text);
    // Refusing a damaged text is fine. The round is there to show that the reader returns at all.
    if (!value) continue;
    ++accepted;
    const auto again = ParseYaml(test::WriteYaml(*value));
    ASSERT_TRUE(again) << text;
    ASSERT_EQ(test::Written(*again), test::Written(*value)) << text;
  }
  // Keeps the loop meaningful: a reader that refused everything would pass the checks above.
  EXPECT_GT(accepted, 1000);
}

}  // namespace
