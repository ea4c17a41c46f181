/*
 * Moves bytes both ways between two streams, passes the end of each direction on, and gives up
 * when nothing has moved for too long. A change in either stream leads to run(), which copies what
 * it can and sets the timer whose check() decides what to do about silence. report() tells the
 * hooks what has arrived and has its own timer for bytes still on their way. Every way out is
 * end(), whose hook may destroy the object, so nothing may touch a member after it.
 */
#include "servers/relay/two_way_copy.h"

namespace servers {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr seconds betweenReports(1);
constexpr seconds afterOneEnd(120);
constexpr seconds whileStuck(600);  // one side takes no bytes; the core itself gives up earlier

}  // namespace

TwoWayCopy::TwoWayCopy(net::Loop& loop, std::unique_ptr<net::Stream> client,
                       std::unique_ptr<net::Stream> relay, Hooks hooks, milliseconds uploadEnds,
                       milliseconds mostQuiet)
    : client_(std::move(client)),
      relay_(std::move(relay)),
      hooks_(std::move(hooks)),
      uploadEnds_(uploadEnds),
      mostQuiet_(mostQuiet),
      timer_(loop, [this] { check(); }),
      reporting_(loop, [this] { report(); }) {
  client_->OnChange([this] { run(); });
  relay_->OnChange([this] { run(); });
  timer_.SetAt({});  // for what they hold already
}

void TwoWayCopy::run() {
  const bool uploads = pump(*client_, *relay_, uploaded_);
  const bool downloads = pump(*relay_, *client_, downloaded_);
  report();
  uploadEnded_ = client_->AtEnd();
  if (uploadEnded_ && uploadEnds_ == AtOnce && !std::exchange(uploadClosed_, true)) relay_->CloseWrite();
  if (relay_->AtEnd() && !std::exchange(downloadEnded_, true)) client_->CloseWrite();
  if (client_->Failure() || relay_->Failure() || (uploadEnded_ && downloadEnded_)) {
    // While the pause after the upload is still running, the relay hasn't been told of its end,
    // and the timer won't get to it any more.
    if (uploadEnded_) relay_->CloseWrite();
    return end();
  }

  const milliseconds before = std::exchange(patience_, patience());
  // A new limit counts from now. If an upload ends after an hour of silence, patience drops from 2
  // h to 3 s, and the old moment would make it run out at once.
  if (uploads || downloads || patience_ != before) stillSince_ = net::Now();
  // Moved bytes alone don't push the timer back. It fires at the old deadline, check() sees that
  // stillSince_ is later, and run() sets it anew.
  if (patience_ != before || !timer_.IsSet()) timer_.SetAt(stillSince_ + patience_);
}

// Returns whether any bytes were moved.
bool TwoWayCopy::pump(net::Stream& from, net::Stream& to, Count& count) {
  const std::uint64_t before = count.Written;
  while (const std::size_t taken = to.Write(from.Peek())) {
    from.Consume(taken);
    count.Written += taken;
  }
  return count.Written != before;
}

// What a client didn't receive because it broke off must not be charged. After an orderly end, the rest is
// still delivered.
void TwoWayCopy::report() {
  const bool isOrderly = uploadEnded_ && downloadEnded_ && !client_->Failure() && !relay_->Failure();
  const auto update = [&](Count& count, const net::Stream& to, const auto& moved) {
    // With 1000 bytes written, 300 undelivered and 500 reported, 700 have arrived and the hook
    // gets 200. The minimum keeps the subtraction below from wrapping around.
    const std::uint64_t missing = isOrderly ? 0 : std::min<std::uint64_t>(to.Undelivered(), count.Written);
    const std::uint64_t arrived = count.Written - missing;
    if (arrived > count.Reported) moved(arrived - std::exchange(count.Reported, arrived));
    if (missing > 0 && !reporting_.IsSet()) reporting_.SetAt(net::Now() + betweenReports);
  };
  update(uploaded_, *relay_, hooks_.Uploaded);
  update(downloaded_, *client_, hooks_.Downloaded);
}

// How long no byte may move before something is done about it.
milliseconds TwoWayCopy::patience() const {
  const bool isStuck = !client_->Peek().empty() || !relay_->Peek().empty();
  // Comes before the other cases: while bytes are waiting, even an ended upload gets up to 10
  // minutes instead of its short pause.
  if (isStuck) return std::min<milliseconds>(mostQuiet_, whileStuck);
  if (uploadEnded_ && !uploadClosed_) return uploadEnds_;
  return uploadEnded_ || downloadEnded_ ? afterOneEnd : mostQuiet_;
}

void TwoWayCopy::end() {
  report();
  hooks_.Ended();
}

void TwoWayCopy::check() {
  if (patience_ > milliseconds() && net::Now() >= stillSince_ + patience_) {
    // Only an ended upload that the relay doesn't know of yet gets more time: the relay is told,
    // and run() then allows two more minutes.
    if (!uploadEnded_ || uploadClosed_) return end();
    relay_->CloseWrite();
    uploadClosed_ = true;
  }
  run();
}

}  // namespace servers
