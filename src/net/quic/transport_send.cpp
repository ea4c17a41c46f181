// How a transport fills packets and hands them to its socket.
#include "net/quic/transport.h"

namespace net::quic {
namespace {

constexpr std::size_t largestBurst = 64000;  // what one system call takes

// The first byte, the longest packet number and the authentication tag; the connection id comes on top.
constexpr std::size_t packetOverhead = 1 + 4 + 16;
constexpr std::size_t datagramFrameOverhead = 1 + 2;

// Lays packets back to back, and sends together those that have the same path and size.
class Burst {
 public:
  explicit Burst(Transport::Host& host) : host_(host) {}

  std::size_t Size() const { return end_; }

  // Where the next packet is to be written.
  std::span<std::uint8_t> Room() { return {bytes_ + end_, LargestPacket}; }

  void Add(const ngtcp2_path& path, std::size_t size) {
    if (end_ > start_ && (size > segment_ || !ngtcp2_path_eq(&path, path_.Get()))) Flush();
    if (end_ == start_) {
      ngtcp2_path_copy(path_.Get(), &path);
      segment_ = size;
    }
    end_ += size;
    if (size < segment_) Flush();
  }

  void Flush() {
    if (end_ > start_) host_.Send(PathOf(*path_.Get()), TextOf(bytes_ + start_, end_ - start_), segment_);
    start_ = end_;
  }

 private:
  Transport::Host& host_;
  NativePath path_;
  std::size_t start_ = 0;  // of the packets that are not sent yet
  std::size_t end_ = 0;
  std::size_t segment_ = 0;
  std::uint8_t bytes_[largestBurst];
};

ngtcp2_vec vectorOf(std::string_view bytes) {
  return {const_cast<std::uint8_t*>(BytesOf(bytes)), bytes.size()};
}

}  // namespace

std::size_t Transport::LargestDatagram() const {
  const auto* peer = native_ ? ngtcp2_conn_get_remote_transport_params(native_.get()) : nullptr;
  if (!peer || peer->max_datagram_frame_size <= datagramFrameOverhead) return 0;
  const std::size_t frame = ngtcp2_conn_get_path_max_tx_udp_payload_size(native_.get()) - packetOverhead -
                            ngtcp2_conn_get_dcid(native_.get())->datalen;
  return std::min<std::uint64_t>(frame, peer->max_datagram_frame_size) - datagramFrameOverhead;
}

// One burst in a turn. If there is more to send, the library's pacing sets the time of the next.
void Transport::send() {
  const ngtcp2_tstamp now = Timestamp();
  const std::size_t quantum =
      std::min(ngtcp2_conn_get_send_quantum(native_.get()), largestBurst - LargestPacket);
  Burst burst(*host_);
  NativePath path;
  while (burst.Size() < quantum) {
    const ngtcp2_ssize size = writePacket(path.Get(), burst.Room(), now);
    if (size < 0) return fail(size);
    if (size == 0) break;
    burst.Add(*path.Get(), size);
  }
  burst.Flush();
  ngtcp2_conn_update_pkt_tx_time(native_.get(), now);
}

// Returns the packet's size, 0 if nothing may be sent now, or an error of the library. Datagrams and streams
// take turns, so that neither starves the other.
ngtcp2_ssize Transport::writePacket(ngtcp2_path* path, std::span<std::uint8_t> room, ngtcp2_tstamp now) {
  ngtcp2_ssize size = NGTCP2_ERR_WRITE_MORE;
  while (size == NGTCP2_ERR_WRITE_MORE) {
    StreamState* const stream = streams_.NextToSend();
    if (outgoing_.Front() && (datagramsTurn_ || !stream)) size = writeDatagram(path, room, now);
    else if (stream) size = writeStream(*stream, path, room, now);
    else size = ngtcp2_conn_write_pkt(native_.get(), path, nullptr, room.data(), room.size(), now);
  }
  return size;
}

ngtcp2_ssize Transport::writeDatagram(ngtcp2_path* path, std::span<std::uint8_t> room, ngtcp2_tstamp now) {
  // The path may have shrunk since it was queued. The library would wait for room for ever.
  const std::size_t largest = LargestDatagram();
  if (largest == 0 || outgoing_.Front()->size() > largest) {
    outgoing_.Pop();
    return NGTCP2_ERR_WRITE_MORE;
  }
  const ngtcp2_vec bytes = vectorOf(*outgoing_.Front());
  int taken = 0;
  const ngtcp2_ssize size =
      ngtcp2_conn_writev_datagram(native_.get(), path, nullptr, room.data(), room.size(), &taken,
                                  NGTCP2_WRITE_DATAGRAM_FLAG_MORE, 0, &bytes, bytes.len > 0, now);
  if (taken) {
    outgoing_.Pop();
    datagramsTurn_ = false;
  }
  return size;
}

ngtcp2_ssize Transport::writeStream(StreamState& stream, ngtcp2_path* path, std::span<std::uint8_t> room,
                                    ngtcp2_tstamp now) {
  const ngtcp2_vec bytes = vectorOf(stream.Outgoing.Next());
  const std::uint32_t flags =
      NGTCP2_WRITE_STREAM_FLAG_MORE | (stream.EndsWithNext() ? NGTCP2_WRITE_STREAM_FLAG_FIN : 0);
  ngtcp2_ssize taken = -1;
  const ngtcp2_ssize size = ngtcp2_conn_writev_stream(native_.get(), path, nullptr, room.data(), room.size(),
                                                      &taken, flags, stream.Id, &bytes, bytes.len > 0, now);
  // The only sign that the peer has stopped reading.
  if (size == NGTCP2_ERR_STREAM_SHUT_WR) {
    streams_.WasStopped(stream);
    return NGTCP2_ERR_WRITE_MORE;
  }
  if (taken >= 0) {
    streams_.Sent(stream, taken);
    datagramsTurn_ = true;
  }
  return size;
}

}  // namespace net::quic
