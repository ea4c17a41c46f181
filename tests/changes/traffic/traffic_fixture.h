// ChangesTest with the wing of traffic.
#pragma once

#include <gmock/gmock.h>

#include "changes/changes_fixture.h"
#include "wiring/traffic.h"

namespace test {

inline constexpr UnixMs Day = 86'400'000;

class TrafficTest : public ChangesTest {
 protected:
  void SetUp() override;
  void TearDown() override;

  void EnforceLimits() override { Traffic().Charge.EnforceLimits(); }

  wiring::Traffic& Traffic() { return *traffic_; }
  core::XrayService& Xray() { return core_->Xray; }

  // Returns Named(email) with the quota, expiry, renewal, reset policy and Enable of `limits`.
  static Client Limited(const std::string& email, const Client& limits);

  // Charges downloaded bytes to clients, and returns whether that disabled any.
  bool Use(const std::map<std::string, std::int64_t>& bytesByEmail = {});

  ClientTraffic Row(const std::string& email);

  // Returns "on" or "off", the expiry relative to Now, and the bytes used: "on, 30 days left, 0 bytes". Fails
  // the test unless the traffic row, the directory and all entries agree.
  std::string State(const std::string& email);

 private:
  std::optional<wiring::Core> core_;
  std::optional<wiring::Outside> outside_;
  std::optional<wiring::Traffic> traffic_;
};

}  // namespace test
