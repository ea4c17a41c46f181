#include "net/netstack/tcp/control_block.h"

#include <cstdlib>
#include <mutex>

#include <lwip/priv/tcp_priv.h>

#include "base/logging/logger.h"
#include "base/random.h"
#include "net/netstack/ip/bytes.h"

namespace net::netstack {
namespace {

static_assert(ControlBlock::TickLength.count() == TCP_SLOW_INTERVAL);

constexpr int firstTimeout = std::chrono::seconds(1) / ControlBlock::TickLength;
constexpr u16_t smallestSegment = 256;  // whatever the peer asks for
constexpr std::size_t segmentOverhead = 256;  // bytes of headers and bookkeeping
constexpr std::size_t largestWrite = 0xffff;
constexpr std::size_t v6Surcharge = 20;  // lwIP assumes an IPv4 header, which is this much shorter

// What malloc keeps ready for a thread is smaller than a segment, and all else takes it far longer. So the
// memory of segments is kept here.
struct Block {
  static constexpr std::size_t Size = 2048;
  static constexpr std::size_t Smallest = 1024;  // of what is worth it
#ifdef __SANITIZE_ADDRESS__  // it finds no misuse of memory that is kept
  static constexpr std::size_t MostSpare = 0;
#else
  static constexpr std::size_t MostSpare = 2048;
#endif

  Block* NextSpare;
  bool IsForSegment;
};
constexpr std::size_t blockHeader = 16;
static_assert(sizeof(Block) <= blockHeader);

// The address that lwIP sees at both ends of every connection.
constexpr ip_addr_t placeholder{PP_HTONL(LWIP_MAKEU32(192, 0, 2, 1))};

// The mutex guards all of lwIP and the variables below it.
std::mutex mutex;
netif interface;  // its state is the block whose turn it is
Block* spareBlocks = nullptr;
std::size_t spareCount = 0;
tcp_pcb_listen listener{.state = LISTEN, .accept = [](void*, tcp_pcb*, err_t) -> err_t { return ERR_OK; }};

}  // namespace

// Holds the mutex and keeps one connection in lwIP's lists for as long as it exists.
class ControlBlock::Turn {
 public:
  explicit Turn(ControlBlock& block) : block_(block), lock_(mutex) {
    interface.state = &block;
    interface.mtu = block.mtu_ - (block.path_.Local.Ip.IsV4() ? 0 : v6Surcharge);
    (block && block.IsInTimeWait() ? tcp_tw_pcbs : tcp_active_pcbs) = block.pcb_;
  }

  // A connection that is in neither list has been freed.
  ~Turn() {
    block_.pcb_ = tcp_active_pcbs ? tcp_active_pcbs : tcp_tw_pcbs;
    tcp_active_pcbs = tcp_tw_pcbs = tcp_listen_pcbs.pcbs = nullptr;
  }

 private:
  ControlBlock& block_;
  const std::lock_guard<std::mutex> lock_;
};

bool ControlBlock::IsOpening() const { return pcb_->state < ESTABLISHED; }

bool ControlBlock::IsInTimeWait() const { return pcb_->state == TIME_WAIT; }

bool ControlBlock::NeedsTicks() const { return pcb_->unacked || pcb_->unsent; }

std::size_t ControlBlock::Unsent() const {
  return pcb_->unsent ? pcb_->snd_lbb - lwip_ntohl(pcb_->unsent->tcphdr->seqno) : 0;
}

std::size_t ControlBlock::Undelivered() const {
  const std::uint32_t unacknowledged = pcb_->snd_lbb - pcb_->lastack;
  return unacknowledged > 0 && pcb_->flags & TF_FIN ? unacknowledged - 1 : unacknowledged;
}

std::size_t ControlBlock::Memory() const { return pcb_->snd_queuelen * (pcb_->mss + segmentOverhead); }

std::size_t ControlBlock::Room() const {
  constexpr int spareSegments = 8;  // for the FIN, and for segments that lwIP splits
  const int segments = std::max(TCP_SND_QUEUELEN - spareSegments - pcb_->snd_queuelen, 0);
  return std::min<std::size_t>(pcb_->snd_buf, segments * pcb_->mss);
}

void ControlBlock::Connect() {
  {
    const Turn turn(*this);
    tcp_pcb* const pcb = tcp_new();
    if (!pcb) return;
    pcb->local_ip = placeholder;
    pcb->local_port = path_.Local.Port;
    if (tcp_connect(pcb, &placeholder, path_.Remote.Port, nullptr) != ERR_OK) tcp_abort(pcb);
  }
  if (pcb_) prepare();
}

void ControlBlock::Accept(const Segment& syn) {
  feed(syn);
  if (pcb_) prepare();
}

void ControlBlock::prepare() {
  tcp_nagle_disable(pcb_);
  pcb_->rto = pcb_->sv = firstTimeout;
  // Without a callback lwIP would close its own direction when the peer's FIN arrives.
  pcb_->recv = [](void*, tcp_pcb*, pbuf*, err_t) -> err_t { return ERR_OK; };
}

bool ControlBlock::IsStray(const Segment& segment) const {
  // lwIP validates these itself.
  if (IsOpening() || segment.Has(Segment::Syn) || segment.Has(Segment::Rst)) return false;
  const bool isSequenceNear = segment.Sequence - pcb_->rcv_nxt + pcb_->rcv_wnd <= 2 * pcb_->rcv_wnd;
  const bool acknowledgesSentBytes = pcb_->snd_nxt - segment.Acknowledged <= 2 * TCP_SND_BUF;
  return !isSequenceNear || !acknowledgesSentBytes;
}

void ControlBlock::Input(const Segment& segment) {
  const bool wasOpening = IsOpening();
  if (pcb_->state == SYN_RCVD && segment.Has(Segment::Syn) && !segment.Opens()) return;

  // lwIP would accept a new segment size at any time, and then fail its own assertions.
  const bool answersSyn = pcb_->state == SYN_SENT && segment.Flags == (Segment::Syn | Segment::Ack) &&
                          segment.Acknowledged == pcb_->snd_nxt;
  Segment header = segment;
  if (!answersSyn) header.Options = {};
  header.Flags &= ~Segment::Fin;
  feed(header);
  if (pcb_ && wasOpening && !IsOpening()) settleSegmentSize();
}

// lwIP limits segments to half of the largest window that it has seen. If that limit changed later, tcp_write
// could fail an assertion, so it is raised to a full segment from the start.
void ControlBlock::settleSegmentSize() {
  pcb_->mss = std::max(pcb_->mss, smallestSegment);
  pcb_->snd_wnd_max = std::max<tcpwnd_size_t>(pcb_->snd_wnd_max, 2 * pcb_->mss);
}

void ControlBlock::InputFin() {
  feed({.Path = path_,
        .Sequence = pcb_->rcv_nxt,
        .Acknowledged = pcb_->lastack,
        .Flags = Segment::Fin | Segment::Ack,
        .Window = TCPWND_MIN16(pcb_->snd_wnd >> pcb_->snd_scale)});
}

void ControlBlock::feed(const Segment& header) {
  const Turn turn(*this);
  // lwIP reads one byte beyond the header if the last option is cut off before its length.
  const std::size_t size = Segment::HeaderSize + header.Options.size();
  pbuf* const buffer = pbuf_alloc(PBUF_RAW, size + 1, PBUF_RAM);
  if (!buffer) return;
  pbuf_put_at(buffer, size, 0);
  buffer->len = buffer->tot_len = size;
  header.WriteHeader(static_cast<char*>(buffer->payload));
  if (pcb_) {
    // The Sender detects losses and measures round trips, so lwIP must do neither, nor send on its own.
    pcb_->cwnd = pcb_->ssthresh = pcb_->dupacks = pcb_->rttest = 0;
  } else {
    listener.local_port = path_.Local.Port;
    tcp_listen_pcbs.listen_pcbs = &listener;
  }
  tcp_input(buffer, &interface);
}

bool ControlBlock::Tick() {
  // Only a closed window is probed. lwIP would cut a segment for a small one without regard to what is
  // acknowledged.
  if (pcb_->snd_wnd > 0) pcb_->persist_backoff = 0;
  if (pcb_->state == SYN_SENT) pcb_->nrtx = 0;  // the caller has a deadline of its own
  const u8_t timeouts = pcb_->nrtx;
  const u8_t lastVisit = pcb_->last_timer;
  // lwIP numbers its timer runs in 8 bits, and skips a connection that already carries the current number.
  while (pcb_ && pcb_->last_timer == lastVisit) {
    const Turn turn(*this);
    pcb_->tmr = tcp_ticks;  // all connections share that clock, so no timeout may depend on it
    tcp_slowtmr();
  }
  return pcb_ && pcb_->nrtx != timeouts;
}

std::size_t ControlBlock::Write(std::string_view bytes) {
  const Turn turn(*this);
  std::size_t taken = 0;
  while (taken < bytes.size()) {
    const std::string_view part = bytes.substr(taken, largestWrite);
    if (tcp_write(pcb_, part.data(), part.size(), TCP_WRITE_FLAG_COPY) != ERR_OK) break;
    taken += part.size();
  }
  return taken;
}

void ControlBlock::CloseWrite() {
  const Turn turn(*this);
  tcp_shutdown(pcb_, 0, 1);
}

void ControlBlock::Output(std::size_t allowance, tcp_seg* newest) {
  if (!pcb_->unsent && !(pcb_->flags & TF_ACK_NOW)) return;
  const Turn turn(*this);
  if (pcb_->unsent && !pcb_->unacked && pcb_->snd_wnd > 0) {
    // No ACK is under way that could widen the window, so the first segment is cut to fit.
    const u32_t fitting = pcb_->lastack + pcb_->snd_wnd - lwip_ntohl(pcb_->unsent->tcphdr->seqno);
    if (fitting < pcb_->unsent->len) tcp_split_unsent_seg(pcb_, fitting);
  }
  // lwIP counts its window from the last acknowledged byte.
  const auto sent = static_cast<std::int32_t>(pcb_->snd_lbb - Unsent() - pcb_->lastack);
  pcb_->cwnd = std::max(sent, 0) + allowance;
  // lwIP would walk all unacknowledged segments to find the last one.
  tcp_seg* const oldest = std::exchange(pcb_->unacked, newest);
  tcp_output(pcb_);
  if (oldest) pcb_->unacked = oldest;
  pcb_->cwnd = 0;
}

void ControlBlock::Resend(tcp_seg& segment) {
  segment.tcphdr->ackno = lwip_htonl(pcb_->rcv_nxt);
  segment.tcphdr->wnd = lwip_htons(TCPWND_MIN16(pcb_->rcv_ann_wnd >> pcb_->rcv_scale));
  Emit({reinterpret_cast<char*>(segment.tcphdr), Segment::HeaderSize + segment.len});
}

void ControlBlock::SendAck() {
  const Turn turn(*this);
  tcp_send_empty_ack(pcb_);
}

void ControlBlock::Abort() {
  const Turn turn(*this);
  tcp_abort(pcb_);
}

// Lowers the segment size that the SYN announces. lwIP puts that option first.
void ControlBlock::limitPeer(std::span<char> syn) const {
  const std::size_t headers = Segment::HeaderSize + (path_.Local.Ip.IsV4() ? 20 : 40);
  const std::size_t most = outbox_.Limits().LargestFromPeers - headers;
  char* const announced = &syn[Segment::HeaderSize + 2];
  if (Read16({announced, 2}, 0) > most) Write16(announced, most);
}

void ControlBlock::Emit(std::span<char> segment) {
  tcp_hdr* const header = reinterpret_cast<tcp_hdr*>(segment.data());
  // After a window probe lwIP numbers its ACKs beyond the peer's window, where the peer would discard them.
  if (TCPH_FLAGS(header) == TCP_ACK && segment.size() == TCPH_HDRLEN_BYTES(header) && !IsOpening()) {
    const u32_t windowEnd = pcb_->lastack + pcb_->snd_wnd;
    if (Precedes(windowEnd, pcb_->snd_nxt)) header->seqno = lwip_htonl(windowEnd);
  }
  if (TCPH_FLAGS(header) & TCP_SYN) limitPeer(segment);
  outbox_.Add(path_.Local.Ip, path_.Remote.Ip, Protocol::Tcp, segment, mtu_);
}

// What lwIP's TCP expects of the parts of lwIP that are not compiled, and of its platform.
extern "C" {

ip_globals ip_data{.current_netif = &interface,
                   .current_input_netif = &interface,
                   .current_iphdr_src = placeholder,
                   .current_iphdr_dest = placeholder};
extern const ip_addr_t ip_addr_any{};

netif* ip4_route(const ip4_addr_t*) { return &interface; }
netif* netif_get_by_index(u8_t) { return &interface; }
u8_t ip4_addr_isbroadcast_u32(u32_t, const netif*) { return 0; }
void tcp_timer_needed() {}

err_t ip4_output_if(pbuf* segment, const ip4_addr_t*, const ip4_addr_t*, u8_t, u8_t, u8_t, netif*) {
  static_cast<ControlBlock*>(interface.state)->Emit({static_cast<char*>(segment->payload), segment->len});
  return ERR_OK;
}

void* netstack_allocate(std::size_t size) {
  const bool isForSegment = size >= Block::Smallest && size <= Block::Size - blockHeader;
  Block* block = isForSegment ? spareBlocks : nullptr;
  if (block) {
    spareBlocks = block->NextSpare;
    --spareCount;
  } else {
    block = static_cast<Block*>(std::malloc(isForSegment ? Block::Size : size + blockHeader));
    if (!block) return nullptr;
    block->IsForSegment = isForSegment;
  }
  return reinterpret_cast<char*>(block) + blockHeader;
}

void netstack_free(void* memory) {
  auto* const block = reinterpret_cast<Block*>(static_cast<char*>(memory) - blockHeader);
  if (!block->IsForSegment || spareCount >= Block::MostSpare) return std::free(block);
  block->NextSpare = spareBlocks;
  spareBlocks = block;
  ++spareCount;
}

std::uint32_t netstack_random() { return RandomBelow(1LL << 32); }

void netstack_assertion_failed(const char* message) {
  logger::Error("TCP stack: assertion failed: {}", message);
  std::abort();
}

}  // extern "C"

}  // namespace net::netstack
