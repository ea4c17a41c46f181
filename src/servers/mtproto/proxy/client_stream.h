// The connection of a client after the handshake, as a stream of the bytes that its TLS records carry;
// net/io/stream.h has the contract.
//
// MTProto encrypts these bytes as well. What the data centre sends is encrypted for the client already. What
// the client sends must be encrypted anew for the data centre, once the client's header has told the key:
//
//   stream->Reencrypt(header.FromClient, header.ToCentre);
#pragma once

#include <optional>

#include "net/io/callback.h"
#include "net/io/stream.h"
#include "servers/mtproto/proxy/cipher.h"
#include "servers/mtproto/proxy/records.h"

namespace servers::mtproto {

class ClientStream final : public net::Stream {
 public:
  // Sends the answer to the client's hello first.
  ClientStream(std::unique_ptr<net::Stream> connection, std::string answer);

  // From here on, Peek returns what the client sends decrypted with the first cipher and encrypted with the
  // second.
  void Reencrypt(Cipher fromClient, Cipher toCentre);

  void OnChange(std::function<void()> changed) override { changed_ = net::Callback(std::move(changed)); }
  std::string_view Peek() override;
  void Consume(std::size_t count) override;
  bool AtEnd() const override { return received_.empty() && connection_->AtEnd(); }
  std::size_t Write(std::string_view bytes) override;
  void CloseWrite() override;
  std::optional<Error> Failure() const override { return failure_ ? failure_ : connection_->Failure(); }

 private:
  struct Ciphers {
    Cipher FromClient;
    Cipher ToCentre;
  };

  void reencryptReceived();
  std::size_t sendRecords(std::string_view bytes);
  void flush();

  const std::unique_ptr<net::Stream> connection_;
  net::Callback changed_;
  RecordReader reader_;
  std::optional<Ciphers> ciphers_;
  std::string received_;
  std::size_t consumed_ = 0;  // of what was received
  std::string unsent_;  // the rest of records that have begun to leave
  bool closesWrite_ = false;
  std::optional<Error> failure_;
};

}  // namespace servers::mtproto
