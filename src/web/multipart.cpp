/*
 * Reads a form's body as a stream, so that an upload needn't fit into memory. ReadMultipart takes
 * the boundary from the Content-Type header, then alternates between the head of a part and its
 * content, which it hands on in pieces. IncomingPart buffers the input for it and asks the request
 * for more only when the buffered bytes don't suffice. SaveUpload is built on top: it writes one
 * field to a file and collects the others. The first error, also one from the receiver of the
 * pieces, ends it all.
 */
#include "web/multipart.h"

#include <fstream>

#include "base/text/text.h"

namespace web {
namespace {

constexpr std::size_t longestPartHead = 8 << 10;
constexpr std::size_t longestFields = 1 << 20;

// Splits at the semicolons outside quotes. Inside them, a backslash escapes the next character.
std::vector<std::string> splitParameters(std::string_view header) {
  std::vector<std::string> parts(1);
  bool isQuoted = false;
  for (std::size_t i = 0; i < header.size(); ++i) {
    if (header[i] == '"') isQuoted = !isQuoted;
    // The escaped character is added without a look at it, so \" doesn't end the quoted text. The
    // quotes themselves stay, for parameterOf to remove.
    if (isQuoted && header[i] == '\\' && i + 1 < header.size()) parts.back() += header[++i];
    else if (header[i] == ';' && !isQuoted) parts.emplace_back();
    else parts.back() += header[i];
  }
  return parts;
}

// The value of `name` in 'form-data; name="db"; filename="a.db"'.
std::string parameterOf(std::string_view header, std::string_view name) {
  for (const std::string& part : splitParameters(header)) {
    const std::string parameter = Trim(part);
    const auto equals = parameter.find('=');
    // Skips parts without a value, such as "form-data". The first match counts.
    if (equals == parameter.npos || !EqualIgnoringCase(parameter.substr(0, equals), name)) continue;
    std::string value = parameter.substr(equals + 1);
    if (value.size() >= 2 && value.starts_with('"') && value.ends_with('"'))
      value = value.substr(1, value.size() - 2);
    return value;
  }
  return {};
}

std::string fieldOf(std::string_view head) {
  // 20 is the length of the header's name with its colon.
  for (const std::string& line : Split(head, '\n'))
    if (LowerAscii(line.substr(0, 20)) == "content-disposition:") return parameterOf(Trim(line), "name");
  return {};
}

// Bytes of the body that have been read but not yet used. The first `used_` bytes of the buffer
// are done with and go at the next read.
class IncomingPart {
 public:
  explicit IncomingPart(Request& request) : request_(request) {}

  // Passes the bytes before the mark to `take`, and skips the mark.
  template <class Take>
  Result<void> Until(const std::string& mark, Take take) {
    for (;;) {
      const std::string_view bytes = unused();
      const auto found = bytes.find(mark);
      // The buffer may end within a mark, so without a match its last bytes are held back. With a
      // mark of 10 bytes and 100 unused ones, 91 are passed on and 9 wait for more input.
      const std::size_t sure =
          found != bytes.npos ? found : bytes.size() - std::min(bytes.size(), mark.size() - 1);
      // An empty piece would announce a new field, so none is passed on here. The piece points
      // into the buffer and is valid only during the call.
      if (sure) TRY(take(bytes.substr(0, sure)));
      used_ += found == bytes.npos ? sure : sure + mark.size();
      if (found != bytes.npos) return {};
      TRY(readMore());
    }
  }

  Result<std::string> Next(std::size_t count) {
    while (unused().size() < count) TRY(readMore());
    const std::string text(unused().substr(0, count));
    used_ += count;
    return text;
  }

  Result<std::string> TextUntil(const std::string& mark) {
    std::string text;
    TRY(Until(mark, [&](std::string_view piece) -> Result<void> {
      text += piece;
      // Checked with every piece, so a head that doesn't end can't fill the memory.
      if (text.size() > longestPartHead) return Fail("head of a form's field too long");
      return {};
    }));
    return text;
  }

 private:
  std::string_view unused() const { return std::string_view(bytes_).substr(used_); }

  // Invalidates what unused() returned before. Input that ends here is an error, because callers
  // only read on while something is still due.
  Result<void> readMore() {
    const std::string more = TRY(request_.ReadSome());
    if (more.empty()) return Fail("unexpected end of the form");
    bytes_.erase(0, std::exchange(used_, 0));
    bytes_ += more;
    return {};
  }

  Request& request_;
  std::string bytes_ = "\r\n";  // as before every later boundary
  std::size_t used_ = 0;
};

}  // namespace

bool IsMultipart(const Request& request) {
  return LowerAscii(request.GetHeader("Content-Type")).starts_with("multipart/form-data");
}

Result<void> ReadMultipart(Request& request, const TakePiece& take) {
  const std::string boundary = parameterOf(request.GetHeader("Content-Type"), "boundary");
  if (!IsMultipart(request) || boundary.empty())
    return Fail("request Content-Type isn't multipart/form-data");
  const std::string mark = "\r\n--" + boundary;
  IncomingPart incoming(request);
  // Skips whatever precedes the first boundary.
  TRY(incoming.Until(mark, [](std::string_view) -> Result<void> { return {}; }));
  // After a boundary, "--" ends the form. Any other two bytes lead to another part.
  while (TRY(incoming.Next(2)) != "--") {
    const std::string field = fieldOf(TRY(incoming.TextUntil("\r\n\r\n")));
    // Announces the field even if no content follows, so that empty fields aren't lost.
    TRY(take(field, ""));
    TRY(incoming.Until(mark, [&](std::string_view piece) { return take(field, piece); }));
  }
  return {};
}

Result<Form> SaveUpload(Request& request, std::string_view field, const std::string& path,
                        std::size_t limit) {
  // Creates or empties the file before any input is read, so it exists even if the form turns out
  // to be malformed.
  std::ofstream file(path, std::ios::binary | std::ios::trunc);
  bool found = false;
  std::size_t saved = 0;
  std::size_t size = 0;
  Form others;
  TRY(ReadMultipart(request, [&](const std::string& name, std::string_view piece) -> Result<void> {
    if (name == field) {
      found = true;
      // Checked before writing, so the file doesn't outgrow the limit. With a limit of 10 and 8
      // bytes saved, a piece of 3 fails and one of 2 still fits. Should the field occur twice,
      // both contents go into the file and count together.
      if ((saved += piece.size()) > limit)
        return FailAs(TooLong, "the file is too large: there is room for {} bytes", limit);
      file << piece;
      return file ? Result<void>() : Fail("write {}: {}", path, std::generic_category().message(errno));
    }
    // An empty piece opens a new entry, so repeated names stay separate. Later pieces extend the
    // last entry.
    if (others.empty() || others.back().first != name || piece.empty()) others.push_back({name, ""});
    others.back().second += piece;
    // Each field costs its name and one byte more, so that a multitude of empty fields reaches the
    // limit too. A field "db" with the content "abc" counts 3 + 3 = 6.
    return (size += piece.empty() ? name.size() + 1 : piece.size()) <= longestFields ? Result<void>()
                                                                                     : Fail("form too long");
  }));
  if (!found) return Fail("http: no such file");
  // The stream buffers its output, so a full disk may show only when closing writes the rest.
  file.close();
  if (!file) return Fail("write {}: {}", path, std::generic_category().message(errno));
  return others;
}

}  // namespace web
