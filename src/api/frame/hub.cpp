// Whoever broadcasts only puts a message into the queue. The hub's thread sends them in order, except that a
// list waits in its brake until it may go, where a newer one takes its place. Members whose connections have
// closed are dropped at each turn of that thread.
#include "api/frame/hub.h"

#include <cassert>

#include "base/logging/logger.h"
#include "base/threads/panic.h"
#include "web/websocket_frames.h"

namespace api {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t longestQueue = 2048;
constexpr auto patience = 100ms;
// 10 times 2^20, or 10,485,760 bytes, measured on the whole message and not just its payload.
constexpr std::size_t longestMessage = 10 << 20;
constexpr auto betweenLists = 250ms;

constexpr int notWelcome = 1008;

bool isBraked(std::string_view type) { return type == "inbounds" || type == "outbounds"; }

auto now() { return std::chrono::steady_clock::now(); }

// The payload is inserted as it is and must be valid JSON. An empty one becomes null, as nothing
// after the colon would break the message.
std::string messageText(std::string_view type, std::string_view payload, UnixMs time) {
  std::string text = "{\"type\":";
  AppendJsonString(text, type);
  text += ",\"payload\":";
  text += payload.empty() ? "null" : payload;
  fmt::format_to(std::back_inserter(text), ",\"time\":{}}}", time);
  return text;
}

bool reaches(Audience audience, Audience wanted) {
  return audience == Audience::Everyone || wanted == Audience::Everyone || audience == wanted;
}

RawJson invalidation(std::string_view kind) { return {CompactJson(json::object{{"type", kind}})}; }

}  // namespace

// Starting the thread must be the last step, since run() uses the other members at once. Members
// are initialized in the order of their declaration, so thread_ has to be declared after them.
Hub::Hub(Clock clock, std::chrono::milliseconds betweenPings)
    : clock_(std::move(clock)),
      betweenPings_(betweenPings),
      nextPing_(now() + betweenPings),
      thread_([this] { run(); }) {}

void Hub::Join(std::shared_ptr<web::WebSocket> connection, std::function<bool()> stillWelcome,
               Audience wanted) {
  assert(wanted != Audience::Everyone);
  LockGuard lock(mutex_);
  // Stop has already closed the members it knew, so a latecomer is closed here and not added.
  if (stopping_) return connection->Close(web::GoingAway);
  members_.push_back({std::move(connection), std::move(stillWelcome), wanted});
}

bool Hub::HasClients(Audience audience) const {
  LockGuard lock(mutex_);
  return std::ranges::any_of(members_, [&](const Member& member) {
    return reaches(audience, member.wanted) && member.connection->Open();
  });
}

void Hub::Broadcast(std::string_view type, const RawJson& payload, Audience audience) {
  if (!HasClients(audience)) return;
  std::string text = messageText(type, payload.Text, clock_());
  if (text.size() > longestMessage) {
    logger::Debug("WebSocket payload {} bytes exceeds limit, sending invalidate for {}", text.size(), type);
    // Members learn only which kind is out of date. The queue entry keeps its original type, so an
    // oversized "inbounds" still waits in the brake for inbounds.
    text = messageText("invalidate", invalidation(type).Text, clock_());
  }
  UniqueLock lock(mutex_);
  // Waiting gives up the mutex, so the hub's thread can empty the queue meanwhile. The caller is
  // held up for about 100 ms at most, then the message is dropped.
  if (!changed_.wait_for(lock, patience,
                         [&]() REQUIRES(mutex_) { return queue_.size() < longestQueue || stopping_; }))
    return logger::Warning("WebSocket broadcast channel full, dropping message");
  queue_.push_back({std::string(type), std::move(text), audience});
  changed_.notify_all();
}

void Hub::BroadcastInvalidate(std::string_view kind, Audience audience) {
  Broadcast("invalidate", invalidation(kind), audience);
}

void Hub::BroadcastXrayState(std::string_view state, std::string_view errorMsg) {
  Broadcast("xray_state", {CompactJson(json::object{{"state", state}, {"errorMsg", errorMsg}})});
}

void Hub::BroadcastNotification(std::string_view title, std::string_view message, std::string_view level) {
  Broadcast("notification",
            {CompactJson(json::object{{"title", title}, {"message", message}, {"level", level}})});
}

void Hub::Stop() {
  {
    LockGuard lock(mutex_);
    // A second call returns here, because a thread can't be joined twice.
    if (std::exchange(stopping_, true)) return;
    for (const Member& member : members_) member.connection->Close(web::GoingAway);
    changed_.notify_all();
  }
  // Joins without the mutex, which run() needs to finish. Must not be called from the hub's own
  // thread, for example in stillWelcome, as it would wait for itself.
  thread_.join();
}

void Hub::run() {
  UniqueLock lock(mutex_);
  while (!stopping_) {
    // Waking up early does no harm: a turn with an empty queue just looks at the members, brakes
    // and pings.
    if (queue_.empty()) changed_.wait_until(lock, nextTurn());
    std::erase_if(members_, [](const Member& member) { return !member.connection->Open(); });
    auto messages = std::exchange(queue_, {});
    changed_.notify_all();  // there is room again
    // The steps below run unlocked because send and ping take the mutex themselves. The brakes and
    // nextPing_ need no lock, as only this thread uses them once it runs.
    lock.unlock();
    for (Message& message : messages) handle(std::move(message));
    releaseBrakes();
    if (now() >= nextPing_) ping();
    lock.lock();
  }
}

Hub::Moment Hub::nextTurn() const {
  Moment next = nextPing_;
  for (const auto& [type, brake] : brakes_)
    if (brake.waiting) next = std::min(next, brake.release);
  return next;
}

void Hub::handle(Message message) {
  if (!isBraked(message.type)) return send(message);
  // Replaces a list of the same type that still waits, so only the newest is sent.
  brakes_[message.type].waiting = std::move(message);
}

void Hub::releaseBrakes() {
  for (auto& [type, brake] : brakes_) {
    if (!brake.waiting || now() < brake.release) continue;
    send(*std::exchange(brake.waiting, {}));
    // If a list goes out at 0 ms and others come at 50 and 120 ms, the one from 120 ms is sent at
    // about 250 ms and the one from 50 ms never.
    brake.release = now() + betweenLists;
  }
}

void Hub::ping() {
  nextPing_ = now() + betweenPings_;
  UniqueLock lock(mutex_);
  // Works on a copy, so that stillWelcome runs without the mutex: it may be slow, and it may call
  // the hub.
  const std::vector<Member> members = members_;
  lock.unlock();
  for (const Member& member : members) {
    // Stays false if the check panics, so that member is closed.
    bool isWelcome = false;
    if (const auto panic = CatchPanic([&] { isWelcome = member.stillWelcome(); }))
      logger::Error("panic checking a WebSocket client: {} | {}", panic->Text, panic->Stack);
    if (isWelcome) member.connection->Ping();
    else member.connection->Close(notWelcome);
  }
}

void Hub::send(const Message& message) {
  // The frame is made once, before locking, and shared by all who get it.
  const auto text = web::MakeWebSocketText(message.text);
  LockGuard lock(mutex_);
  for (const Member& member : members_)
    if (reaches(message.audience, member.wanted)) member.connection->Send(text);
}

}  // namespace api
