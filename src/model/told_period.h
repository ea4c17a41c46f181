#pragma once

#include "base/time/time.h"

// Some apps and links know an inbound by what was told of it in this period.
struct ToldPeriod {
  UnixMs Since = 0;
  UnixMs Until = 0;

  bool Has(UnixMs moment) const { return Since <= moment && moment < Until; }
  bool operator==(const ToldPeriod&) const = default;
};
