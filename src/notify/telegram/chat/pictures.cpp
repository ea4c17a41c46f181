#include "notify/telegram/chat/pictures.h"

#include <cstring>

#include <gd.h>
#include <qrencode.h>

#include "base/logger.h"

namespace notify::telegram {
namespace {

constexpr int tileSize = 512;
constexpr int tileColour = 0x0D0F14;
constexpr int white = 0xFFFFFF;
constexpr int black = 0x000000;

constexpr std::size_t mostCodes = 6;
constexpr std::size_t mostLinks = 4;
constexpr int codeSize = 320;
constexpr int gap = 24;
constexpr int step = codeSize + gap;
constexpr int columns = 3;
constexpr int quietModules = 4;  // the white frame that readers need

struct Free {
  void operator()(gdImage* image) const { gdImageDestroy(image); }
  void operator()(QRcode* code) const { QRcode_free(code); }
};
using Image = std::unique_ptr<gdImage, Free>;
using Pattern = std::unique_ptr<QRcode, Free>;

Image makeImage(int width, int height, int colour) {
  Image image(gdImageCreateTrueColor(width, height));
  if (image) gdImageFilledRectangle(image.get(), 0, 0, width - 1, height - 1, colour);
  return image;
}

// Returns "" on failure.
std::string toPng(const Image& image) {
  int size = 0;
  void* const bytes = image ? gdImagePngPtr(image.get(), &size) : nullptr;
  std::string png(static_cast<const char*>(bytes), bytes ? static_cast<std::size_t>(size) : 0);
  gdFree(bytes);
  return png;
}

Pattern encode(const std::string& content) {
  const auto* const bytes = reinterpret_cast<const unsigned char*>(content.data());
  return Pattern(QRcode_encodeData(static_cast<int>(content.size()), bytes, 0, QR_ECLEVEL_M));
}

// Each module gets whole pixels, as blurred ones are hard to read.
void draw(gdImage& image, const QRcode& code, int left, int top) {
  const int module = std::min(codeSize / code.width, (codeSize + 2 * gap) / (code.width + 2 * quietModules));
  const int margin = (codeSize - module * code.width) / 2;
  for (int row = 0; row < code.width; ++row)
    for (int column = 0; column < code.width; ++column) {
      if (!(code.data[row * code.width + column] & 1)) continue;
      const int x = left + margin + column * module;
      const int y = top + margin + row * module;
      gdImageFilledRectangle(&image, x, y, x + module - 1, y + module - 1, black);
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
  static const std::string tile = [] {
    std::string png = toPng(makeImage(tileSize, tileSize, tileColour));
    if (png.empty()) logger::Warning("Failed to encode the fallback screen art: out of memory");
    return png;
  }();
  return tile;
}

std::vector<QrCode> ChooseQrCodes(const std::string& subscription, const std::string& json,
                                  const std::vector<std::string>& links) {
  std::vector<QrCode> codes;
  if (subscription.empty()) return codes;
  codes.push_back({.Content = subscription, .Type = QrCode::Subscription});
  if (!json.empty()) codes.push_back({.Content = json, .Type = QrCode::JsonSubscription});
  for (std::size_t i = 0; i < std::min(links.size(), mostLinks); ++i)
    codes.push_back({.Content = links[i], .Type = QrCode::Link, .Number = static_cast<int>(i) + 1});
  return codes;
}

std::optional<QrSheet> DrawQrSheet(const Texts& texts, const std::vector<QrCode>& codes) {
  const Html lineEnd("\r\n");
  Html legend = lineEnd + texts("tgbot.messages.qrLegendHeader");
  std::vector<Pattern> drawn;
  for (const QrCode& code : codes) {
    if (drawn.size() == mostCodes) break;
    Pattern pattern = encode(code.Content);
    if (!pattern) {
      logger::Warning("Failed to render a subscription QR: {}", std::strerror(errno));
      continue;
    }
    drawn.push_back(std::move(pattern));
    legend += lineEnd + legendLine(texts, code, drawn.size());
  }
  if (drawn.empty()) return {};

  const int count = static_cast<int>(drawn.size());
  const int width = std::min(count, columns);
  const int height = (count + columns - 1) / columns;
  const Image sheet = makeImage(width * step + gap, height * step + gap, white);
  if (!sheet) return {};
  for (int i = 0; i < count; ++i)
    draw(*sheet, *drawn[static_cast<std::size_t>(i)], i % columns * step + gap, i / columns * step + gap);
  std::string picture = toPng(sheet);
  if (picture.empty()) {
    logger::Warning("Failed to encode the QR sheet: out of memory");
    return {};
  }
  return QrSheet{.Picture = std::move(picture), .Legend = legend + lineEnd};
}

}  // namespace notify::telegram
