/*
 * Tests the field tables through which records are read from JSON and forms, written as JSON and
 * checked against rules. Each record type lists its members in Fields(), and the generic functions
 * work from that list. Most tests use Everything, which has a member of each supported kind, while
 * Lists and Ruled cover the options for empty lists and the rules. The helper through() sends a
 * text through reading and writing, and on the way compares the two ways of reading.
 */
#include "base/json/fields.h"

#include <gtest/gtest.h>

namespace {

struct Inner {
  std::string Name;

  static std::span<const Field> Fields() {
    // The array must be static, because the returned span only points to it.
    static constexpr Field fields[] = {Key<&Inner::Name>("name")};
    return fields;
  }
};

// Several defaults differ from zero, so that a test can tell a member that was left alone from one
// that was cleared.
struct Everything {
  std::int64_t Number = 5;
  std::string Text = "x";
  bool Flag = true;
  double Share = 0.5;
  std::optional<std::int64_t> Perhaps;
  RawJson Raw;
  std::vector<std::string> Texts;
  std::vector<std::int64_t> Numbers;
  std::optional<std::vector<std::int64_t>> MaybeNumbers;
  std::map<std::int64_t, double> Map;
  Inner One;
  std::optional<Inner> Maybe;
  std::vector<Inner> Many;
  // A Column, unlike a Key, takes no part in JSON: it is neither written nor read.
  std::string Secret = "secret";

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Everything::Number>("number").Must("min=1,max=10"),
        Key<&Everything::Text>("text").Must("required"),
        Key<&Everything::Flag>("flag"),
        Key<&Everything::Share>("share"),
        Key<&Everything::Perhaps>("perhaps"),
        Key<&Everything::Raw>("raw"),
        Key<&Everything::Texts>("texts"),
        Key<&Everything::Numbers>("numbers"),
        Key<&Everything::MaybeNumbers>("maybeNumbers"),
        Key<&Everything::Map>("map"),
        Nested<&Everything::One>("one"),
        Nested<&Everything::Maybe>("maybe"),
        Nested<&Everything::Many>("many"),
        Column<&Everything::Secret>("secret", nullptr),
    };
    return fields;
  }
};

// An error comes back as its text, so one string comparison covers success and failure.
std::string written(const Result<Everything>& read) { return read ? ToJson(*read).Text : read.error().Text; }

// Reads the text directly and, if it is a JSON object, also from the parsed value, and expects the
// same outcome.
std::string through(std::string_view text) {
  const std::string result = written(FromJson<Everything>(text));
  // What is parsed already reads the same.
  if (const auto parsed = ParseJsonObject(text)) {
    const std::string taken = written(FromJson<Everything>(*parsed));
    // The results are compared by value, because parsing loses the spelling of raw members, such
    // as 1.0 or the spaces. An error text is no JSON and has to match exactly.
    if (const auto value = ParseJson(result))
      EXPECT_TRUE(EqualJson(*value, ParseJson(taken).value())) << taken;
    else EXPECT_EQ(taken, result);
  }
  return result;
}

// Each text must come back byte for byte. -9007199254740993 lies beyond what a double holds
// exactly, so it shows that integers don't pass through one. An optional list keeps null and []
// apart, while a plain one writes null when empty.
TEST(FieldsTest, SurviveJson) {
  for (
      const char* text : {
          R"({"number":5,"text":"x","flag":true,"share":0.5,"perhaps":null,"raw":null,"texts":null,)"
          R"("numbers":null,"maybeNumbers":null,"map":null,"one":{"name":""},"maybe":null,"many":[]})",
          R"({"number":-9007199254740993,"text":"\"\u003c\n","flag":false,"share":2,"perhaps":0,)"
          R"("raw":{"b" : 1.0, "a":[ ]},"texts":["","b,c"],"numbers":[3,1],"maybeNumbers":[],"map":{"-1":0.5,"7":2},)"
          R"("one":{"name":"a"},"maybe":{"name":"b"},"many":[{"name":"c"},{"name":"d"}]})",
      })
    EXPECT_EQ(through(text), text);
  // A key of that name in the input is ignored, so the default stays.
  EXPECT_EQ(FromJson<Everything>(R"({"secret":"stolen"})")->Secret, "secret");
}

struct Lists {
  std::vector<std::string> Texts;
  std::vector<std::int64_t> Numbers;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&Lists::Texts>("texts").ShowEmptyList(),
                                       Key<&Lists::Numbers>("numbers").OmitEmpty()};
    return fields;
  }
};

// Without an option an empty list is written as null. ShowEmptyList makes it [], and OmitEmpty
// drops the key.
TEST(FieldsTest, AnEmptyListIsNullUnlessToldOtherwise) {
  EXPECT_EQ(ToJson(Lists()).Text, R"({"texts":[]})");
  EXPECT_EQ(ToJson(Lists{{"a"}, {1}}).Text, R"({"texts":["a"],"numbers":[1]})");
}

// 9223372036854775808 is one more than the largest 64-bit integer and must be refused, not rounded
// or wrapped. In nested records the error names the inner key: "name", not "many".
TEST(FieldsTest, RefuseWrongTypes) {
  const struct {
    const char *text, *error;
  } cases[] = {
      {R"({"number":"5"})", "number has a value of the wrong type"},
      {R"({"number":9223372036854775808})", "number has a value of the wrong type"},
      {R"({"text":5})", "text has a value of the wrong type"},
      {R"({"texts":["a",5]})", "texts has a value of the wrong type"},
      {R"({"texts":"a"})", "texts has a value of the wrong type"},
      {R"({"many":[{"name":5}]})", "name has a value of the wrong type"},
      {R"([])", "not a JSON object"},
  };
  for (const auto& [text, error] : cases) EXPECT_EQ(through(text), error);
}

// A string that holds JSON is unwrapped, so {"a": 1} may come either way. Text that is no JSON is
// kept, but written as a quoted string, and empty text as null, so the whole answer stays valid.
TEST(FieldsTest, RawJsonTakesATextOrAValueAndNeverBreaksTheAnswer) {
  const struct {
    const char *given, *kept, *written;
  } cases[] = {
      {R"({"raw":"{\"a\": 1}"})", R"({"a": 1})", R"({"a": 1})"},
      {R"({"raw":{"a": 1}})", R"({"a": 1})", R"({"a": 1})"},
      {R"({"raw":"{broken"})", "{broken", R"("{broken")"},
      {R"({"raw":""})", "", "null"},
  };
  for (const auto& [given, kept, written] : cases) {
    const auto record = FromJson<Everything>(given);
    ASSERT_TRUE(record) << record.error().Text;
    EXPECT_EQ(record->Raw.Text, kept);
    // "raw" is the sixth key, as keys are written in the order of Fields().
    EXPECT_EQ(std::string(SplitJsonObject(ToJson(*record).Text)->at(5).Value), written);
  }
}

// Form keys match in any case and numbers may have spaces around them. A repeated key adds to a
// list of texts, where a comma doesn't separate. Lists of numbers and nested records are given as
// JSON, and unknown keys are ignored.
TEST(FieldsTest, ReadForms) {
  Everything record;
  ASSERT_TRUE(ReadForm(Everything::Fields(),
                       {{"NUMBER", " 7 "},
                        {"text", "a b"},
                        {"flag", "off"},
                        {"perhaps", ""},
                        {"raw", "{}"},
                        {"texts", "a,b"},
                        {"texts", "c"},
                        {"numbers", "[1,2]"},
                        {"one", R"({"name":"n"})"},
                        {"unknown", "x"}},
                       &record));
  EXPECT_EQ(record.Number, 7);
  EXPECT_EQ(record.Text, "a b");
  EXPECT_FALSE(record.Flag);
  EXPECT_EQ(record.Perhaps, std::nullopt);
  EXPECT_EQ(record.Raw.Text, "{}");
  EXPECT_EQ(record.Texts, (std::vector<std::string>{"a,b", "c"}));
  EXPECT_EQ(record.Numbers, (std::vector<std::int64_t>{1, 2}));
  EXPECT_EQ(record.One.Name, "n");

  // One value that can't be read is enough to fail the whole form.
  for (const Form& form : {Form{{"number", "x"}}, Form{{"flag", "maybe"}}, Form{{"one", "{"}}})
    EXPECT_FALSE(ReadForm(Everything::Fields(), form, &record)) << form[0].first;
}

struct Ruled {
  std::int64_t Port = 0;
  std::int64_t Level = 0;
  std::string Mode;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Ruled::Port>("port").Must("required,min=1,max=65535"),
        Key<&Ruled::Level>("level").Must("omitempty,min=3"),
        Key<&Ruled::Mode>("mode").Must("omitempty,oneof=node listen"),
    };
    return fields;
  }
};

// With omitempty a zero or empty value skips the other rules: level 0 passes although the minimum
// is 3, but level 2 doesn't. All broken rules are reported, in the order of the fields.
TEST(FieldsTest, TellWhichRulesAreBroken) {
  const struct {
    Ruled record;
    const char* issues;
  } cases[] = {
      {{1, 0, ""}, ""},
      {{65535, 3, "listen"}, ""},
      {{65536, 2, "other"},
       "port must be at most 65535;level must be at least 3;mode must be one of: node listen;"},
  };
  for (const auto& [record, issues] : cases) {
    std::string told;
    for (const Issue& issue : CheckRules(Ruled::Fields(), &record)) told += issue.Message + ";";
    EXPECT_EQ(told, issues);
  }
  // The record is gone after this statement, so the issues must not refer to it. Port 0 counts as
  // missing and yields just "required", not the minimum as well.
  const auto issues = CheckRules(Ruled::Fields(), std::make_unique<Ruled>().get());
  ASSERT_EQ(issues.size(), 1u);
  EXPECT_EQ(ToJson(issues[0]).Text, R"({"field":"port","rule":"required","message":"port is required"})");
}

}  // namespace
