// The bot's texts in the language of its settings, and moments as a clock of the panel's time zone shows
// them.
//
//   texts("tgbot.messages.subURL", {{"URL", url}}) + Code(link)
#pragma once

#include "base/time/time_zone.h"
#include "notify/telegram/chat/html.h"
#include "notify/telegram/chat/keyboard.h"
#include "web/languages.h"

namespace notify::telegram {

class Texts {
 public:
  using Parameters = web::Languages::Parameters;

  Texts(const web::Languages& languages, std::string language, TimeZone zone = TimeZone())
      : languages_(languages), language_(std::move(language)), zone_(zone) {}

  // The values are plain text and get escaped.
  Html operator()(std::string_view id, Parameters parameters = {}) const {
    return Html::FromMarkup(languages_.Html(language_, id, parameters));
  }

  // Returns the text without tags, for buttons and popups.
  std::string Plain(std::string_view id, Parameters parameters = {}) const {
    return PlainText((*this)(id, parameters));
  }

  const TimeZone& Zone() const { return zone_; }

  // "2026-01-31 14:05:09"
  std::string Time(UnixMs moment) const { return FormatTime(moment, zone_); }

  Button MakeButton(std::string_view id, std::string data) const {
    return {.Label = Plain(id), .Data = std::move(data)};
  }

 private:
  const web::Languages& languages_;
  const std::string language_;
  const TimeZone zone_;
};

}  // namespace notify::telegram
