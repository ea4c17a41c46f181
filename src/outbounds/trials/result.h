// The outcome of testing one outbound, as the pages get it.
#pragma once

#include "base/json/fields.h"

namespace outbounds {

struct TestEndpointResult {
  std::string Address;
  bool Success = false;
  std::int64_t Delay = 0;  // in milliseconds
  std::string Error;

  static std::span<const Field> Fields();
};

// How the internet sees the traffic of an outbound.
struct TestEgressResult {
  std::string IPv4;
  std::string IPv6;
  std::string Country;
  std::string Warp;  // "on" if it comes through Cloudflare WARP

  static std::span<const Field> Fields();
  bool operator==(const TestEgressResult&) const = default;
};

struct TestOutboundResult {
  std::string Tag;
  bool Success = false;
  std::int64_t Delay = 0;  // in milliseconds
  std::string Error;
  // What a test must wait for: "save" if the outbound has to be stored first, "consent" if the test would cut
  // off others, and otherwise "".
  std::string Needs;
  std::string Mode;  // "tcp", "http" or "real"
  std::int64_t HTTPStatus = 0;
  std::int64_t ConnectMs = 0;  // 0 if unknown
  std::int64_t TLSMs = 0;  // 0 if unknown
  std::int64_t TTFBMs = 0;  // until the first byte of the answer; 0 if unknown
  std::vector<TestEndpointResult> Endpoints;  // only for "tcp"
  std::optional<TestEgressResult> Egress;  // only for "http"

  static std::span<const Field> Fields();
};

}  // namespace outbounds
