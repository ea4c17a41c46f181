// A client as requests send him.
#pragma once

#include "model/clients/client.h"

// Requests may send back what an answer showed, a ClientRecord: its numeric "id" is ignored and its "uuid"
// counts, and "allowedIPs" may be one text.
struct SentClient : Client {
  std::optional<std::int64_t> LimitHwid;

  static std::span<const Field> Fields();
};
