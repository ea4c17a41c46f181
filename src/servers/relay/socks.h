// The client's side of SOCKS5 (RFC 1928, RFC 1929) as the relays of the core speak it, without a socket.
#pragma once

#include "base/result.h"
#include "servers/relay/address.h"

namespace servers {

// Whether a text can be a user or a password.
bool FitsSocksLogin(std::string_view text);

// The message with which a client logs in.
std::string SocksLogin(const std::string& user, const std::string& password);

// The sentences with which a protocol's log reports what went wrong on the way into the core.
struct RelayTexts {
  // With the address as "{}".
  const char* Dialling;
  const char* DiallingUdp;

  const char* Awaiting;  // "{}" is what the relay has yet to send, such as "greeting reply"

  // With a number as "{}".
  const char* BadVersion;
  const char* BadMethod;
  const char* LoginRefused;
  const char* RequestRefused;
  const char* BadAddressType;
  const char* ShortDatagram;
  const char* BadDatagramType;

  const char* CutDatagram;  // "{}" is "IPv4", "domain" or "IPv6"
  const char* BoundToName;
  const char* DatagramTooLarge;
  const char* PendingLimit;
  const char* ManyWaiting;  // of connections, for the relay to be ready
};

// The conversation that opens a connection or a UDP association.
//
//   send(request.Greeting());
//   // whenever bytes have arrived:
//   const SocksRequest::Step step = TRY(request.Receive(bytes));
//   consume(step.Taken);
//   send(step.Answer);
//   if (request.Granted()) ...
class SocksRequest {
 public:
  enum class Command : std::uint8_t { Connect = 1, Associate = 3 };

  // User and password must pass FitsSocksLogin. For Associate, `target` is the default address.
  SocksRequest(const RelayTexts& texts, Command command, const std::string& user, const std::string& password,
               const Address& target);

  static std::string Greeting();

  struct Step {
    std::size_t Taken = 0;  // of the bytes; 0 if more must arrive first
    std::string Answer;
  };

  // Processes the server's next message. Fails if the server refuses or doesn't speak SOCKS5.
  Result<Step> Receive(std::string_view bytes);

  bool LoggedIn() const { return stage_ >= Stage::Request; }

  // The server's address for this request, or null until it is granted.
  const Address* Granted() const { return stage_ == Stage::Granted ? &bound_ : nullptr; }

  // What the server has yet to send, for the report of a connection that broke off.
  const char* Awaited() const;

 private:
  enum class Stage { Greeting, Login, Request, Granted };

  Result<Step> readMethod(FieldReader reader);
  Result<Step> readLogin(FieldReader reader);
  Result<Step> readAnswer(FieldReader reader);

  const RelayTexts& texts_;
  const std::string login_;
  const std::string request_;
  Stage stage_ = Stage::Greeting;
  Address bound_;
};

// What goes to the relay's UDP port to be sent on to `target`.
std::string PackDatagram(const Address& target, std::string_view payload);

struct SourcedDatagram {
  Address Source;
  std::string_view Payload;  // lies in what was unpacked
};
Result<SourcedDatagram> UnpackDatagram(const RelayTexts& texts, std::string_view bytes);

}  // namespace servers
