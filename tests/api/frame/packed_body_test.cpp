/*
 * Runs bodies through api::UnpackBody, plain or packed with zstd and with or without a SHA-256
 * sum, and checks the status and the text of a refusal. The handler passed in has to see the same
 * unpacked text however it was sent. Each answer, a refusal too, must carry the X-kor-Node-Caps
 * header and no other.
 */
#include "api/frame/packed_body.h"

#include <gtest/gtest.h>

#include "base/encoding/compression.h"
#include "base/encoding/hash.h"

namespace {

TEST(PackedBodyTest, IsUnpackedAndChecked) {
  const std::string body = R"({"a":1})";
  // The sum belongs to the unpacked text, so one digest serves both the packed and the plain case.
  const std::string digest = Sha256Hex(body);
  const std::string packed = Compress(body);
  const struct {
    const char* what;
    std::string encoding;
    std::string digest;
    std::string sent;
    int status;
    std::string reason = "";
  } cases[] = {
      {"plain", "", "", body, 200},
      {"packed", "zstd", "", packed, 200},
      {"packed and summed", "zstd", digest, packed, 200},
      {"summed", "", digest, body, 200},
      {"the sum of something else", "", Sha256Hex("x"), body, 400, "the request was changed on its way"},
      {"another packing", "gzip", digest, body, 415},
      {"not packed at all", "zstd", "", body, 400, "zstd: Unknown frame descriptor"},
      {"a bomb", "zstd", "", Compress(std::string(11 << 20, 'x')), 400,
       "wirecodec: decompressed body exceeds limit"},
  };
  for (const auto& [what, encoding, sum, sent, status, reason] : cases) {
    web::Request request{.Headers = {{"Content-Encoding", encoding}, {"X-Config-Sha256", sum}}, .Body = sent};
    const web::Response given = api::UnpackBody(request, [&](web::Request& unpacked) {
      EXPECT_EQ(unpacked.Body, body) << what;
      return web::Response{};
    });
    EXPECT_EQ(given.Status, status) << what;
    EXPECT_EQ(given.Body, reason) << what;
    ASSERT_EQ(given.Headers.size(), 1u) << what;
    EXPECT_EQ(given.Headers[0].Name, "X-kor-Node-Caps") << what;
    EXPECT_EQ(given.Headers[0].Value, "zstd,awg-kernel,delta") << what;
  }
}

}  // namespace
