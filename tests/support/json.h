// JSON in tests: EXPECT_EQ(test::Written(answer), test::Written(R"({"a": 1})")) compares values and shows
// both.
#pragma once

#include "base/json/json.h"

namespace test {

inline json::value Json(std::string_view text) { return ParseJson(text).value(); }
inline std::string Written(const json::value& value) { return WrittenJson(value); }
inline std::string Written(const char* text) { return WrittenJson(Json(text)); }
inline std::string Written(const std::string& text) { return WrittenJson(Json(text)); }

}  // namespace test
