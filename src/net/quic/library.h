// Conversions between our values and those of ngtcp2. Internal to net/quic.
#pragma once

#include <ngtcp2/ngtcp2.h>

#include "base/c_library.h"
#include "base/random.h"
#include "net/io/loop.h"
#include "net/io/socket_address.h"

namespace net::quic {

// The most bytes of a UDP payload, in both directions.
inline constexpr std::size_t LargestPacket = 1500;

inline std::string_view TextOf(const std::uint8_t* bytes, std::size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

inline std::string_view TextOf(const ngtcp2_cid& id) { return TextOf(id.data, id.datalen); }

inline ngtcp2_cid RandomId(std::size_t size) {
  ngtcp2_cid id;
  ngtcp2_cid_init(&id, BytesOf(RandomBytes(size)), size);
  return id;
}

inline ngtcp2_duration DurationOf(std::chrono::nanoseconds time) { return time.count(); }

inline ngtcp2_tstamp Timestamp() { return DurationOf(std::chrono::steady_clock::now().time_since_epoch()); }

// The library's "never" becomes Moment::max.
inline Moment MomentOf(ngtcp2_tstamp time) {
  return Moment(std::chrono::nanoseconds(std::min<ngtcp2_tstamp>(time, INT64_MAX)));
}

inline Path PathOf(const ngtcp2_path& path) {
  return {EndpointOf(*path.local.addr), EndpointOf(*path.remote.addr)};
}

// A path of the library with the addresses that it points to. The library may write another path into it.
class NativePath {
 public:
  explicit NativePath(const Path& path = {})
      : local_(SocketAddress::Of(path.Local)), remote_(SocketAddress::Of(path.Remote)) {}
  NativePath(const NativePath&) = delete;

  ngtcp2_path* Get() { return &path_; }

 private:
  SocketAddress local_;
  SocketAddress remote_;
  ngtcp2_path path_{{&local_.Any, local_.Size()}, {&remote_.Any, remote_.Size()}};
};

}  // namespace net::quic
