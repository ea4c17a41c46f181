/*
 * Checks that a gzipped file is unpacked for callers who don't accept gzip and handed out as it is
 * to those who do.
 */
#include "web/files.h"

#include <gtest/gtest.h>

#include "base/encoding/compression.h"

namespace {

TEST(FilesTest, AFileIsDecompressedOnceForAllWhoNeedThat) {
  static const std::string packed = GzipCompress("let a");
  const web::Files files{{"a.js", {packed, true}}};
  const std::string_view plain = web::SendFile(files, "a.js", {}).Lasting;
  EXPECT_EQ(plain, "let a");
  // Equal pointers, not just equal text, show that the second call reuses the unpacked bytes.
  EXPECT_EQ(web::SendFile(files, "a.js", {}).Lasting.data(), plain.data());
  EXPECT_EQ(web::SendFile(files, "a.js", {.Headers = {{"Accept-Encoding", "gzip"}}}).Lasting, packed);
}

}  // namespace
