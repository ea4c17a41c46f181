// One client's QUIC connection to a TUIC server: its login, its TCP connections and its datagrams. It belongs
// to the thread of the server's loop.
#pragma once

#include "base/time/time.h"
#include "servers/client_ips.h"
#include "servers/relay/relayed_stream.h"
#include "servers/tuic/udp_relay.h"

namespace servers::tuic {

class Session {
 public:
  struct Sources {
    net::Loop& Loop;
    const servers::Relay& Relay;
    UserRegistry& Users;
    tuic::Log& Log;
    ByteBudget& WaitingDatagrams;
    std::size_t LargestPacket;
    std::chrono::seconds LoginTimeout;
  };
  struct Hooks {
    // The client has logged in; User returns it.
    std::function<void()> LoggedIn;

    // The connection has ended. It should destroy the session.
    net::LastCall<> Ended;
  };
  Session(const Sources& sources, std::unique_ptr<net::quic::Connection> connection, Hooks hooks);
  Session(const Session&) = delete;
  ~Session();

  // Null until the client has logged in.
  const tuic::User* User() const { return user_.get(); }

  // Adds from where the client is connected and when it was last active, if it has logged in.
  void AddClientIP(ClientIPs& clients) const;

  // Ends the connection; the session ends soon after.
  void Close(std::uint64_t code, std::string_view reason);

  // Whether the connection has ended, by either side.
  bool IsClosed() const { return connection_->Ended().has_value(); }

 private:
  // A stream whose command has not arrived whole, or waits for the login.
  struct Request {
    std::unique_ptr<net::quic::Stream> Stream;
    net::Moment Since;
  };
  using Requests = std::list<Request>;

  using Flows = std::list<std::unique_ptr<RelayedStream>>;

  void run();
  void receiveDatagrams();
  void handle(const Command& command);
  void read(Requests::iterator place);
  void perform(Requests::iterator place, const ReceivedCommand& received);
  void drop(Requests::iterator place);
  void report(const Error& error);
  void authenticate(const Authenticate& command);
  void connect(std::unique_ptr<net::quic::Stream> client, const std::optional<Address>& target);
  void close(Flows::iterator flow);
  void tick();

  const Sources sources_;
  Hooks hooks_;
  std::shared_ptr<tuic::User> user_;
  UnixMs lastHeard_ = 0;
  std::unique_ptr<net::quic::Connection> connection_;
  Requests requests_;
  Flows flows_;  // the client's TCP connections
  std::unique_ptr<UdpRelay> udp_;  // null until the login
  net::Timer timer_;
};

}  // namespace servers::tuic
