// The datagrams of one client: from its QUIC connection through the inbound's relay to their targets, and the
// replies back. It belongs to the thread of the server's loop.
#pragma once

#include "servers/relay/association.h"
#include "servers/tuic/log.h"
#include "servers/tuic/reassembler.h"
#include "servers/tuic/reply_streams.h"
#include "servers/tuic/users.h"

namespace servers::tuic {

// How a packet travels between client and server.
enum class Carrier { Datagram, Stream };

class UdpRelay {
 public:
  struct Sources {
    net::Loop& Loop;
    const servers::Relay& Relay;
    net::quic::Connection& Connection;
    tuic::User& User;
    tuic::Log& Log;
    ByteBudget& Waiting;  // the server's, for datagrams that wait for the relay
    std::size_t LargestPacket;
  };
  explicit UdpRelay(const Sources& sources);
  ~UdpRelay();

  // Replies return on the carrier of the first packet of an association. A new association beyond 256 takes
  // the place of the one idle longest.
  void Relay(Carrier carrier, const Packet& packet);

  void Dissociate(std::uint16_t assocID);

  // Closes the associations that have been idle for too long.
  void ReapIdle();

  // Sends the replies for which the client has room now. Call it when the connection reports a change.
  void SendWaiting() { replies_.SendWaiting(); }

 private:
  struct Association {
    tuic::Carrier Carrier;
    net::Moment LastActive;
    std::uint16_t LastPktID = 0;
    bool IsOpen = false;
    std::unique_ptr<RelayAssociation> Relay;
  };
  using Associations = std::map<std::uint16_t, Association>;

  Association* findOrOpen(std::uint16_t assocID, Carrier carrier);
  void closeLongestIdle();
  void open(std::uint16_t assocID, Association& association);
  void reply(std::uint16_t assocID, Association& association, const Address& source,
             std::string_view payload);
  Result<void> send(Carrier carrier, const Packet& fragment);
  void end(std::uint16_t assocID, const Result<void>& reason);
  void forgetFragments(std::uint16_t assocID);
  void close(Associations::iterator place);

  const Sources sources_;
  ByteBudget waiting_;
  ReplyStreams replies_;
  Reassembler fromDatagrams_;
  Reassembler fromStreams_;
  Associations associations_;
};

}  // namespace servers::tuic
