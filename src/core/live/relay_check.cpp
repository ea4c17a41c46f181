/*
 * Logs in to a relay over SOCKS5 as a client would, and compares the outcome with the
 * configuration. CheckRelay takes the accounts from the relay's settings and has three groups
 * probed in turn: an invented user, the configured accounts, and those that only the previous
 * relay had. Each probe has its own connection. A refused login is an answer, while a relay that
 * can't be reached or breaks the protocol is an error.
 */
#include <cerrno>
#include <cstring>
#include <unordered_map>

#include <poll.h>
#include <sys/socket.h>

#include "base/threads/parallel.h"
#include "core/live/relays.h"
#include "model/protocols.h"
#include "net/dial.h"
#include "servers/relay/socks.h"

namespace core {
namespace {

using namespace std::string_literals;

constexpr int probesAtOnce = 16;  // one by one, 50,000 accounts would take more than 10 s

Result<void> send(const Descriptor& socket, const std::string& bytes) {
  // Without MSG_NOSIGNAL, writing to a connection that the relay has closed would raise SIGPIPE,
  // which by default ends the process.
  if (::send(socket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL) == std::ssize(bytes)) return {};
  return Fail("send: {}", std::strerror(errno));
}

Result<std::string> receiveTwo(const Context& context, const Descriptor& socket) {
  std::string bytes;
  while (bytes.size() < 2) {
    TRY(net::WaitFor(context, socket, POLLIN));
    char buffer[2];
    // Asks only for what is left of the two bytes, so that it neither overruns the buffer nor
    // takes bytes of a later message.
    const ssize_t got = recv(socket.Get(), buffer, 2 - bytes.size(), 0);
    if (got == 0) return Fail("the relay has closed the connection");
    if (got < 0) return Fail("receive: {}", std::strerror(errno));
    bytes.append(buffer, static_cast<std::size_t>(got));
  }
  return bytes;
}

Result<bool> accepts(const Context& context, const InboundConfig& relay, const RelayAccount& account) {
  const Descriptor socket =
      TRY(net::Dial(context, "127.0.0.1", static_cast<std::uint16_t>(relay.Port), net::Reach::Private));
  // A reset leaves no connection in TIME-WAIT. Tens of thousands would use up the local ports.
  const linger reset{.l_onoff = 1, .l_linger = 0};
  setsockopt(socket.Get(), SOL_SOCKET, SO_LINGER, &reset, sizeof(reset));

  // Version 5 with one method on offer, number 2, which is a name and password. The relay must
  // choose it; any other answer fails the probe.
  TRY(send(socket, "\5\1\2"s));
  if (TRY(receiveTwo(context, socket)) != "\5\2"s)
    return Fail("{} relay did not require password authentication", ProtocolBehind(relay));
  TRY(send(socket, servers::SocksLogin(account.User, account.Pass)));
  const std::string answer = TRY(receiveTwo(context, socket));
  if (answer[0] != 1)
    return Fail("{} relay returned an invalid authentication response", ProtocolBehind(relay));
  if (answer[1] != 0) return false;
  // The core logs an error for a login without a request, and a UDP association opens nothing outside.
  TRY(send(socket, "\5\3\0\1\0\0\0\0\0\0"s));
  // Waits for the reply, so that the core has handled the request before the reset. What the reply
  // says doesn't matter, as the login has already succeeded.
  TRY(receiveTwo(context, socket));
  return true;
}

// Fails with `complaint` unless the relay accepts all the accounts, or none of them.
Result<void> expect(const Context& context, const InboundConfig& relay,
                    std::span<const RelayAccount> accounts, bool accepted, const char* complaint) {
  // A probe's own error is returned even where a refusal is wanted, so a relay that doesn't answer
  // can't pass for one that refuses. An empty list succeeds.
  for (const Result<bool>& answer : Parallel(accounts.size(), probesAtOnce, [&](std::size_t i) {
         return accepts(context, relay, accounts[i]);
       }))
    if (TRY(answer) != accepted) return Fail("{} relay {}", ProtocolBehind(relay), complaint);
  return {};
}

}  // namespace

std::span<const Field> RelayAccount::Fields() {
  static constexpr Field fields[] = {Key<&RelayAccount::User>("user"), Key<&RelayAccount::Pass>("pass")};
  return fields;
}

std::string_view ProtocolBehind(const InboundConfig& relay) {
  const ProtocolInfo* protocol = FindRelayedProtocol(relay.Port);
  return protocol ? protocol->OwnServer : "unknown";
}

Result<std::vector<RelayAccount>> AccountsOf(const InboundConfig& relay) {
  const json::object settings = TRY(ParseJsonObject(relay.Settings.Text));
  // The listen address is compared as JSON text, quotes included, so "localhost" fails here as
  // well.
  if (relay.Protocol != "socks" || FindText(settings, "auth") != "password" ||
      relay.Listen.Text != R"("127.0.0.1")")
    return Fail("{} relay must require authentication on loopback", ProtocolBehind(relay));
  std::vector<RelayAccount> accounts;
  for (const json::value& element : Elements(settings, "accounts")) {
    accounts.push_back({std::string(FindText(element, "user")), std::string(FindText(element, "pass"))});
    if (!servers::FitsSocksLogin(accounts.back().User) || !servers::FitsSocksLogin(accounts.back().Pass))
      return Fail("{} relay credentials exceed SOCKS5 bounds", ProtocolBehind(relay));
  }
  return accounts;
}

Result<void> CheckRelay(const Context& context, const InboundConfig& relay, const InboundConfig* previous) {
  const std::vector<RelayAccount> accounts = TRY(AccountsOf(relay));
  std::unordered_map<std::string, std::string> passwords;
  for (const RelayAccount& account : accounts) passwords[account.User] = account.Pass;

  // The name must be unknown to the relay. If there is an account "_tuic_probe_", the next one
  // tried is "_tuic_probe__".
  RelayAccount stranger{"_tuic_probe_", "invalid"};
  while (passwords.contains(stranger.User)) stranger.User += '_';
  // Comes first, because a relay that lets in everybody would pass the next check.
  TRY(expect(context, relay, {&stranger, 1}, false, "accepted an unknown account"));
  TRY(expect(context, relay, accounts, true, "did not install every configured account"));
  if (!previous) return {};
  std::vector<RelayAccount> removed = TRY(AccountsOf(*previous));
  // Leaves the pairs of name and password that are no longer valid. If a:1 and b:2 became a:3 and
  // b:2, only a:1 is probed, so a changed password counts as a removed account.
  std::erase_if(removed, [&](const RelayAccount& account) {
    const auto known = passwords.find(account.User);
    return known != passwords.end() && known->second == account.Pass;
  });
  return expect(context, relay, removed, false, "retained a removed account");
}

}  // namespace core
