// The server's side of SOCKS5, without a socket. Every client must log in.
#pragma once

#include "servers/relay/address.h"

namespace servers {

// The conversation up to the client's request.
//
//   const SocksVisit::Step step = visit.Receive(bytes);
//   consume(step.Taken);
//   send(step.Answer);
//   if (step.IsOver) ...  // close, or perform visit.Wanted()
class SocksVisit {
 public:
  enum class Command : std::uint8_t { Connect = 1, Associate = 3 };
  struct Request {
    std::string User;
    SocksVisit::Command Command;
    Address Target;
  };

  // The password is the same for every user.
  explicit SocksVisit(std::string password) : password_(std::move(password)) {}

  struct Step {
    std::size_t Taken = 0;  // of the bytes; 0 if more must arrive first
    std::string Answer;
    bool IsOver = false;
  };
  Step Receive(std::string_view bytes);

  // Returns null if the client was refused.
  const Request* Wanted() const { return request_ ? &*request_ : nullptr; }

 private:
  enum class Stage { Greeting, Login, Request };

  Step readGreeting(FieldReader& reader);
  Step readLogin(FieldReader& reader);
  Step readRequest(FieldReader& reader);

  const std::string password_;
  std::string user_;
  Stage stage_ = Stage::Greeting;
  std::optional<Request> request_;
};

enum class SocksReply : std::uint8_t {
  Granted = 0,
  Failed = 1,
  HostUnreachable = 4,
  Refused = 5,
  UnknownCommand = 7,
};

// Returns the answer to a request. `bound` matters only for Associate: it is where to send datagrams.
std::string AnswerOf(SocksReply reply, const net::Endpoint& bound = {net::Ip::FromBytes({"\0\0\0\0", 4})});

// A datagram as client and server exchange it, with the address at the other end.
struct SocksDatagram {
  Address Peer;
  std::string_view Payload;  // lies in what was unpacked
};
std::string PackDatagram(const Address& peer, std::string_view payload);
std::optional<SocksDatagram> UnpackDatagram(std::string_view bytes);

}  // namespace servers
