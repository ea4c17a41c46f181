// Reads the forms that the code under test sends.
#pragma once

#include <map>
#include <string>

namespace test {

struct FormField {
  std::string FileName;  // "" unless it is an uploaded file
  std::string Value;

  bool operator==(const FormField&) const = default;
};

// Returns the fields of a multipart/form-data request by name; none for any other request.
std::map<std::string, FormField> ReadForm(std::string_view request);

}  // namespace test
