#include "servers/mtproto/proxy/sessions.h"

namespace servers::mtproto {

Sessions::Sessions(const Config& settings, Clock now, std::unique_ptr<net::Loop> loop)
    : settings_(settings), now_(std::move(now)), loop_(std::move(loop)) {
  loop_->Call([this] { sweep_.emplace(*loop_, [this] { endUnwelcome(); }); });
}

Result<std::unique_ptr<Sessions>> Sessions::Start(const Config& settings, Clock now) {
  auto loop = TRY(net::Loop::Start("mtproto-clients"));
  return std::unique_ptr<Sessions>(new Sessions(settings, std::move(now), std::move(loop)));
}

Sessions::~Sessions() {
  loop_->Call([this] {
    all_.clear();
    sweep_.reset();
  });
}

void Sessions::Begin(Descriptor connection, ClientPtr client, std::string answer) {
  loop_->Post([this, connection = std::move(connection), client = std::move(client),
               answer = std::move(answer)]() mutable {
    if (auto stream = net::TcpSocket::Take(*loop_, std::move(connection)))
      begin(*std::move(stream), std::move(client), std::move(answer));
  });
}

void Sessions::begin(std::unique_ptr<net::Stream> connection, ClientPtr client, std::string answer) {
  const auto place = all_.emplace(all_.end());
  *place = std::make_unique<Session>(
      Session::Sources{.Loop = *loop_, .Settings = settings_, .Served = served_}, std::move(connection),
      std::move(client), std::move(answer),
      Session::Hooks{.UsedUp = [this] { sweep_->SetAt({}); }, .Ended = [this, place] { all_.erase(place); }});
}

void Sessions::EndUnwelcome() {
  loop_->Call([this] { endUnwelcome(); });
}

void Sessions::Settle() {
  loop_->Call([] {});
}

void Sessions::endUnwelcome() {
  all_.remove_if([now = now_()](const auto& session) { return !session->Client().MayConnect(now); });
}

}  // namespace servers::mtproto
