// What inbounds were before, as apps and links may still know them.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

// What was told of an inbound until a change that cut off whoever had been told before.
struct EarlierInbound {
  std::int64_t Id = 0;
  std::int64_t InboundId = 0;
  UnixMs Since = 0;
  UnixMs Until = 0;
  std::string Form;  // the inbound as JSON, without clients; "" if it can't come back
  bool IsVoid = false;  // whoever knows this form can't connect now

  bool operator==(const EarlierInbound&) const = default;

  static constexpr const char* Table = "earlier_inbounds";
  static std::span<const Field> Fields();
};
