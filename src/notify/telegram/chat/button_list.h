// A list of buttons that Telegram takes, however many there are to choose from and however long their labels.
//
//   ButtonList list(2);
//   for (const ClientTraffic& client : clients)
//     if (!list.Add({.Label = client.Email, .Data = "client_get_usage " + ClientWord(client.Id)})) break;
#pragma once

#include "notify/telegram/chat/keyboard.h"

namespace notify::telegram {

class ButtonList {
 public:
  explicit ButtonList(std::size_t columns) : columns_(columns) {}

  // Cuts a long label. Returns false, and adds nothing, if there would be no room left for the few buttons
  // that a screen adds.
  bool Add(Button button);

  const ButtonRows& Rows() const { return rows_; }

 private:
  const std::size_t columns_;
  std::size_t count_ = 0;
  std::size_t size_ = 0;  // bytes
  ButtonRows rows_;
};

// Buttons to the pages of `size` entries around the one that begins with entry number `begin`. They send the
// code and where that page begins.
ButtonRow PageTurns(const std::string& code, std::size_t begin, std::size_t size, std::size_t count);

}  // namespace notify::telegram
