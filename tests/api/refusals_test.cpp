// The pages mark the field that a refusal is about. Their test looks whether their forms have what stands in
// refusals.json, and this one whether the panel says it.
#include <gtest/gtest.h>

#include "api/api_fixture.h"
#include "base/files/files.h"
#include "support/json.h"

namespace {

class RefusalsApiTest : public test::ApiTest {};

json::object with(json::object values, const json::value& changes) {
  for (const auto& [key, value] : changes.as_object()) values[key] = value;
  return values;
}

TEST_P(RefusalsApiTest, EachNamesTheValueThatIsToBlame) {
  const json::object inbound{
      {"enable", true}, {"port", 443}, {"protocol", "vless"}, {"settings", {{"clients", json::array()}}}};
  ASSERT_EQ(Post("/inbounds/add", inbound)["success"], true);
  ASSERT_EQ(Post("/inbounds/add", with(inbound, {{"port", 51820}, {"protocol", "wireguard"}}))["success"],
            true);
  const auto add = [&](const char* email, const json::object& values) {
    const json::object client{{"email", email}, {"subId", fmt::format("of-{}", email)}};
    return Post("/clients/add", {{"client", with(client, values)}, {"inboundIds", {1, 2}}})["success"];
  };
  ASSERT_EQ(add("anna", {{"id", "0413b3a4-9019-4fdd-84bd-96b2de068925"},
                         {"privateKey", "MjIyMjIyMjIyMjIyMjIyMjIyMjIyMjIyMjIyMjIyMjI="},
                         {"publicKey", "WdkiVHNFHv/+azbbyu/b97GJXeYghFCaf1tYvwHQZBg="}}),
            true);
  ASSERT_EQ(add("ben", {}), true);

  const json::object forms = test::Json(ReadFile(REFUSALS_OF_THE_PAGES).value()).as_object();
  for (const auto& [name, form] : forms)
    for (const json::value& refused : form.at("refused").as_array()) {
      const json::array& row = refused.as_array();
      json::object answer =
          Post(std::string(FindText(form, "path")), with(form.at("values").as_object(), row.at(0)));
      EXPECT_EQ(answer["success"], false) << name << row;
      EXPECT_EQ(FindText(answer["fault"], "field"), row.at(1).as_string()) << name << row << answer;
      EXPECT_EQ(FindText(answer["fault"], "rule"), row.size() > 2 ? row.at(2).as_string() : "invalid")
          << name << row << answer;
    }
}

TEST_ON_BOTH_ENGINES(RefusalsApiTest);

}  // namespace
