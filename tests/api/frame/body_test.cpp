/*
 * Feeds hand-made requests to the body readers and checks the record they fill, the faults they
 * list and the texts they refuse. Form is the record for most tests: its Fields tie keys to
 * members and carry the rules behind the expected faults. The readers are called directly, so no
 * server, route or database takes part.
 */
#include <gtest/gtest.h>

#include "api/frame/route.h"
#include "base/text/text.h"

namespace {

struct Form {
  std::string Name;
  // No body in the first test has a port, so finding 7 there shows that an absent key leaves the
  // member's default alone.
  std::int64_t Port = 7;
  std::vector<std::string> Tags;

  static std::span<const Field> Fields() {
    // Static, because the returned span only points at the array and would otherwise outlive it.
    static constexpr Field fields[] = {Key<&Form::Name>("name").Must("required"),
                                       Key<&Form::Port>("port").Must("min=1,max=65535"),
                                       Key<&Form::Tags>("tags")};
    return fields;
  }
};

TEST(BodyTest, EveryFormOfABodyFillsTheSameRecord) {
  const std::string multipart =
      "--b\r\nContent-Disposition: form-data; name=\"name\"\r\n\r\na b\r\n"
      "--b\r\nContent-Disposition: form-data; name=\"tags\"\r\n\r\nx\r\n--b--\r\n";
  // The label and the content needn't agree: a body that is JSON is read as JSON even when it is
  // labelled as a form or starts with a space. Where there is a query, it supplies the tags that
  // the body lacks, but its name=other loses to the body's name.
  const struct {
    const char* type;
    const char* query;
    std::string body;
  } cases[] = {
      {"application/json; charset=utf-8", "", R"({"name":"a b","tags":["x"]})"},
      {"application/x-www-form-urlencoded", "", "name=a+b&tags=x"},
      {"", "", "name=a%20b&tags=x"},
      {"application/x-www-form-urlencoded", "", R"( {"name":"a b","tags":["x"]})"},  // as curl sends it
      {"application/x-www-form-urlencoded", "?name=other&tags=x", R"({"name":"a b"})"},
      {"application/x-www-form-urlencoded", "?name=other&tags=x", "name=a+b"},
      {"multipart/form-data; boundary=b", "", multipart},
  };
  for (const auto& [type, query, body] : cases) {
    web::Request request{
        .Target = std::string("/") + query, .Headers = {{"Content-Type", type}}, .Body = body};
    const auto form = api::ReadBody<Form>(request);
    ASSERT_TRUE(form) << type << form.error().Text;
    EXPECT_EQ(form->Name, "a b") << type;
    EXPECT_EQ(form->Port, 7) << type;
    EXPECT_EQ(form->Tags, std::vector<std::string>{"x"}) << type;
  }
}

TEST(BodyTest, FaultsAreListed) {
  // Breaks two rules at once: the name is absent and 0 is below min=1. Both are reported, in the
  // order of Fields.
  web::Request request{.Body = R"({"port":0})"};
  const auto form = api::ReadJsonBody<Form>(request);
  ASSERT_FALSE(form);
  EXPECT_TRUE(form.error().Is(api::InvalidBody));
  ASSERT_EQ(request.Issues.size(), 2u);
  EXPECT_EQ(ToJson(request.Issues[0]).Text,
            R"({"field":"name","rule":"required","message":"name is required"})");
  EXPECT_EQ(request.Issues[1].Rule, "min");

  // The same request is used again, and the list expected below has one issue, so those of the
  // earlier read must be gone.
  request.Body = R"({"name":"a","port":"high"})";
  EXPECT_FALSE(api::ReadJsonBody<Form>(request));
  EXPECT_EQ(ToJson(request.Issues).Text,
            R"([{"field":"port","rule":"type","message":"port has a value of the wrong type"}])");

  request.Body = "no JSON";
  EXPECT_TRUE(api::ReadJsonBody<Form>(request).error().Is(api::InvalidBody));
  // The query alone would satisfy the required name, but the body lacks its closing brace. The
  // read has to fail instead of making do with the query.
  request.Target = "/?name=a";
  request.Body = R"({"port":8)";
  EXPECT_FALSE(api::ReadBody<Form>(request));
}

TEST(BodyTest, NothingIsSwitchedOffByAForgottenKey) {
  // Each row has a query, a body and the expected complaint, which is empty if the request is
  // accepted. A misspelt key or a null counts as missing, while "Enable" is accepted despite its
  // capital.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"", "{}", "enable is required"},
      {"", R"({"enable":null})", "enable is required"},
      {"", "enabled=1", "enable is required"},
      {"", R"({"Enable":false})", ""},
      {"", "enable=false", ""},
      {"?enable=false", "", ""},
  };
  for (const auto& [query, body, error] : cases) {
    web::Request request{.Target = std::string("/") + query, .Body = body};
    const auto form = api::ReadBody<api::EnableForm>(request);
    EXPECT_EQ(form ? "" : form.error().Text, error) << query << body;
  }
}

TEST(BodyTest, TextThatCouldNotBeStoredOrWouldGrowTooLargeIsRefused) {
  const auto nested = [](int depth, const std::string& inner = "") {
    return std::string(depth, '[') + inner + std::string(depth, ']');
  };
  const auto list = [](int count, const std::string& item) {
    return "[" + Join(std::vector(count, item), ",") + "]";
  };
  // Form has no "other", so a complaint about its value shows that unknown keys are examined too.
  const auto with = [](const std::string& value) { return R"({"name":"a","other":)" + value + "}"; };
  const std::string nul = "text must not contain a NUL character";
  const std::string deep = "JSON is nested more than 32 levels deep";
  // The object around the value counts as a level: 31 brackets make 32 levels and pass, 32 make 33
  // and don't. The last row stays within the other two limits, with 1 + 29 + 2 = 32 levels and
  // lists of at most 100000 items, but holds 600000 numbers in total.
  const std::pair<std::string, std::string> cases[] = {
      {with(R"(["é 😀 \ud83d\ude00", "\\u0000", "[[\"", "]],{"])"), ""},
      {with(nested(31)), ""},
      {with(list(200'000, "{}")), ""},
      {with("\"a\xff\""), "text is not valid UTF-8"},
      {"name=a%C3", "text is not valid UTF-8"},
      {"name=a%00", nul},
      {with(R"("a\u0000")"), nul},
      {with(R"({"\u0000":1})"), nul},
      {with(R"("{\"email\":\"a\\u0000\"}")"), nul},
      {R"(name={"email":"\u0000"})", nul},
      {with(nested(32)), deep},
      {with('"' + nested(32) + '"'), deep},
      {with(list(200'001, "{}")), "JSON has a list of more than 200000 items"},
      {with(nested(29, list(6, list(100'000, "0")))), "JSON has too many nested values"},
  };
  for (const auto& [body, complaint] : cases) {
    web::Request request{.Target = "/", .Body = body};
    const auto form = body.starts_with('{') ? api::ReadJsonBody<Form>(request) : api::ReadBody<Form>(request);
    EXPECT_EQ(form ? "" : form.error().Text, complaint) << body.substr(0, 80);
  }
}

TEST(BodyTest, PathIdsAreWholeNumbers) {
  // An expected 0 stands for a refusal, which works because no text here spells 0. A negative
  // number is still a whole one.
  for (const auto& [text, id] :
       std::map<std::string, std::int64_t>{{"7", 7}, {"-1", -1}, {"7x", 0}, {"", 0}}) {
    const auto found = api::PathId({.Parameters = {{"id", text}}});
    EXPECT_EQ(found.value_or(0), id) << text;
    EXPECT_EQ(!found && found.error().Is(api::BadPathId), id == 0) << text;
  }
}

}  // namespace
