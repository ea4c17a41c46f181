// The bot's texts in the language of its settings.
//
//   texts("tgbot.messages.subURL", {{"URL", url}}) + Code(link)
#pragma once

#include "notify/telegram/chat/html.h"
#include "notify/telegram/chat/keyboard.h"
#include "web/languages.h"

namespace notify::telegram {

class Texts {
 public:
  using Parameters = web::Languages::Parameters;

  Texts(const web::Languages& languages, std::string language)
      : languages_(languages), language_(std::move(language)) {}

  // The values are plain text and get escaped.
  Html operator()(std::string_view id, Parameters parameters = {}) const {
    return Html::FromMarkup(languages_.Html(language_, id, parameters));
  }

  // Returns the text without tags, for buttons and popups.
  std::string Plain(std::string_view id, Parameters parameters = {}) const {
    return PlainText((*this)(id, parameters));
  }

  Button MakeButton(std::string_view id, std::string data) const {
    return {.Label = Plain(id), .Data = std::move(data)};
  }

 private:
  const web::Languages& languages_;
  const std::string language_;
};

}  // namespace notify::telegram
