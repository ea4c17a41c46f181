/*
 * Plays the server side of Discord for the tests. Each connection runs through serve, which passes
 * ordinary requests to post and gives the whole connection to talk once the gateway is asked for.
 * Both check what the panel sends and put it in a queue, messages_ or signals_, from which the
 * test thread takes it with NextMessage and NextSignal. One mutex guards the queues, the rate
 * limit and panel_, and one condition variable wakes the waiting test.
 */
#include "notify/discord/discord_fixture.h"

#include "base/json/json_members.h"
#include "support/form.h"

namespace test {
namespace {

using namespace std::chrono_literals;

// The length in UTF-16 units.
std::size_t units(std::string_view text) {
  // Bytes that don't continue a character count one each, and the lead byte of a four-byte
  // character counts again for its surrogate pair: "é" gives 1, an emoji 1 + 1 = 2.
  return static_cast<std::size_t>(std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; }) +
                                  std::ranges::count_if(text, [](char c) { return (c & 0xF8) == 0xF0; }));
}

// Both bounds are inclusive, so a least of 1 refuses an empty text.
bool fits(std::string_view text, std::size_t least, std::size_t most) {
  return units(text) >= least && units(text) <= most;
}

// Returns why Discord would refuse the embed, or "".
std::string faultOf(const json::value& embed, std::size_t& total) {
  const auto fields = Elements(embed, "fields");
  if (fields.size() > 25) return "Must be 25 or fewer in length.";
  const std::string_view title = FindText(embed, "title"), description = FindText(embed, "description");
  const std::string_view footer = FindText(At(embed, "footer"), "text");
  if (!fits(title, 0, 256) || !fits(description, 0, 4096) || !fits(footer, 0, 2048)) return "Text too long.";
  // The total runs on over the embeds of a message, as the caller passes the same variable for
  // each.
  total += units(title) + units(description) + units(footer);
  for (const json::value& field : fields) {
    const std::string_view name = FindText(field, "name"), value = FindText(field, "value");
    if (!fits(name, 1, 256) || !fits(value, 1, 1024)) return "Bad field.";
    total += units(name) + units(value);
  }
  return "";
}

// The type of the second argument picks the overload: a std::size_t variable leads to the check of
// one embed, a bool to this one.
std::string faultOf(const json::value& message, bool hasFiles) {
  const auto embeds = Elements(message, "embeds");
  const std::string_view content = FindText(message, "content");
  if (content.empty() && embeds.empty() && !hasFiles) return "Cannot send an empty message";
  if (units(content) > 2000 || embeds.size() > 10) return "Must be 10 or fewer in length.";
  std::size_t total = 0;
  for (const json::value& embed : embeds)
    if (const std::string fault = faultOf(embed, total); !fault.empty()) return fault;
  // The 6000 units are shared by the embeds: two of 3500 pass one by one and fail here.
  return total > 6000 ? "Embed size exceeds maximum size of 6000" : "";
}

// Reads a JSON body, or a form with the JSON and files.
Discord::Message messageOf(const std::string& request) {
  const auto form = ReadForm(request);
  if (form.empty())
    return {.Payload = ParseJson(request.substr(request.find("\r\n\r\n") + 4)).value_or(nullptr)};
  Discord::Message message;
  // The number of files so far is the index expected next, so files[0] has to come before
  // files[1]. A part out of step is dropped.
  for (const auto& [name, field] : form)
    if (name == "payload_json") message.Payload = ParseJson(field.Value).value_or(nullptr);
    else if (name == fmt::format("files[{}]", message.Files.size()))
      message.Files.push_back(field.FileName + ": " + field.Value);
  return message;
}

}  // namespace

// Takes the oldest message out of the queue, or returns a default one when the time is up.
Discord::Message Discord::NextMessage() {
  std::unique_lock lock(mutex_);
  if (!changed_.wait_for(lock, 30s, [this] { return !messages_.empty(); })) return {};
  Message message = std::move(messages_.front());
  messages_.pop_front();
  return message;
}

void Discord::Limit(int messages, double seconds) {
  const std::lock_guard lock(mutex_);
  limited_ = messages;
  wait_ = seconds;
}

std::string Discord::NextSignal() {
  std::unique_lock lock(mutex_);
  if (!changed_.wait_for(lock, 30s, [this] { return !signals_.empty(); })) return "nothing";
  std::string signal = std::move(signals_.front());
  signals_.pop_front();
  return signal;
}

void Discord::Say(const std::string& author, const std::string& text, const std::string& channel) {
  SendToPanel({{"op", 0},
               {"t", "MESSAGE_CREATE"},
               {"s", ++sequence_},
               {"d",
                {{"id", "1"},
                 {"channel_id", channel},
                 {"content", text},
                 {"author", {{"id", author}, {"username", "somebody"}}}}}});
}

// Without a connected panel the payload is dropped. Writing under the mutex keeps frames from the
// test and from talk apart, so callers must not hold it already.
void Discord::SendToPanel(const json::object& payload) {
  const std::lock_guard lock(mutex_);
  if (panel_) WriteFrame(*panel_, 1, json::serialize(payload));
}

void Discord::Close(int code) {
  const std::lock_guard lock(mutex_);
  // The code goes out with its high byte first: 1000 is 0x03E8, sent as 03 E8. panel_ stays set
  // until talk sees the connection end.
  if (panel_) WriteFrame(*panel_, 8, {static_cast<char>(code >> 8), static_cast<char>(code)});
}

bool Discord::IsLeft() {
  std::unique_lock lock(mutex_);
  // Also true before a panel has connected, so a test waits for a signal first.
  return changed_.wait_for(lock, 30s, [this] { return !panel_; });
}

void Discord::serve(Peer& peer) {
  while (const auto request = peer.ReadRequest()) {
    if (request->starts_with("GET /?v=10 ")) {
      AcceptWebSocket(peer, *request);
      // The connection now carries frames, so no further request may be read from it.
      return talk(peer);
    }
    peer.Write(post(*request));
  }
}

std::string Discord::post(const std::string& request) {
  if (!request.starts_with("POST /api/channels/" + Channel + "/messages "))
    return HttpAnswer("", "404 Not Found");
  if (!request.contains("\r\nAuthorization: Bot token\r\n")) return HttpAnswer("", "401 Unauthorized");
  if (!request.contains("\r\nUser-Agent: DiscordBot (https://")) return HttpAnswer("", "403 Forbidden");
  if (request.size() > LargestRequest)
    return HttpAnswer(R"({"message": "Request entity too large", "code": 40005})",
                      "413 Request Entity Too Large");
  Message message = messageOf(request);
  const std::string fault = faultOf(message.Payload, !message.Files.empty());
  if (!fault.empty()) return HttpAnswer(fault, "400 Bad Request");
  // The limit comes after the checks, so a faulty message doesn't use it up. A limited one isn't
  // queued: after Limit(1, 0.01) the first post gets 429 and the second arrives.
  const std::lock_guard lock(mutex_);
  if (limited_ > 0 && limited_--)
    return HttpAnswer(fmt::format(R"({{"retry_after": {}}})", wait_), "429 Too Many Requests");
  messages_.push_back(std::move(message));
  changed_.notify_all();
  return HttpAnswer("{}");
}

void Discord::talk(Peer& peer) {
  {
    // The lock ends with this block because SendToPanel takes the same mutex.
    const std::lock_guard lock(mutex_);
    panel_ = &peer;
  }
  SendToPanel({{"op", 10}, {"d", {{"heartbeat_interval", Interval.load()}}}});
  // 0x81 marks a whole text frame. Another kind, such as a close frame, ends the session.
  for (std::string frame; (frame = ReadFrame(peer)).starts_with('\x81');) {
    const auto message = ParseJson(frame.substr(1));
    if (!message) break;  // the panel has left in the middle of it
    const json::value& payload = *message;
    const std::int64_t operation = IntegerOf(At(payload, "op"));
    if (operation == 2) {
      const json::value& identity = At(payload, "d");
      const bool isKnown = FindText(identity, "token") == "Bot token" && At(identity, "intents") == 37377;
      // The signal is noted before the answer, so a test may see "identify" while the session is
      // still being refused.
      note(isKnown ? "identify" : "stranger");
      if (const int code = isKnown ? RefusesWith.load() : 4004) Close(code);
      else if (Invalidates > 0 && Invalidates--) SendToPanel({{"op", 9}, {"d", false}});
    } else if (operation == 1) {
      note("heartbeat " + json::serialize(At(payload, "d")));
      if (Acknowledges) SendToPanel({{"op", 11}});
    }
  }
  const std::lock_guard lock(mutex_);
  // A panel that connects again may have set panel_ to its new connection before the old one ends
  // here. Clearing it then would cut off the new one.
  if (panel_ != &peer) return;
  panel_ = nullptr;
  changed_.notify_all();
}

void Discord::note(std::string signal) {
  const std::lock_guard lock(mutex_);
  signals_.push_back(std::move(signal));
  changed_.notify_all();
}

}  // namespace test
