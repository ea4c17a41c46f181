/*
 * Takes requests apart and builds common responses. Queries, forms and cookies are all split by
 * one helper that cuts pieces off the front of a view, and form text is decoded only after
 * splitting. A body is read through Incoming, either whole or piece by piece, and both ways share
 * Body and BodyFault, so a failure in one also stops the other. Middleware is folded around a
 * handler into a single handler.
 */
#include "web/http.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"

namespace web {
namespace {

std::string decodeFormText(std::string_view text) {
  std::string blanks(text);
  // Before decoding, so that an escaped plus survives: "a+b%2Bc" becomes "a b+c".
  std::ranges::replace(blanks, '+', ' ');
  return UrlDecode(blanks);
}

// Cuts the text before the separator off the front of the rest.
std::string_view cut(std::string_view& rest, char separator) {
  const std::string_view part = rest.substr(0, rest.find(separator));
  // Without a separator, part is the whole text and rest becomes empty; the minimum keeps the
  // skipped separator from running past the end.
  rest.remove_prefix(std::min(part.size() + 1, rest.size()));
  return part;
}

std::pair<std::string, std::string> decodePair(std::string_view pair) {
  // Only the first "=" separates, so "x=a=b" gives "x" and "a=b".
  const std::string_view name = cut(pair, '=');
  return {decodeFormText(name), decodeFormText(pair)};
}

}  // namespace

Form ParseForm(std::string_view text) {
  Form form;
  while (!text.empty())
    if (const std::string_view pair = cut(text, '&'); !pair.empty()) form.push_back(decodePair(pair));
  return form;
}

std::string Request::Query(std::string_view name) const {
  std::string_view rest = std::string_view(Target).substr(Path().size());
  cut(rest, '?');
  while (!rest.empty())
    if (auto pair = decodePair(cut(rest, '&')); pair.first == name) return std::move(pair.second);
  return {};
}

std::string_view Request::GetHeader(std::string_view name) const {
  for (const Header& header : Headers)
    if (EqualIgnoringCase(header.Name, name)) return header.Value;
  return {};
}

std::string Request::JoinedHeader(std::string_view name) const {
  std::string joined;
  for (const Header& header : Headers) {
    if (!EqualIgnoringCase(header.Name, name)) continue;
    if (!joined.empty()) joined += ", ";
    joined += header.Value;
  }
  return joined;
}

std::string_view Request::Cookie(std::string_view name) const {
  for (const Header& header : Headers) {
    if (!EqualIgnoringCase(header.Name, "Cookie")) continue;
    for (std::string_view rest = header.Value; !rest.empty();) {
      std::string_view pair = cut(rest, ';');
      while (pair.starts_with(' ')) pair.remove_prefix(1);
      // Cutting off the name leaves the value in pair, a view into this request's headers.
      if (cut(pair, '=') == name) return pair;
    }
  }
  return {};
}

Error BodyTooLong() { return Error{"http: request body too large", {&TooLong}}; }

Result<void> Request::ReadBody() {
  // Goes on at exactly LongestBody, as only another read tells whether the body ends there. Body
  // can exceed the limit by at most the last piece.
  while (Incoming && !BodyFault && Body.size() <= LongestBody) {
    auto piece = Incoming->ReadSome();
    if (!piece) BodyFault = std::move(piece).error();
    else if (piece->empty()) Incoming = nullptr;
    else Body += *piece;
  }
  if (Body.size() > LongestBody) BodyFault = BodyTooLong();
  if (BodyFault) return tl::unexpected(*BodyFault);
  return {};
}

Result<std::string> Request::ReadSome() {
  if (BodyFault) return tl::unexpected(*BodyFault);
  // What is already in Body comes first; once that is drained and Incoming is null, this returns
  // "", the end.
  if (!Body.empty() || !Incoming) return std::exchange(Body, {});
  auto piece = Incoming->ReadSome();
  if (!piece) BodyFault = piece.error();
  return piece;
}

Response Bare(int status) { return {.Status = status, .ContentType = ""}; }

void KeepUncached(Response& response) {
  response.Headers.push_back({"Cache-Control", "no-cache, no-store, must-revalidate"});
  response.Headers.push_back({"Pragma", "no-cache"});
  response.Headers.push_back({"Expires", "0"});
}

Response Redirect(std::string location) {
  return {
      .Status = 307,
      .ContentType = "",
      .Headers = {{"Location", std::move(location)}, {"Cache-Control", "no-store"}},
  };
}

Handler Around(std::vector<Middleware> steps, Handler handler) {
  while (!steps.empty()) {
    // Wraps from the last step to the first: steps A and B around H give B(H), then A(B(H)).
    handler = [step = std::move(steps.back()), next = std::move(handler)](Request& request) {
      return step(request, next);
    };
    steps.pop_back();
  }
  return handler;
}

}  // namespace web
