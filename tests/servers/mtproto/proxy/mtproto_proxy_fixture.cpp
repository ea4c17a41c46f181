#include "servers/mtproto/proxy/mtproto_proxy_fixture.h"

#include "base/encoding/encoding.h"
#include "base/files/files.h"

namespace servers::mtproto {
namespace {

json::object recorded() { return ParseJsonObject(ReadFile(CONVERSATIONS).value()).value(); }

std::string bytesIn(const json::value& object, std::string_view key) {
  return HexDecode(FindText(object, key)).value();
}

Conversation read(const json::value& value) {
  const json::value& random = value.at("random");
  Conversation conversation{
      .Name = std::string(FindText(value, "name")),
      .Secret = std::string(FindText(value, "secret")),
      .Started = static_cast<UnixMs>(value.at("started").to_number<double>() * 1000),
      .DataCentre = value.at("data_centre").as_int64(),
      .KeyShare = bytesIn(random, "key_share"),
      .Noise = bytesIn(random, "noise"),
      .Header = bytesIn(random, "header"),
      .InnerUp = bytesIn(value, "inner_up"),
      .InnerDown = bytesIn(value, "inner_down"),
  };
  for (const json::value& event : Elements(value, "events"))
    conversation.Events.push_back(
        {std::string(event.at(1).as_string()), HexDecode(event.at(2).as_string()).value()});
  return conversation;
}

}  // namespace

std::string Conversation::Key() const { return HexDecode(Secret).value().substr(1, 16); }

std::string Conversation::From(std::string_view who, std::size_t first) const {
  std::string bytes;
  std::size_t number = 0;
  for (const Event& event : Events)
    if (event.Who == who && number++ >= first) bytes += event.Bytes;
  return bytes;
}

std::vector<Conversation> RecordedConversations() {
  const json::object all = recorded();
  std::vector<Conversation> conversations;
  for (const json::value& value : Elements(all, "conversations"))
    if (FindText(value, "secret").starts_with("ee")) conversations.push_back(read(value));
  return conversations;
}

std::vector<std::string> RecordedStrangers() {
  const json::object all = recorded();
  std::vector<std::string> strangers;
  for (const json::value& value : Elements(all, "strangers")) strangers.push_back(bytesIn(value, "bytes"));
  return strangers;
}

}  // namespace servers::mtproto
