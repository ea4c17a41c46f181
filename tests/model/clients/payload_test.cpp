/*
 * Checks the JSON forms of a client: the payload that creates one, read and written, and the
 * listed row with its inbounds and traffic. The device limit is a member of the payload in C++ but
 * belongs inside the client object in JSON, so reading and writing both have to move it.
 */
#include "model/clients/payload.h"

#include <gtest/gtest.h>

namespace {

TEST(ClientPayloadTest, ReadsWhatCallersSend) {
  const auto read = [](const char* text) { return FromJson<ClientCreatePayload>(text).value(); };
  // limitHwid stands beside the client here, where it is ignored, so the limit stays 0.
  const auto plain = read(R"({"client": {"email": "a"}, "inboundIds": [1, 2], "limitHwid": 9})");
  EXPECT_EQ(plain.Client.Email, "a");
  EXPECT_TRUE(plain.Client.Enable);
  EXPECT_EQ(plain.InboundIds, (std::vector<std::int64_t>{1, 2}));
  EXPECT_EQ(plain.LimitHwid, 0);
  EXPECT_FALSE(plain.Traffic);
  EXPECT_FALSE(read(R"({"client": {"enable": false}})").Client.Enable);
  EXPECT_EQ(read(R"({"client": {"limitHwid": 3}})").LimitHwid, 3);
  // A client object without enable is enabled, but without a client object the default stays
  // false.
  EXPECT_FALSE(read("{}").Client.Enable);
  EXPECT_FALSE(FromJson<ClientCreatePayload>(R"({"client": {"limitHwid": "3"}})"));
}

TEST(ClientPayloadTest, WritesTheDeviceLimitInsideTheClient) {
  ClientCreatePayload payload{.Client = {.Email = "a"}, .LimitHwid = 3};
  const std::string text = ToJson(payload).Text;
  EXPECT_TRUE(text.starts_with(R"({"client":{"security":"","email":"a",)")) << text;
  // Unset inbound ids are written as null, while unset traffic is left out.
  EXPECT_TRUE(text.ends_with(R"("resetMax":0,"limitHwid":3},"inboundIds":null})")) << text;
  payload.InboundIds = {4};
  payload.Traffic = {.Up = 1, .Down = 2, .LastOnline = 5};
  EXPECT_TRUE(ToJson(payload).Text.ends_with(
      R"("inboundIds":[4],"traffic":{"up":1,"down":2,"resetCount":0,"lastOnline":5}})"));
}

TEST(ClientPayloadTest, ListsARowWithWhatBelongsToIt) {
  ClientWithAttachments client;
  client.Email = "a";
  const std::string row = ToJson(static_cast<const ClientRecord&>(client)).Text;
  // Without its closing brace the row can be continued with the members that a listed client adds.
  const std::string begin = row.substr(0, row.size() - 1);
  EXPECT_EQ(ToJson(client).Text, begin + R"(,"inboundIds":null})");
  client.InboundIds = {3, 1};
  client.Traffic = ClientTraffic{.Email = "a"};
  EXPECT_EQ(ToJson(client).Text,
            begin + R"(,"inboundIds":[3,1],"traffic":)" + ToJson(*client.Traffic).Text + "}");
}

}  // namespace
