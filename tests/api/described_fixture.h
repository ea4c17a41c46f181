// Checks answers of the API against its description, as strictly as generated clients do.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace test {

// Returns what a client that was generated from the description can't read in the answer to this request:
// keys and choices that aren't described, required keys that are missing, values of another type, numbers
// beyond their format, and null where it isn't allowed. `target` is the request's, with its query. Of a
// refusal only the rule is looked at, and of a file nothing.
std::vector<std::string> Undescribed(std::string_view method, std::string_view target, std::string_view body);

}  // namespace test
