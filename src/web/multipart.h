// Forms with files, read while they come in.
#pragma once

#include "web/http.h"

namespace web {

// Hands over the content of each field in pieces, the first of which is empty.
using TakePiece = std::function<Result<void>(const std::string& field, std::string_view piece)>;
Result<void> ReadMultipart(Request& request, const TakePiece& take);

// Writes the file of that field, of any length, to the path and answers the other fields.
Result<Form> SaveUpload(Request& request, std::string_view field, const std::string& path);

bool IsMultipart(const Request& request);

}  // namespace web
