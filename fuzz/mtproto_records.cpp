// What clients of an MTProto proxy send after the handshake, in pieces of any size.
#include <cstdlib>

#include "script.h"
#include "servers/mtproto/proxy/records.h"

using namespace servers::mtproto;

// Reads the same records at once and in pieces, and aborts if the verdict or the data differ, or
// if more data comes out than went in.
extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  Script script({bytes, size});
  const std::string_view pieces = script.Bytes(script.Byte() % 16);
  std::string whole, data;
  RecordReader atOnce, inPieces;
  const bool isSound = atOnce.Read(script.Rest(), whole).has_value();
  bool isSoundInPieces = true;
  for (std::size_t i = 0; !script.IsOver() && isSoundInPieces; ++i) {
    // Sizes repeat in a cycle and run from 1 to 256, so every step advances and the loop ends.
    const std::size_t count = pieces.empty() ? 1 : 1 + static_cast<std::uint8_t>(pieces[i % pieces.size()]);
    isSoundInPieces = inPieces.Read(script.Bytes(count), data).has_value();
  }
  if (isSound != isSoundInPieces || whole != data || whole.size() > size) std::abort();
  return 0;
}
