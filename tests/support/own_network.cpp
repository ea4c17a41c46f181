/*
 * Moves the caller into a new network namespace and sets up its loopback device through ioctl
 * calls.
 */
#include "support/own_network.h"

#include <atomic>
#include <cstring>

#include <arpa/inet.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>

#include "base/files/descriptor.h"

namespace test {
namespace {

bool setAddress(const char* device, const std::string& address) {
  const Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  ifreq request{};
  std::strcpy(request.ifr_name, device);
  auto& place = reinterpret_cast<sockaddr_in&>(request.ifr_addr);
  place.sin_family = AF_INET;
  inet_pton(AF_INET, address.c_str(), &place.sin_addr);
  if (ioctl(socket.Get(), SIOCSIFADDR, &request) != 0) return false;
  // Loopback is down in a new namespace, so an address alone would not make it usable.
  request.ifr_flags = IFF_UP | IFF_RUNNING;
  return ioctl(socket.Get(), SIOCSIFFLAGS, &request) == 0;
}

std::atomic<bool> hasEntered = false;

}  // namespace

bool EnterOwnNetwork(const std::string& address) {
  if (unshare(CLONE_NEWNET) != 0) return false;
  // Set only once the move has succeeded, so that AddOwnAddress can't change the machine's own
  // network.
  hasEntered = true;
  return setAddress("lo", "127.0.0.1") && (address.empty() || AddOwnAddress(address));
}

bool AddOwnAddress(const std::string& address) { return hasEntered && setAddress("lo:1", address); }

}  // namespace test
