/*
 * Keeps a text as a zstd frame and makes and reads deltas, which are zstd frames that use the kept
 * text as a prefix. DeltaTo and Apply unpack the kept text for each call. The members are const
 * and each call creates its own zstd context, so concurrent calls share no state that changes.
 */
#include "base/encoding/kept_text.h"

#include <bit>

#include <zstd.h>

#include "base/c_library.h"
#include "base/encoding/hash.h"

namespace {

constexpr int quick = 1;  // zstd's level

std::string pack(std::string_view text, std::string_view known = {}) {
  const Owned<ZSTD_CCtx, ZSTD_freeCCtx> packer(ZSTD_createCCtx());
  const auto set = [&](ZSTD_cParameter parameter, int value) {
    ZSTD_CCtx_setParameter(packer.get(), parameter, value);
  };
  set(ZSTD_c_compressionLevel, quick);
  set(ZSTD_c_checksumFlag, 1);
  // The window must span the known text and the new one: for 1000 + 1000 bytes bit_width gives 11,
  // a window of 2048. zstd accepts no log below 10.
  if (!known.empty()) {  // all of it must be within reach
    set(ZSTD_c_enableLongDistanceMatching, 1);
    set(ZSTD_c_windowLog, std::clamp<int>(std::bit_width(known.size() + text.size()), 10, 30));
    ZSTD_CCtx_refPrefix(packer.get(), known.data(), known.size());
  }
  std::string frame;  // only as much of it as is written takes memory
  frame.resize_and_overwrite(ZSTD_compressBound(text.size()), [&](char* bytes, std::size_t room) {
    return ZSTD_compress2(packer.get(), bytes, room, text.data(), text.size());
  });
  frame.shrink_to_fit();
  return frame;
}

Result<std::string> unpack(std::string_view frame, std::size_t limit, std::string_view known = {}) {
  const auto size = ZSTD_getFrameContentSize(frame.data(), frame.size());
  if (size == ZSTD_CONTENTSIZE_ERROR || size == ZSTD_CONTENTSIZE_UNKNOWN) return Fail("zstd: no whole frame");
  // The size comes from the frame's header, so a text that is too long fails before memory is
  // taken for it.
  if (size > limit) return Fail("zstd: the text exceeds {} bytes", limit);
  const Owned<ZSTD_DCtx, ZSTD_freeDCtx> unpacker(ZSTD_createDCtx());
  // By default zstd refuses windows above 2^27 bytes when decoding, but pack may choose up to
  // 2^30.
  ZSTD_DCtx_setParameter(unpacker.get(), ZSTD_d_windowLogMax, 31);
  if (!known.empty()) ZSTD_DCtx_refPrefix(unpacker.get(), known.data(), known.size());
  std::string text(size, '\0');
  const std::size_t done =
      ZSTD_decompressDCtx(unpacker.get(), text.data(), text.size(), frame.data(), frame.size());
  // The frame's checksum also catches a wrong prefix, with which decoding may run through but
  // yield other bytes.
  if (ZSTD_isError(done)) return Fail("zstd: {}", ZSTD_getErrorName(done));
  return text;
}

}  // namespace

KeptText::KeptText(std::string_view text)
    : digest_(Sha256Hex(text)), size_(text.size()), frame_(pack(text)) {}

std::string KeptText::text() const { return unpack(frame_, size_).value(); }

std::size_t KeptText::SizeAfter(std::string_view delta) {
  const auto size = ZSTD_getFrameContentSize(delta.data(), delta.size());
  return size == ZSTD_CONTENTSIZE_ERROR || size == ZSTD_CONTENTSIZE_UNKNOWN ? 0 : size;
}

// zstd only refers to the prefix and doesn't copy it. The temporary from text() lives until pack
// has returned.
std::string KeptText::DeltaTo(std::string_view next) const { return pack(next, text()); }

Result<std::string> KeptText::Apply(std::string_view delta, std::size_t limit) const {
  return unpack(delta, limit, text());
}
