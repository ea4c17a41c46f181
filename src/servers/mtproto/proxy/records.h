// TLS records, in which both sides wrap what they send after the handshake. Their borders mean nothing.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace servers::mtproto {

enum class RecordType : std::uint8_t { ChangeOfCipher = 20, Handshake = 22, Data = 23 };

inline constexpr std::uint16_t Tls10 = 0x0301;
inline constexpr std::uint16_t Tls12 = 0x0303;  // also in all records of TLS 1.3 but a client's first

// The record that each side sends once, before its data.
inline constexpr std::string_view ChangeOfCipher{"\x14\x03\x03\x00\x01\x01", 6};

// The most bytes in a record that we send.
inline constexpr std::size_t LongestRecord = 16'384;

inline constexpr std::size_t RecordHeaderSize = 5;
std::string RecordHeader(RecordType type, std::uint16_t version, std::size_t length);

// Appends the bytes in records of data.
void AppendRecords(std::string& records, std::string_view bytes);

// Takes a client's records apart, as they arrive.
class RecordReader {
 public:
  // Appends the data that these bytes carry. Fails if they are no such records.
  Result<void> Read(std::string_view bytes, std::string& data);

 private:
  Result<void> beginRecord();

  std::string header_;  // of the next record, as far as it has arrived
  std::size_t left_ = 0;  // bytes of the current record
  bool isSkipped_ = false;  // the current record
  bool hasBegun_ = false;
};

}  // namespace servers::mtproto
