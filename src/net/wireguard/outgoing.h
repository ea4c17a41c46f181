// Seals datagrams and sends them in the order in which they were made. That takes most of a tunnel's time, so
// a busy loop leaves it to its partner. It belongs to the loop's thread.
#pragma once

#include <atomic>
#include <functional>
#include <vector>

#include "base/threads/guarded.h"
#include "net/io/endpoint.h"
#include "net/io/partner.h"
#include "net/wireguard/crypto.h"

namespace net::wireguard {

// What is left to do to a transport message before it may leave.
struct Sealing {
  const Secret& Key;
  std::uint64_t Counter;
  std::size_t Size;  // of the datagram's end that is sealed, in place; its last bytes are room for the tag
};

class Outgoing {
 public:
  // Datagrams to one peer that lie back to back, each of the same size but the last, which may be shorter. A
  // single one may be empty.
  class Run {
   public:
    bool IsEmpty() const { return count_ == 0; }

    // Whether a datagram of this size can join those that are there. `sealing` is null if it is ready to
    // leave.
    bool Takes(const Path& path, std::size_t size, const Sealing* sealing = nullptr) const;

    // Returns the room for the datagram, which the caller fills before anything else is done with the run.
    Buffer Add(const Path& path, std::size_t size, const Sealing* sealing = nullptr);

   private:
    friend class Outgoing;
    struct Unsealed {
      std::size_t Begin, Size;
      std::uint64_t Counter;
    };
    void seal(Aead& cipher);
    void clear();  // keeps the memory

    net::Path path_;
    std::size_t segmentSize_ = 0;
    std::size_t count_ = 0;
    std::string datagrams_;
    Secret key_;  // of those that are unsealed
    std::vector<Unsealed> unsealed_;
  };

  // Sends `datagrams`, each of `size` bytes. Called from this thread or the partner's, but never twice at
  // once.
  using Transmit = std::function<void(const Path& path, std::string_view datagrams, std::size_t size)>;

  // The partner must outlive it.
  Outgoing(Partner& partner, Transmit transmit) : partner_(partner), transmit_(std::move(transmit)) {}
  Outgoing(const Outgoing&) = delete;
  ~Outgoing() { Finish(); }

  // See Aead.
  void ForgetKey() { cipher_.ForgetKey(); }

  // Leaves the run empty. The partner helps only if this thread `isBusy`.
  void Send(Run& run, bool isBusy);

  // Waits until all has left.
  void Finish() { partner_.Finish(); }

 private:
  void leave(Run& run, Aead& cipher);

  Partner& partner_;
  const Transmit transmit_;
  Aead cipher_;  // of the owner's thread
  Aead partnersCipher_;
  std::atomic<std::size_t> waiting_ = 0;  // runs that the partner has yet to send

  Guarded<std::vector<Run>> spare_;  // empty ones, for their memory
};

}  // namespace net::wireguard
