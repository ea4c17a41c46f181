// The proxy's side of conversations that were recorded with real apps. Given its random values of then, it
// must say the same.
#include <gmock/gmock.h>

#include "servers/mtproto/proxy/header.h"
#include "servers/mtproto/proxy/hello.h"
#include "servers/mtproto/proxy/mtproto_proxy_fixture.h"
#include "servers/mtproto/proxy/records.h"

namespace servers::mtproto {
namespace {

std::string dataIn(const std::string& records) {
  RecordReader reader;
  std::string data;
  for (const char byte : records) EXPECT_TRUE(reader.Read({&byte, 1}, data));
  return data;
}

std::string withRecordsOf(std::size_t length, const std::string& hello) {
  std::string records;
  for (std::size_t i = 5; i < hello.size(); i += length) {
    const std::string part = hello.substr(i, length);
    records += RecordHeader(RecordType::Handshake, Tls12, part.size()) + part;
  }
  return records;
}

TEST(MtprotoConversationsTest, AHelloIsReadInWhateverPiecesItComes) {
  for (const Conversation& recorded : RecordedConversations()) {
    SCOPED_TRACE(recorded.Name);
    const std::string bytes = recorded.Events[0].Bytes;
    for (const std::string& sent : {bytes, withRecordsOf(100, bytes), withRecordsOf(1, bytes)}) {
      HelloReader reader;
      for (std::size_t size = 0; size < sent.size(); size += 1 + size / 9) {
        const auto part = reader.Read(std::string_view(sent).substr(0, size));
        ASSERT_TRUE(part && !*part) << size;
      }
      const auto hello = reader.Read(sent);
      ASSERT_TRUE(hello && *hello);
      EXPECT_EQ((*hello)->Domain, "www.example.org");
      EXPECT_TRUE((*hello)->IsMadeWith(SecretKey(recorded.Key())));
      EXPECT_FALSE((*hello)->IsMadeWith(SecretKey(std::string(16, 'x'))));
      EXPECT_FALSE(HelloReader().Read(sent + "more")) << "no client goes on before the answer";
    }
  }
}

TEST(MtprotoConversationsTest, ClientsGetTheRecordedAnswer) {
  for (const Conversation& recorded : RecordedConversations()) {
    const Hello hello = **HelloReader().Read(recorded.Events[0].Bytes);
    EXPECT_EQ(AnswerTo(hello, SecretKey(recorded.Key()), {recorded.KeyShare, recorded.Noise}),
              recorded.Events[1].Bytes)
        << recorded.Name;
  }
}

TEST(MtprotoConversationsTest, TheDataCentreGetsTheRecordedBytes) {
  for (const Conversation& recorded : RecordedConversations()) {
    SCOPED_TRACE(recorded.Name);
    std::string sent = dataIn(recorded.From("client", 1));
    auto header = ReadHeader(sent.substr(0, HeaderSize), SecretKey(recorded.Key()));
    ASSERT_TRUE(header);
    EXPECT_EQ(header->Centre, recorded.DataCentre);
    sent.erase(0, HeaderSize);
    header->FromClient.Apply(sent);
    EXPECT_EQ(sent, recorded.InnerUp);

    SealedHeader sealed = Seal(recorded.Header);
    sealed.ToCentre.Apply(sent);
    EXPECT_EQ(sealed.Bytes + sent, recorded.From("to_dc"));
  }
}

// So downloads only need records around them.
TEST(MtprotoConversationsTest, TheDataCentreAnswersAsTheClientExpects) {
  for (const Conversation& recorded : RecordedConversations()) {
    SCOPED_TRACE(recorded.Name);
    const std::string first = dataIn(recorded.From("client", 1)).substr(0, HeaderSize);
    const std::string header = HeaderForCentre(*ReadHeader(first, SecretKey(recorded.Key())));
    EXPECT_EQ(header.substr(56, 6), recorded.Header.substr(56, 6));
    const std::string key = header.substr(8, 48);
    Cipher ofCentre(CipherStart::At(std::string(key.rbegin(), key.rend())));
    std::string packets = recorded.InnerDown;
    ofCentre.Apply(packets);
    EXPECT_EQ(packets, dataIn(recorded.From("proxy", 1)));
  }
}

TEST(MtprotoConversationsTest, OthersHaveNoSecret) {
  const Conversation recorded = RecordedConversations().front();
  for (const std::string& bytes : RecordedStrangers()) {
    const auto hello = HelloReader().Read(bytes);
    EXPECT_FALSE(hello && (*hello)->IsMadeWith(SecretKey(recorded.Key())));
  }
  for (const char* bytes : {"GET / HTTP/1.0\r\n\r\n", "\x16\x03\x01\x00", "\x15", "\x16\x03\x01\x02\x05\x02",
                            "\x16\x02\x01\x02\x05"}) {
    const auto hello = HelloReader().Read(bytes);
    EXPECT_TRUE(!hello || !*hello) << bytes;
  }
}

}  // namespace
}  // namespace servers::mtproto
