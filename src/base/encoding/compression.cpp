/*
 * Packs and unpacks strings held in memory, as zstd or gzip. The zstd side keeps one context per
 * thread and unpacks piece by piece up to a limit. The gzip side works in a single call with a
 * buffer of known size: a bound when packing, and the size from the data's last bytes when
 * unpacking.
 */
#include "base/encoding/compression.h"

#include <zlib.h>
#include <zstd.h>

#include "base/c_library.h"

namespace {

// 15 is the largest window, and adding 16 selects the gzip header and trailer.
constexpr int gzipFormat = 15 + 16;  // as zlib wants it

constexpr std::size_t mostMemory = 16 << 20;
// 2^24 bytes are 16 MiB. A frame that needs a larger window is refused.
constexpr int windowLog = 24;  // log2 of mostMemory

}  // namespace

std::string Compress(std::string_view bytes) {
  thread_local const Owned<ZSTD_CCtx, ZSTD_freeCCtx> packer(ZSTD_createCCtx());
  // Room for the worst case, cut down to the actual length afterwards.
  std::string frame(ZSTD_compressBound(bytes.size()), '\0');
  frame.resize(ZSTD_compressCCtx(packer.get(), frame.data(), frame.size(), bytes.data(), bytes.size(),
                                 ZSTD_CLEVEL_DEFAULT));
  return frame;
}

// The buffer grows with the actual output; the size that the frame declares is not trusted.
Result<std::string> Decompress(std::string_view frame, std::size_t limit) {
  thread_local const Owned<ZSTD_DCtx, ZSTD_freeDCtx> unpacker(ZSTD_createDCtx());
  // An earlier call may have failed in the middle of a frame. The reset drops that state, and
  // parameters can be set only between frames.
  ZSTD_DCtx_reset(unpacker.get(), ZSTD_reset_session_only);
  ZSTD_DCtx_setParameter(unpacker.get(), ZSTD_d_windowLogMax, windowLog);
  if (!limit) limit = mostMemory;
  std::string bytes;
  std::string part(ZSTD_DStreamOutSize(), '\0');
  ZSTD_inBuffer input{frame.data(), frame.size(), 0};
  // `missing` is 0 when a frame is complete. It starts at 1 so that empty input enters the loop
  // and fails as an unexpected end. Input that is left after a frame is read as a further frame.
  for (std::size_t missing = 1; missing || input.pos < input.size;) {
    ZSTD_outBuffer output{part.data(), part.size(), 0};
    missing = ZSTD_decompressStream(unpacker.get(), &output, &input);
    if (ZSTD_isError(missing)) return Fail("zstd: {}", ZSTD_getErrorName(missing));
    // Checked before appending, so the result never grows past the limit.
    if (bytes.size() + output.pos > limit)
      return FailAs(Overlong, "wirecodec: decompressed body exceeds limit");
    bytes.append(part, 0, output.pos);
    if (missing && input.pos == input.size && output.pos < output.size) return Fail("zstd: unexpected end");
  }
  return bytes;
}

std::string GzipCompress(std::string_view bytes, Effort effort) {
  z_stream stream{};
  deflateInit2(&stream, effort == Effort::Quick ? Z_BEST_SPEED : Z_DEFAULT_COMPRESSION, Z_DEFLATED,
               gzipFormat, 8, Z_DEFAULT_STRATEGY);
  // The bound depends on the settings made by deflateInit2, so it comes after it. With this much
  // room one call of deflate finishes.
  std::string result(deflateBound(&stream, bytes.size()), '\0');
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
  stream.avail_in = static_cast<uInt>(bytes.size());
  stream.next_out = BytesOf(result);
  stream.avail_out = static_cast<uInt>(result.size());
  deflate(&stream, Z_FINISH);
  result.resize(stream.total_out);
  deflateEnd(&stream);
  return result;
}

std::size_t GzipTextSize(std::string_view bytes) {
  std::size_t size = 0;  // in the last four bytes, the lowest first
  // Reads from the end backwards: the last bytes 05 01 00 00 give 0, 0, 1 and then 1 * 256 + 5 =
  // 261.
  for (std::size_t i = 1; i <= std::min<std::size_t>(bytes.size(), 4); ++i)
    size = size << 8 | static_cast<unsigned char>(bytes[bytes.size() - i]);
  return size;
}

Result<std::string> GzipDecompress(std::string_view bytes) {
  std::string text(GzipTextSize(bytes), '\0');
  z_stream stream{};
  inflateInit2(&stream, gzipFormat);
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
  stream.avail_in = static_cast<uInt>(bytes.size());
  stream.next_out = BytesOf(text);
  stream.avail_out = static_cast<uInt>(text.size());
  const int state = inflate(&stream, Z_FINISH);
  inflateEnd(&stream);
  // The text must fill the buffer exactly. A longer one doesn't reach the end of the stream, and a
  // shorter one leaves room in avail_out.
  if (state != Z_STREAM_END || stream.avail_out) return Fail("gzip: the data are damaged or incomplete");
  return text;
}
