/*
 * Sends texts through zstd and gzip and back, then checks that damaged, cut or overlong input is
 * refused.
 */
#include "base/encoding/compression.h"

#include <gtest/gtest.h>

#include "base/random.h"

namespace {

TEST(CompressionTest, ZstdComesBackWithinItsLimit) {
  const std::string zeros(5'000'000, '\0');
  for (const std::string& bytes : {std::string(), std::string("x"), zeros, RandomBytes(300'000)}) {
    const std::string frame = Compress(bytes);
    EXPECT_TRUE(*Decompress(frame, 0) == bytes);
    // A limit of exactly the text's size is enough. The empty text gets 1, because 0 selects the
    // default limit.
    EXPECT_TRUE(*Decompress(frame, std::max<std::size_t>(bytes.size(), 1)) == bytes);
  }
  const std::string frame = Compress(zeros);
  EXPECT_EQ(Decompress(frame, zeros.size() - 1).error().Text, "wirecodec: decompressed body exceeds limit");
  // The default limit takes the 5,000,000 zeros above but not 16 MiB and one byte.
  EXPECT_FALSE(Decompress(Compress(std::string((16 << 20) + 1, '\0')), 0));
  EXPECT_FALSE(Decompress(frame.substr(0, frame.size() - 1), 0));
  EXPECT_FALSE(Decompress("", 0));
  EXPECT_FALSE(Decompress("plain text", 0));
  // The failures before must not spoil later calls.
  EXPECT_TRUE(*Decompress(Compress("still works"), 0) == "still works");
}

TEST(CompressionTest, GzipComesBackUnlessItIsDamagedOrLongerThanItSays) {
  for (const std::string& bytes : {std::string(), std::string("x"), RandomLowerText(200'000)}) {
    const std::string packed = GzipCompress(bytes);
    EXPECT_EQ(GzipTextSize(packed), bytes.size());
    EXPECT_TRUE(GzipDecompress(packed).value() == bytes);
    EXPECT_FALSE(GzipDecompress(packed.substr(0, packed.size() - 1)));
  }
  std::string modest = GzipCompress(std::string(300, 'x'));
  // Gzip ends with the text's length, lowest byte first. 300 is 0x012C, so clearing the second
  // lowest byte leaves 0x2C.
  modest[modest.size() - 3] = 0;  // it says 44 bytes
  EXPECT_EQ(GzipTextSize(modest), 44);
  for (const std::string& damaged : {modest, std::string(), std::string("text"), std::string(40, 0)})
    EXPECT_FALSE(GzipDecompress(damaged));
}

}  // namespace
