#include "outbounds/trials/result.h"

namespace outbounds {

std::span<const Field> TestEndpointResult::Fields() {
  static constexpr Field fields[] = {
      Key<&TestEndpointResult::Address>("address"),
      Key<&TestEndpointResult::Success>("success"),
      Key<&TestEndpointResult::Delay>("delay").Means("in milliseconds"),
      Key<&TestEndpointResult::Error>("error").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> TestEgressResult::Fields() {
  static constexpr Field fields[] = {
      Key<&TestEgressResult::IPv4>("ipv4").OmitEmpty(),
      Key<&TestEgressResult::IPv6>("ipv6").OmitEmpty(),
      Key<&TestEgressResult::Country>("country").OmitEmpty(),
      Key<&TestEgressResult::Warp>("warp").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> TestOutboundResult::Fields() {
  using R = TestOutboundResult;
  static constexpr Field fields[] = {
      Key<&R::Tag>("tag").OmitEmpty(),
      Key<&R::Success>("success"),
      Key<&R::Delay>("delay").Means("in milliseconds"),
      Key<&R::Error>("error").OmitEmpty(),
      Key<&R::Needs>("needs").OmitEmpty(),
      Key<&R::Mode>("mode").OmitEmpty(),
      Key<&R::HTTPStatus>("httpStatus").OmitEmpty(),
      Key<&R::ConnectMs>("connectMs").OmitEmpty(),
      Key<&R::TLSMs>("tlsMs").OmitEmpty(),
      Key<&R::TTFBMs>("ttfbMs").OmitEmpty(),
      Nested<&R::Endpoints>("endpoints").OmitEmpty(),
      Nested<&R::Egress>("egress").OmitEmpty(),
  };
  return fields;
}

}  // namespace outbounds
