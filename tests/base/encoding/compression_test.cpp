#include "base/encoding/compression.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include "base/random.h"

namespace {

TEST(CompressionTest, ZstdComesBackWithinItsLimit) {
  const std::string zeros(5'000'000, '\0');
  for (const std::string& bytes : {std::string(), std::string("x"), zeros, RandomBytes(300'000)}) {
    const std::string frame = Compress(bytes);
    EXPECT_TRUE(*Decompress(frame, 0) == bytes);
    EXPECT_TRUE(*Decompress(frame, std::max<std::size_t>(bytes.size(), 1)) == bytes);
  }
  const std::string frame = Compress(zeros);
  EXPECT_EQ(Decompress(frame, zeros.size() - 1).error().Text, "wirecodec: decompressed body exceeds limit");
  EXPECT_FALSE(Decompress(Compress(std::string((16 << 20) + 1, '\0')), 0));
  EXPECT_FALSE(Decompress(frame.substr(0, frame.size() - 1), 0));
  EXPECT_FALSE(Decompress("", 0));
  EXPECT_FALSE(Decompress("plain text", 0));
  EXPECT_TRUE(*Decompress(Compress("still works"), 0) == "still works");
}

TEST(CompressionTest, GzipIsRead) {
  const std::string bytes = RandomLowerText(200'000);
  const std::string packed = GzipCompress(bytes);
  std::string unpacked(bytes.size(), '\0');
  z_stream stream{};
  inflateInit2(&stream, 15 + 16);
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
  stream.avail_in = static_cast<uInt>(packed.size());
  stream.next_out = reinterpret_cast<Bytef*>(unpacked.data());
  stream.avail_out = static_cast<uInt>(unpacked.size());
  EXPECT_EQ(inflate(&stream, Z_FINISH), Z_STREAM_END);
  inflateEnd(&stream);
  EXPECT_TRUE(unpacked == bytes);
}

}  // namespace
