/*
 * Takes a multipart/form-data request apart by plain search: the head gives the boundary, and each
 * stretch between two boundaries gives one field.
 */
#include "support/form.h"

namespace test {
namespace {

// Returns "" without `begin`. Without `end` the count stays huge, so the rest of the text is
// returned.
std::string between(std::string_view text, std::string_view begin, std::string_view end) {
  const std::size_t from = text.find(begin);
  if (from == text.npos) return "";
  return std::string(
      text.substr(from + begin.size()).substr(0, text.find(end, from + begin.size()) - from - begin.size()));
}

}  // namespace

std::map<std::string, FormField> ReadForm(std::string_view request) {
  std::map<std::string, FormField> fields;
  const std::size_t headEnd = request.find("\r\n\r\n");
  const std::string boundary =
      between(request.substr(0, headEnd + 2), "Content-Type: multipart/form-data; boundary=", "\r\n");
  if (boundary.empty()) return fields;
  const std::string mark = "\r\n--" + boundary;
  std::string_view rest =
      request.substr(headEnd + 2);  // the first boundary has the head's line end before it
  // `rest` starts with a mark at each step, so the search begins behind it. The closing boundary
  // starts with the mark too and ends the last part.
  for (std::size_t next; (next = rest.find(mark, mark.size())) != rest.npos; rest.remove_prefix(next)) {
    const std::string_view part = rest.substr(mark.size(), next - mark.size());
    const std::size_t content = part.find("\r\n\r\n");
    const std::string_view about = part.substr(0, content);
    // The space before "name" keeps it from matching inside "filename".
    fields[between(about, " name=\"", "\"")] = {between(about, "filename=\"", "\""),
                                                std::string(part.substr(content + 4))};
  }
  return fields;
}

}  // namespace test
