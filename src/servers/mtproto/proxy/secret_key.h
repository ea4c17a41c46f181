// The key in a client's secret, prepared for trying thousands of them on one message.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace servers::mtproto {

class SecretKey {
 public:
  static constexpr std::size_t Size = 16;

  // `bytes` must have that size.
  explicit SecretKey(std::string_view bytes);

  const std::string& Bytes() const { return bytes_; }

  // Returns the HMAC-SHA256 of the parts, one after the other, in 32 bytes.
  std::string Sign(std::string_view first, std::string_view second = {}) const;

  bool operator==(const SecretKey& other) const { return bytes_ == other.bytes_; }

 private:
  using State = std::array<std::uint32_t, 8>;  // of SHA-256, after one block

  std::string bytes_;
  State inner_;
  State outer_;
};

}  // namespace servers::mtproto
