// Streaming parser for multipart/form-data request bodies.
#pragma once

#include "web/http.h"

namespace web {

// Receives the content of each field in pieces. An empty piece marks the start of a field. An error ends the
// parsing.
using TakePiece = std::function<Result<void>(const std::string& field, std::string_view piece)>;

Result<void> ReadMultipart(Request& request, const TakePiece& take);

// Streams the content of `field` into the file at `path`, and returns the other fields. Fails if `field` is
// missing or longer than `limit`, or the other fields exceed 1 MiB together. The caller removes the file,
// even after a failure.
Result<Form> SaveUpload(Request& request, std::string_view field, const std::string& path,
                        std::size_t limit = SIZE_MAX);

bool IsMultipart(const Request& request);

}  // namespace web
