// What apps and links may still know of inbounds that have changed since.
#pragma once

#include "base/json/fields.h"
#include "base/json/json.h"
#include "model/clients/service.h"

// What apps are told of an inbound and need to connect: by the name of each part, such as "port", the hashes
// of its values. Of several in "alpn" they need one, of all other parts each.
using ToldParts = json::object;

// Returns the parts that keep whoever was told `before` from connecting now.
std::vector<std::string> Disagreements(const ToldParts& before, const ToldParts& now);

// What was told of an inbound until a change that cut off whoever had been told before.
struct EarlierInbound : ToldPeriod {
  std::int64_t Id = 0;
  std::int64_t InboundId = 0;
  std::string Told;  // ToldParts
  bool IsVoid = false;  // whoever was told it can't connect now

  bool operator==(const EarlierInbound&) const = default;

  static constexpr const char* Table = "earlier_inbounds";
  static std::span<const Field> Fields();
};
