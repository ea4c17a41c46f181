// The pictures that the bot draws, as PNG files.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "notify/telegram/chat/texts.h"

namespace notify::telegram {

// The picture of a bot without an avatar. "" if it can't be drawn.
const std::string& DarkTile();

// A QR code of a client's addresses.
struct QrCode {
  enum Kind { Subscription, JsonSubscription, Link };

  std::string Content;
  Kind Type = Subscription;
  int Number = 0;  // for a link, its place among the client's links, from 1
};

// Returns up to six codes: the subscription, its JSON form unless that is "", and the first links.
std::vector<QrCode> ChooseQrCodes(const std::string& subscription, const std::string& json,
                                  const std::vector<std::string>& links);

struct QrSheet {
  std::string Picture;
  Html Legend;  // numbers the codes as they stand in the picture, row by row
};

// Leaves out a code whose content is too long, which is logged. Returns nullopt if none is left.
std::optional<QrSheet> DrawQrSheet(const Texts& texts, const std::vector<QrCode>& codes);

}  // namespace notify::telegram
