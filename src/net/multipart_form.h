// The body of a request that uploads files, as browsers send it:
//
//   net::MultipartForm form;
//   form.Add("chat_id", "12");
//   form.AddFile("document", "panel.db", bytes);
//   request.Headers.push_back({"Content-Type", form.ContentType()});
//   request.Body = std::move(form).Body();
#pragma once

#include <string>
#include <string_view>

namespace net {

class MultipartForm {
 public:
  MultipartForm();

  void Add(std::string_view name, std::string_view value);
  void AddFile(std::string_view name, std::string_view fileName, std::string_view bytes);

  std::string ContentType() const;

  // Ends the form.
  std::string Body() &&;

 private:
  void begin(std::string_view name, std::string_view more);

  const std::string boundary_;
  std::string body_;
};

}  // namespace net
