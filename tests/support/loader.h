// A configuration loader that needs no core. It accepts everything except outbounds with a member "refused",
// whose text becomes the error.
#pragma once

#include "core/program/loader.h"

namespace test {

struct Loader final : core::Loader {
  int Asked = 0;  // the number of outbounds validated so far

  Result<core::BuiltPieces> Build(const core::Pieces&) override { return core::BuiltPieces(); }
  Result<void> TestConfig(const std::string&) override { return {}; }

  std::vector<Result<void>> ValidateOutbounds(const std::vector<RawJson>& outbounds) override {
    std::vector<Result<void>> verdicts;
    for (const RawJson& text : outbounds) {
      ++Asked;
      const json::value outbound = ParseJson(text.Text).value();
      const std::string_view reason = FindText(outbound, "refused");
      if (reason.empty()) verdicts.emplace_back();
      else verdicts.push_back(Fail("{}", reason));
    }
    return verdicts;
  }
};

}  // namespace test
