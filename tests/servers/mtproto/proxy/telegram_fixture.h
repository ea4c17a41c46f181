// Telegram as a proxy sees it: an app, and data centres that send back what they get.
#pragma once

#include "base/time/time.h"
#include "servers/mtproto/proxy/cipher.h"
#include "servers/mtproto/proxy/records.h"
#include "support/http_client.h"
#include "support/small_server.h"

namespace test {

class TelegramApp {
 public:
  // Connects with a secret in hex, and says hello.
  TelegramApp(std::int64_t port, const std::string& secret, UnixMs now = SystemClock(),
              const std::string& proxyHeader = "");

  // Whether the proxy has answered as one that knows the secret.
  bool IsAdmitted() const { return isAdmitted_; }

  // Returns what comes back: less than the text if the connection has ended.
  std::string Say(const std::string& text);

  // Returns a proxy's answer to a hello, or less if it is something else.
  static std::string ReadAnswer(Line& line);

  // Returns the bytes with which an app with this secret begins.
  static std::string HelloWith(const std::string& secret, UnixMs now = SystemClock());

  // Returns what it sends after the answer, so that the data centre begins.
  static std::string HeaderWith(const std::string& secret);

 private:
  Line line_;
  servers::mtproto::RecordReader reader_;
  std::optional<servers::mtproto::Cipher> out_, in_;
  bool isAdmitted_ = false;
};

// Some of them, at their real addresses. The thread must have a network of its own, as the tests have if they
// run as root.
class DataCentres {
 public:
  DataCentres();

  // Serves a connection like a data centre.
  static void Echo(Peer& peer);

 private:
  std::list<SmallServer> servers_;
};

}  // namespace test
