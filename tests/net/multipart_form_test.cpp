#include "net/multipart_form.h"

#include <gtest/gtest.h>

TEST(MultipartFormTest, HoldsTextsAndFilesInTheirOrder) {
  net::MultipartForm form;
  const std::string boundary = form.ContentType().substr(30);
  form.Add("text", "a\r\nb");
  form.AddFile("files[0]", "a \"b\"\r\n.db", std::string("\0--", 3));
  EXPECT_EQ(std::move(form).Body(),
            "--" + boundary + "\r\nContent-Disposition: form-data; name=\"text\"\r\n\r\na\r\nb\r\n--" +
                boundary +
                "\r\nContent-Disposition: form-data; name=\"files[0]\"; filename=\"a %22b%22%0D%0A.db\"\r\n"
                "Content-Type: application/octet-stream\r\n\r\n" +
                std::string("\0--", 3) + "\r\n--" + boundary + "--\r\n");
}
