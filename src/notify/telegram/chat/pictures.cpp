/*
 * Draws PNG pictures in memory: a plain dark tile, and a white sheet of QR codes with a numbered
 * legend. ChooseQrCodes picks the contents, and DrawQrSheet encodes them with libqrencode, lays
 * them out in rows of three on an Image and has libpng write the result. A content that cannot be
 * encoded is logged and left out, and the rest move up. Failures come back as an empty string or
 * nullopt.
 */
#include "notify/telegram/chat/pictures.h"

#include <cstring>

#include <png.h>
#include <qrencode.h>

#include "base/logging/logger.h"

namespace notify::telegram {
namespace {

constexpr int tileSize = 512;

// Png hands the pixels to libpng as they lie in memory, so this must stay three bytes in the order
// red, green, blue.
struct Colour {
  std::uint8_t red, green, blue;
};
constexpr Colour tileColour{0x0D, 0x0F, 0x14};
constexpr Colour white{0xFF, 0xFF, 0xFF};
constexpr Colour black{0, 0, 0};

constexpr std::size_t mostCodes = 6;
constexpr std::size_t mostLinks = 4;
constexpr int codeSize = 320;
constexpr int gap = 24;
constexpr int step = codeSize + gap;
constexpr int columns = 3;
constexpr int quietModules = 4;  // the white frame that readers need

// The library allocates a code together with its data, so its own function must free it.
struct Free {
  void operator()(QRcode* code) const { QRcode_free(code); }
};
using Pattern = std::unique_ptr<QRcode, Free>;

class Image {
 public:
  Image(int width, int height, Colour background)
      : width_(width), pixels_(static_cast<std::size_t>(width * height), background) {}

  // Does not check bounds: the square must lie inside the image.
  void FillSquare(int left, int top, int size, Colour colour) {
    for (int y = top; y < top + size; ++y) std::fill_n(pixels_.begin() + y * width_ + left, size, colour);
  }

  // Returns "" on failure.
  std::string Png() const {
    png_image header{};
    header.version = PNG_IMAGE_VERSION;
    header.width = static_cast<png_uint_32>(width_);
    // The height follows from the number of pixels, so the width must not be 0.
    header.height = static_cast<png_uint_32>(pixels_.size()) / header.width;
    header.format = PNG_FORMAT_RGB;
    // An upper bound for the buffer. Writing sets `size` to the bytes used, to which the result is
    // then cut.
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(header);
    std::string png(size, '\0');
    const bool written = png_image_write_to_memory(&header, png.data(), &size, 0, pixels_.data(), 0, nullptr);
    return written ? png.substr(0, size) : "";
  }

 private:
  int width_;
  std::vector<Colour> pixels_;
};

// Passes bytes with their length, so the content may hold any. Version 0 picks the smallest code
// that fits, and level M restores about 15% of damage. Returns null on failure, for example if the
// content is too long, with the reason in errno.
Pattern encode(const std::string& content) {
  const auto* const bytes = reinterpret_cast<const unsigned char*>(content.data());
  return Pattern(QRcode_encodeData(static_cast<int>(content.size()), bytes, 0, QR_ECLEVEL_M));
}

// Each module gets whole pixels, as blurred ones are hard to read.
void draw(Image& image, const QRcode& code, int left, int top) {
  // The second bound leaves room for four white modules on each side, counting the gap around the
  // code. For 25 modules, 320 / 25 is 12 but 368 / 33 is 11, so 11 is taken. The margin is then
  // (320 - 275) / 2 = 22, and with the gap of 24 there are 46 white pixels, where 44 are needed.
  const int module = std::min(codeSize / code.width, (codeSize + 2 * gap) / (code.width + 2 * quietModules));
  const int margin = (codeSize - module * code.width) / 2;
  for (int row = 0; row < code.width; ++row)
    for (int column = 0; column < code.width; ++column) {
      // The lowest bit tells whether a module is black; the others describe its role in the code.
      if (!(code.data[row * code.width + column] & 1)) continue;
      image.FillSquare(left + margin + column * module, top + margin + row * module, module, black);
    }
}

Html legendLine(const Texts& texts, const QrCode& code, std::size_t number) {
  const std::string place = std::to_string(number);
  switch (code.Type) {
    case QrCode::JsonSubscription: return texts("tgbot.messages.qrLegendJSON", {{"Code", place}});
    case QrCode::Link:
      return texts("tgbot.messages.qrLegendLink", {{"Code", place}, {"App", std::to_string(code.Number)}});
    case QrCode::Subscription: break;
  }
  return texts("tgbot.messages.qrLegendSubscription", {{"Code", place}});
}

}  // namespace

const std::string& DarkTile() {
  // Drawn at the first call and kept until the program ends. An empty result after a failure is
  // kept too, so the warning appears once.
  static const std::string tile = [] {
    std::string png = Image(tileSize, tileSize, tileColour).Png();
    if (png.empty()) logger::Warning("Failed to encode the fallback screen art");
    return png;
  }();
  return tile;
}

std::vector<QrCode> ChooseQrCodes(const std::string& subscription, const std::string& json,
                                  const std::vector<std::string>& links) {
  std::vector<QrCode> codes;
  // Without a subscription there are no codes at all, even if there are links.
  if (subscription.empty()) return codes;
  codes.push_back({.Content = subscription, .Type = QrCode::Subscription});
  if (!json.empty()) codes.push_back({.Content = json, .Type = QrCode::JsonSubscription});
  // Four links at most, with the two codes above, make six, which is just what a sheet holds.
  for (std::size_t i = 0; i < std::min(links.size(), mostLinks); ++i)
    codes.push_back({.Content = links[i], .Type = QrCode::Link, .Number = static_cast<int>(i) + 1});
  return codes;
}

std::optional<QrSheet> DrawQrSheet(const Texts& texts, const std::vector<QrCode>& codes) {
  const Html lineEnd("\r\n");
  Html legend = lineEnd + texts("tgbot.messages.qrLegendHeader");
  std::vector<Pattern> drawn;
  for (const QrCode& code : codes) {
    // Counts the codes that were drawn, so one that failed takes no place from a later one.
    if (drawn.size() == mostCodes) break;
    Pattern pattern = encode(code.Content);
    if (!pattern) {
      logger::Warning("Failed to render a subscription QR: {}", std::strerror(errno));
      continue;
    }
    drawn.push_back(std::move(pattern));
    // The number is the code's place on the sheet, counted after adding it, so legend and picture
    // agree even if codes were left out.
    legend += lineEnd + legendLine(texts, code, drawn.size());
  }
  if (drawn.empty()) return {};

  const int count = static_cast<int>(drawn.size());
  const int width = std::min(count, columns);
  // Rounds up: 4 codes need (4 + 2) / 3 = 2 rows, on a sheet of 3 * 344 + 24 = 1056 by 2 * 344 +
  // 24 = 712 pixels.
  const int height = (count + columns - 1) / columns;
  Image sheet(width * step + gap, height * step + gap, white);
  // Fills row by row: the fifth code, with i = 4, stands in column 1 of row 1, at 368 pixels from
  // the left and from the top.
  for (int i = 0; i < count; ++i)
    draw(sheet, *drawn[static_cast<std::size_t>(i)], i % columns * step + gap, i / columns * step + gap);
  std::string picture = sheet.Png();
  if (picture.empty()) {
    logger::Warning("Failed to encode the QR sheet");
    return {};
  }
  return QrSheet{.Picture = std::move(picture), .Legend = legend + lineEnd};
}

}  // namespace notify::telegram
