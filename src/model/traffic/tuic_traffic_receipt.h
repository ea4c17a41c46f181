// A batch of TUIC traffic that has been booked.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct TuicTrafficReceipt {
  std::string ID;

  static constexpr const char* Table = "tuic_traffic_receipts";
  static constexpr int GivenKey = 1;
  static std::span<const Field> Fields();
};
