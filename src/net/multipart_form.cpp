#include "net/multipart_form.h"

#include <fmt/format.h>

#include "base/random.h"

namespace net {
namespace {

std::string escaped(std::string_view name) {
  std::string text;
  for (const char c : name) {
    if (c == '"' || c == '\r' || c == '\n') text += fmt::format("%{:02X}", c);
    else text += c;
  }
  return text;
}

}  // namespace

MultipartForm::MultipartForm() : boundary_(RandomText(40)) {}

void MultipartForm::Add(std::string_view name, std::string_view value) {
  begin(name, "");
  body_.append("\r\n").append(value).append("\r\n");
}

void MultipartForm::AddFile(std::string_view name, std::string_view fileName, std::string_view bytes) {
  begin(name, fmt::format("; filename=\"{}\"", escaped(fileName)));
  body_.append("Content-Type: application/octet-stream\r\n\r\n").append(bytes).append("\r\n");
}

std::string MultipartForm::ContentType() const { return "multipart/form-data; boundary=" + boundary_; }

std::string MultipartForm::Body() && { return std::move(body_.append("--" + boundary_ + "--\r\n")); }

void MultipartForm::begin(std::string_view name, std::string_view more) {
  body_ += fmt::format("--{}\r\nContent-Disposition: form-data; name=\"{}\"{}\r\n", boundary_, escaped(name),
                       more);
}

}  // namespace net
