#include "servers/mtproto/proxy/records.h"

#include "servers/relay/address.h"

namespace servers::mtproto {
namespace {

constexpr std::size_t longestEncrypted = LongestRecord + 256;

}  // namespace

std::string RecordHeader(RecordType type, std::uint16_t version, std::size_t length) {
  std::string header{static_cast<char>(type)};
  AppendShort(header, version);
  AppendShort(header, static_cast<std::uint16_t>(length));
  return header;
}

void AppendRecords(std::string& records, std::string_view bytes) {
  while (!bytes.empty()) {
    const std::string_view part = bytes.substr(0, LongestRecord);
    records += RecordHeader(RecordType::Data, Tls12, part.size());
    records += part;
    bytes.remove_prefix(part.size());
  }
}

Result<void> RecordReader::Read(std::string_view bytes, std::string& data) {
  while (!bytes.empty()) {
    std::string_view part = bytes.substr(0, left_ > 0 ? left_ : RecordHeaderSize - header_.size());
    bytes.remove_prefix(part.size());
    if (left_ > 0) {
      if (!isSkipped_) data += part;
      left_ -= part.size();
      continue;
    }
    header_ += part;
    if (header_.size() == RecordHeaderSize) TRY(beginRecord());
  }
  return {};
}

Result<void> RecordReader::beginRecord() {
  const std::string header = std::exchange(header_, "");
  isSkipped_ = !std::exchange(hasBegun_, true) && ChangeOfCipher.starts_with(header);
  FieldReader reader(header);
  const auto type = static_cast<RecordType>(reader.Byte());
  const std::uint16_t version = reader.Short();
  left_ = reader.Short();
  if (!isSkipped_ && (type != RecordType::Data || version != Tls12 || left_ > longestEncrypted))
    return Fail("no record of data");
  return {};
}

}  // namespace servers::mtproto
