#include "net/netstack/tcp/segment.h"

#include "net/netstack/ip/bytes.h"

namespace net::netstack {
namespace {

enum : std::uint8_t {
  endOfOptions = 0,
  padding = 1,
  segmentSizeOption = 2,
  windowShiftOption = 3,
  sackAllowedOption = 4,
  sackOption = 5,
  timestampOption = 8
};
constexpr std::uint8_t largestShift = 14;

// All systems begin the options with these bytes if they only add the timestamp or a SACK.
constexpr std::string_view timestampBegin("\1\1\x08\x0a", 4);

// Returns the option's value, or nullopt if it is absent or follows a malformed one.
std::optional<std::string_view> findOption(std::string_view options, std::uint8_t wanted) {
  while (options.size() >= 2 && Read8(options, 0) != endOfOptions) {
    const std::uint8_t kind = Read8(options, 0);
    const std::size_t size = kind == padding ? 1 : Read8(options, 1);
    if (kind != padding && (size < 2 || size > options.size())) break;
    if (kind == wanted) return options.substr(2, size - 2);
    options.remove_prefix(size);
  }
  return std::nullopt;
}

}  // namespace

Terms Terms::Read(std::string_view options) {
  Terms terms;
  const auto size = findOption(options, segmentSizeOption), shift = findOption(options, windowShiftOption);
  if (size && size->size() == 2) terms.SegmentSize = Read16(*size, 0);
  if (shift && shift->size() == 1) terms.WindowShift = std::min(Read8(*shift, 0), largestShift);
  terms.AllowsSack = findOption(options, sackAllowedOption).has_value();
  if (const auto stamps = findOption(options, timestampOption); stamps && stamps->size() == 8)
    terms.Timestamp = Read32(*stamps, 0);
  return terms;
}

std::string Terms::Write() const {
  std::string options{segmentSizeOption, 4, 0, 0};
  Write16(&options[2], SegmentSize);
  if (WindowShift) options += {padding, windowShiftOption, 3, static_cast<char>(*WindowShift)};
  if (AllowsSack) options += {padding, padding, sackAllowedOption, 2};
  if (Timestamp) options += TimestampOption(*Timestamp);
  return options;
}

std::string TimestampOption(std::uint32_t returned) {
  std::string option(timestampBegin);
  option.resize(Segment::TimestampSize);
  Write32(&option[4], 1);
  Write32(&option[8], returned);
  return option;
}

std::array<SackBlock, 4> Segment::SackBlocks() const {
  std::array<SackBlock, 4> blocks;
  if (Options.empty()) return blocks;
  const std::string_view value = findOption(Options, sackOption).value_or("");
  for (std::size_t i = 0; i < std::min(value.size() / 8, blocks.size()); ++i)
    blocks[i] = {Read32(value, 8 * i), Read32(value, 8 * i + 4)};
  return blocks;
}

bool Segment::ReportsDuplicate() const {
  const auto blocks = SackBlocks();
  if (blocks[0].Begin == blocks[0].End) return false;
  const bool isInSecond = blocks[0].Begin - blocks[1].Begin < blocks[1].End - blocks[1].Begin;
  return Precedes(blocks[0].Begin, Acknowledged) || isInSecond;
}

void Segment::WriteHeader(char* to) const {
  Write16(to, Path.Remote.Port);
  Write16(to + 2, Path.Local.Port);
  Write32(to + 4, Sequence);
  Write32(to + 8, Acknowledged);
  Write16(to + 12, (HeaderSize + Options.size()) / 4 << 12 | Flags);
  Write16(to + 14, Window);
  Write32(to + 16, 0);
  std::ranges::copy(Options, to + HeaderSize);
}

std::optional<Segment> ParseSegment(const Packet& packet) {
  const std::string_view bytes = packet.Payload;
  if (bytes.size() < Segment::HeaderSize) return std::nullopt;
  const std::size_t headerSize = (Read8(bytes, 12) >> 4) * 4;
  if (headerSize < Segment::HeaderSize || headerSize > bytes.size() || PayloadChecksum(packet) != 0)
    return std::nullopt;

  const Path path{{packet.Destination, Read16(bytes, 2)}, {packet.Source, Read16(bytes, 0)}};
  if (path.Local.Port == 0 || path.Remote.Port == 0) return std::nullopt;
  std::string_view options = bytes.substr(Segment::HeaderSize, headerSize - Segment::HeaderSize);
  std::optional<std::uint32_t> timestamp;
  if (options.size() >= Segment::TimestampSize && options.starts_with(timestampBegin)) {
    timestamp = Read32(options, 4);
    options.remove_prefix(Segment::TimestampSize);
  }
  const std::uint8_t flags = Read8(bytes, 13) & (Segment::Fin | Segment::Syn | Segment::Rst | Segment::Ack);
  return Segment{.Path = path,
                 .Sequence = Read32(bytes, 4),
                 .Acknowledged = Read32(bytes, 8),
                 .Flags = flags,
                 .Window = Read16(bytes, 14),
                 .Options = options,
                 .Payload = bytes.substr(headerSize),
                 .IsPushed = (Read8(bytes, 13) & Segment::Push) != 0,
                 .Timestamp = timestamp};
}

void SendReset(Outbox& outbox, const Segment& stray) {
  if (stray.Has(Segment::Rst)) return;
  Segment reset{.Path = {stray.Path.Remote, stray.Path.Local}, .Flags = Segment::Rst};
  if (stray.Has(Segment::Ack)) {
    reset.Sequence = stray.Acknowledged;
  } else {
    reset.Flags |= Segment::Ack;
    reset.Acknowledged =
        stray.Sequence + stray.Payload.size() + stray.Has(Segment::Syn) + stray.Has(Segment::Fin);
  }
  outbox.Add(stray.Path.Local.Ip, stray.Path.Remote.Ip, Protocol::Tcp, Segment::HeaderSize,
             [&](std::span<char> header) { reset.WriteHeader(header.data()); });
}

}  // namespace net::netstack
