#include "servers/relay/two_way_copy.h"

namespace servers {
namespace {

using std::chrono::seconds;

// Once nothing has arrived for so long, the target may be waiting for the end of the upload.
constexpr seconds beforeClosingUpload(3);

constexpr seconds afterOneEnd(120);
constexpr seconds whileStuck(600);  // one side takes no bytes; the core itself gives up earlier
constexpr seconds whileQuiet(7200);  // a peer may have vanished without a word

net::Moment now() { return std::chrono::steady_clock::now(); }

}  // namespace

TwoWayCopy::TwoWayCopy(net::Loop& loop, std::unique_ptr<net::Stream> client,
                       std::unique_ptr<net::Stream> relay, Hooks hooks, UploadEnd uploadEnd)
    : client_(std::move(client)),
      relay_(std::move(relay)),
      hooks_(std::move(hooks)),
      uploadEnd_(uploadEnd),
      timer_(loop, [this] { check(); }) {
  client_->OnChange([this] { run(); });
  relay_->OnChange([this] { run(); });
  timer_.SetAt({});  // for what they hold already
}

void TwoWayCopy::run() {
  const bool uploads = pump(*client_, *relay_, hooks_.Uploaded);
  const bool downloads = pump(*relay_, *client_, hooks_.Downloaded);
  uploadEnded_ = client_->AtEnd();
  if (uploadEnded_ && uploadEnd_ == UploadEnd::Immediate && !std::exchange(uploadClosed_, true))
    relay_->CloseWrite();
  if (relay_->AtEnd() && !std::exchange(downloadEnded_, true)) client_->CloseWrite();
  if (client_->Failure() || relay_->Failure() || (uploadEnded_ && downloadEnded_)) {
    if (uploadEnded_) relay_->CloseWrite();
    return end();
  }

  const seconds before = std::exchange(patience_, patience());
  if (uploads || downloads || patience_ != before) stillSince_ = now();
  if (patience_ != before || !timer_.IsSet()) timer_.SetAt(stillSince_ + patience_);
}

// Returns whether any bytes were moved.
bool TwoWayCopy::pump(net::Stream& from, net::Stream& to, const std::function<void(std::size_t)>& moved) {
  bool any = false;
  while (const std::size_t taken = to.Write(from.Peek())) {
    from.Consume(taken);
    moved(taken);
    any = true;
  }
  return any;
}

// How long no byte may move before something is done about it.
seconds TwoWayCopy::patience() const {
  if (uploadEnded_ && !uploadClosed_) return beforeClosingUpload;
  if (uploadEnded_ || downloadEnded_) return afterOneEnd;
  return client_->Peek().empty() && relay_->Peek().empty() ? whileQuiet : whileStuck;
}

void TwoWayCopy::end() const {
  const auto ended = hooks_.Ended;  // it may destroy the copy
  ended();
}

void TwoWayCopy::check() {
  if (patience_ > seconds() && now() >= stillSince_ + patience_) {
    if (!uploadEnded_ || uploadClosed_) return end();
    relay_->CloseWrite();
    uploadClosed_ = true;
  }
  run();
}

}  // namespace servers
