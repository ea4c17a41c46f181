// The users of one TUIC server: their login and their traffic. It belongs to the thread of the server's loop.
#pragma once

#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "net/io/loop.h"
#include "net/io/token_bucket.h"
#include "net/quic/connection.h"
#include "servers/traffic.h"
#include "servers/tuic/instance.h"

namespace servers::tuic {

// What one user may have at a time. Beyond it, flows are refused, and the oldest session makes room.
inline constexpr std::size_t MostFlows = 4096;
inline constexpr std::size_t MostSessions = 64;
inline constexpr std::size_t MostLargeSessions = 8;  // the others get less memory

// One set of credentials. A client becomes a new user if his details change, except for his email.
struct User {
  TuicClientSettings Client;  // its UUID is in lower case, with hyphens
  const std::string UUID;  // 16 bytes

  MovedBytes Moved;  // since the last collection
  std::size_t Sessions = 0;  // connections that are logged in
  std::size_t Flows = 0;  // TCP connections and UDP associations of all sessions
  net::TokenBucket Associations;  // see AssociationsOfClient
  net::Moment LastActive = net::Moment::min();
};

class UserRegistry {
 public:
  // Fails with "tuic: invalid client UUID" or "tuic: duplicate client UUID".
  static Result<void> ValidateClients(std::span<const TuicClientSettings> clients);

  // What has to change so that the valid `clients` are the users. With tens of thousands of them finding out
  // takes a while, so any thread may call PlanUsers, as long as no SetUsers runs at the same time.
  struct Changes {
    std::vector<std::shared_ptr<User>> Joining;
    std::vector<std::shared_ptr<User>> Leaving;  // also those that Joining replaces
    std::vector<std::pair<std::shared_ptr<User>, std::string>> Renamed;  // with their emails of now
  };
  Changes PlanUsers(std::span<const TuicClientSettings> clients) const;

  // Those who leave can't log in any more. Their traffic is collected until their last session has ended.
  void SetUsers(const Changes& changes);

  // Returns the user with this UUID of 16 bytes if the token proves its password, or null.
  std::shared_ptr<User> Authenticate(const net::quic::Connection& connection, std::string_view uuid,
                                     std::string_view token);

  // Returns the users with traffic, and sets their counters to 0.
  std::vector<ClientTrafficDelta> CollectTrafficDeltas(const std::string& inboundTag);

  // Returns the emails of those who were active during this time, of up to 10 minutes.
  std::vector<std::string> GetActiveEmails(std::chrono::seconds window) const;

 private:
  bool isServed(const std::shared_ptr<User>& user) const;

  std::unordered_map<std::string, std::shared_ptr<User>> users_;  // by UUID

  // Those who have logged in, until they have been away for a while. Only they can have traffic, and among
  // tens of thousands they are few.
  std::unordered_set<std::shared_ptr<User>> recent_;
};

}  // namespace servers::tuic
