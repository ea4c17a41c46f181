// Seals datagrams and sends them in the order in which they were made. That takes most of a tunnel's time, so
// a fast one leaves it to other threads, several runs at once. It belongs to one thread.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

#include "net/io/crew.h"
#include "net/io/endpoint.h"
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

  // Sends `datagrams`, each of `size` bytes. Called from any thread, but never twice at once.
  using Transmit = std::function<void(const Path& path, std::string_view datagrams, std::size_t size)>;

  // The crew must outlive it.
  Outgoing(Crew& crew, Transmit transmit) : crew_(crew), transmit_(std::move(transmit)) {}
  Outgoing(const Outgoing&) = delete;
  ~Outgoing() { Finish(); }

  // See Aead.
  void ForgetKey() { cipher_.ForgetKey(); }

  // Leaves the run empty. Other threads help only if this one `isBusy`; it waits for them if they are too far
  // behind.
  void Send(Run& run, bool isBusy);

  // Waits until all has left.
  void Finish();

 private:
  void sendNext();

  Crew& crew_;
  const Transmit transmit_;
  Aead cipher_;  // of the owner's thread

  // A thread takes the first run that waits and seals it. It sends when all that were taken before have left.
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Run> waiting_;
  std::vector<Run> spare_;  // empty ones, for their memory
  std::uint64_t taken_ = 0;
  std::uint64_t left_ = 0;
};

}  // namespace net::wireguard
