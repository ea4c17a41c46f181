/*
 * Gathers traffic and posts it as JSON to the address in the settings. Add sums the figures by
 * client and by tag, and Send turns the sums into one message, which is kept and repeated until it
 * is answered with a 2xx status. Meanwhile new traffic gathers for the message after it. The mutex
 * guards this state but isn't held during the request, so Add needn't wait for the network.
 */
#include "changes/traffic/report.h"

#include "base/logging/logger.h"
#include "base/random.h"
#include "net/url.h"

namespace changes {
namespace {

constexpr std::chrono::seconds patience(3);
constexpr UnixMs quietTime = 60'000;  // a shop that is restarted is no trouble

}  // namespace

// While the setting can't be read, nothing may be lost.
bool TrafficReport::isWanted() const {
  return sources_.Settings.Get<&AllSetting::ExternalTrafficInformEnable>().value_or(true);
}

void TrafficReport::Add(const core::CoreTraffic& traffic) {
  if (!isWanted()) return;
  const LockGuard lock(mutex_);
  for (const ClientTraffic& client : traffic.Clients) AddMoved(clients_[client.Email], client);
  // The direction is part of the key, so an inbound and an outbound with the same tag are summed
  // apart.
  for (const core::Traffic& tag : traffic.Tags) AddMoved(tags_[{tag.IsInbound, tag.Tag}], tag);
}

void TrafficReport::Send(const Context& context) {
  if (!isWanted()) return Forget();
  const auto message = next();
  if (!message) return;
  const Result<void> sent = send(context, *message);

  const LockGuard lock(mutex_);
  // Forget may have run during the request; its result must then not touch the newer state.
  if (message != unanswered_) return;  // forgotten meanwhile
  if (sent) {
    unanswered_ = nullptr;
    failsSince_.reset();
    return;
  }
  failure_ = sent.error().Text;
  // Only the first failure in a row is logged and starts the clock; later ones just replace the
  // text that Trouble returns.
  if (failsSince_) return;
  failsSince_ = clock_();
  logger::Warning("traffic figures don't arrive at externalTrafficInformURI: {}", failure_);
}

std::shared_ptr<const TrafficReport::Message> TrafficReport::next() {
  const LockGuard lock(mutex_);
  // An unanswered message goes out again with the same key and body, so a receiver that did get it
  // can tell the repeat from new traffic. Null means there is nothing to send.
  if (unanswered_ || (clients_.empty() && tags_.empty())) return unanswered_;
  core::CoreTraffic owed;
  for (const auto& [email, moved] : std::exchange(clients_, {}))
    owed.Clients.push_back({.Email = email, .Up = moved.Up, .Down = moved.Down});
  for (const auto& [name, moved] : std::exchange(tags_, {}))
    owed.Tags.push_back({name.first, !name.first, name.second, moved.Up, moved.Down});
  return unanswered_ = std::make_shared<const Message>(
             NewUuid(), fmt::format(R"({{"clientTraffics":{},"inboundTraffics":{}}})",
                                    ToJson(owed.Clients).Text, ToJson(owed.Tags).Text));
}

Result<void> TrafficReport::send(const Context& context, const Message& message) const {
  // Read anew for each attempt, so a corrected address also serves the message that is waiting.
  const std::string url =
      TRY(net::SanitizeHTTPURL(TRY(sources_.Settings.Get<&AllSetting::ExternalTrafficInformURI>())));
  const auto answer =
      TRY(sources_.Send(context, {.Method = "POST",
                                  .Url = url,
                                  .Headers = {{"Content-Type", "application/json; charset=UTF-8"},
                                              {"Idempotency-Key", message.Key},
                                              {"Connection", "close"}},
                                  .Body = message.Body,
                                  .Redirects = 0,
                                  .Time = patience,
                                  .BodyLimit = 4096,
                                  .LongBody = net::Request::IsCut}));
  // Redirects aren't followed, so a 302 counts as a failure (302 / 100 is 3), while a 204 is a
  // success.
  if (answer.Status / 100 == 2) return {};
  return Fail("the answer is {}", net::DescribeStatus(answer.Status));
}

std::string TrafficReport::Trouble() const {
  const LockGuard lock(mutex_);
  // With failures since 0 ms, this is empty at 59,999 and gives the latest failure from 60,000 on.
  return failsSince_ && clock_() - *failsSince_ >= quietTime ? failure_ : "";
}

void TrafficReport::Forget() {
  const LockGuard lock(mutex_);
  clients_.clear();
  tags_.clear();
  unanswered_ = nullptr;
  failsSince_.reset();
}

}  // namespace changes
