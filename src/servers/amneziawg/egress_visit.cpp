#include "servers/amneziawg/egress_visit.h"

#include "base/text/text.h"

namespace servers::amneziawg {
namespace {

using namespace std::chrono_literals;

constexpr auto loginTimeout = 10s;
constexpr auto dialTimeout = 10s;
constexpr auto longestTargetSilence = 120s;
constexpr std::size_t mostQuestions = 64;  // names that one association has resolved at a time

std::string targetText(const Address& target) {
  return target.Name.empty() ? net::Endpoint{target.Ip, target.Port}.Text()
                             : fmt::format("{}:{}", target.Name, target.Port);
}

// Returns null if there is no such tunnel.
const Exit* find(const EgressSources& sources, const std::string& tag) {
  const auto exit = sources.Ways.find(tag);
  return exit == sources.Ways.end() ? nullptr : &exit->second;
}

}  // namespace

// Datagrams -------------------------------------------------------------------------------------------------

Result<std::unique_ptr<EgressAssociation>> EgressAssociation::Open(EgressSources& sources, std::string tag) {
  std::unique_ptr<EgressAssociation> association(new EgressAssociation(sources, std::move(tag)));
  const auto received = [opened = association.get()](const net::Path& path, std::span<char> datagram) {
    opened->receive(path, {datagram.data(), datagram.size()});
  };
  association->socket_ =
      TRY(net::UdpSocket::Open(sources.Loop, {net::Ip::FromBytes({"\x7f\0\0\1", 4})}, {received}));
  association->socket_->ShrinkBuffers();
  return association;
}

EgressAssociation::~EgressAssociation() = default;

void EgressAssociation::receive(const net::Path& path, std::string_view datagram) {
  if (!core_) core_ = path;
  const auto unpacked = UnpackDatagram(datagram);
  if (path.Remote != core_->Remote || !unpacked) return;
  const Address& target = unpacked->Peer;
  if (target.Name.empty()) return deliver({target.Ip, target.Port}, unpacked->Payload);
  const Exit* const exit = find(sources_, tag_);
  if (exit && questions_.size() < mostQuestions) resolve(*exit, target, std::string(unpacked->Payload));
}

void EgressAssociation::resolve(const Exit& exit, const Address& target, std::string payload) {
  const std::uint64_t number = asked_++;
  const auto done = [this, number, target, payload = std::move(payload)](const Result<net::Ip>& address) {
    const auto question = std::move(questions_.extract(number).mapped());  // holds this function
    if (address) return deliver({*address, target.Port}, payload);
    sources_.Log.Warn("egress-resolve", "amneziawgnet: egress {}: resolve udp {}: {}", Quoted(tag_),
                      Quoted(target.Name), address.error().Text);
  };
  questions_[number] = exit.Names->Resolve(target.Name, done);
}

void EgressAssociation::deliver(const net::Endpoint& target, std::string_view payload) {
  Flow* const flow = findOrOpen(target);
  if (!flow) return;
  flow->Place->Touch();
  if (const auto sent = flow->Inside->Send(payload); !sent)
    sources_.Log.Warn("egress-send", "amneziawgnet: egress {}: send udp to {}: {}", Quoted(tag_),
                      target.Text(), sent.error().Text);
}

// Returns null if the target can't be reached.
EgressAssociation::Flow* EgressAssociation::findOrOpen(const net::Endpoint& target) {
  const auto known = flows_.find(target);
  if (known != flows_.end()) return &known->second;
  const Exit* const exit = find(sources_, tag_);
  if (!exit) return nullptr;
  if (!exit->Names->Reaches(target.Ip)) {
    sources_.Log.Warn("egress-dial",
                      "amneziawgnet: egress {}: dial udp {}: tunnel has no route for address family "
                      "(device addresses {})",
                      Quoted(tag_), target.Text(), exit->Names->Addresses());
    return nullptr;
  }
  const auto close = [this, target] { flows_.erase(target); };
  const auto reply = [this, target](std::string_view datagram) {
    socket_->Send(*core_, PackDatagram({.Ip = target.Ip, .Port = target.Port}, datagram));
  };
  auto inside = exit->Tunnel->Inside().ConnectUdp(
      target, longestTargetSilence, {.Received = reply, .Ended = [close](const Error&) { close(); }});
  if (!inside) {
    sources_.Log.Warn("egress-dial", "amneziawgnet: egress {}: dial udp {}: {}", Quoted(tag_), target.Text(),
                      inside.error().Text);
    return nullptr;
  }
  auto place = sources_.Limits.Enter(this, close);
  return &(flows_[target] = {std::move(place), *std::move(inside)});
}

// Connections -----------------------------------------------------------------------------------------------

EgressVisit::EgressVisit(EgressSources& sources, std::unique_ptr<net::TcpSocket> core, net::LastCall<> ended)
    : sources_(sources),
      ended_(std::move(ended)),
      visit_(sources.Password),
      core_(std::move(core)),
      timer_(sources.Loop, [this] { ended_(); }) {
  timer_.SetAt(net::Now() + loginTimeout);
  core_->OnChange([this] { proceed(); });
}

void EgressVisit::proceed() {
  if (core_->Failure() || core_->AtEnd()) return ended_();
  while (!visit_.Wanted()) {
    const SocksVisit::Step step = visit_.Receive(core_->Peek());
    core_->Consume(step.Taken);
    core_->Write(step.Answer);  // so short that it always fits
    if (step.IsOver && !visit_.Wanted()) {
      core_->CloseWrite();
      return ended_();
    }
    if (step.Taken == 0) return;
    if (visit_.Wanted()) return perform(*visit_.Wanted());
  }
  if (association_) core_->Consume(core_->Peek().size());
}

void EgressVisit::perform(const SocksVisit::Request& request) {
  timer_.Cancel();
  tag_ = request.User;
  target_ = targetText(request.Target);
  const Exit* const exit = find(sources_, tag_);
  if (!exit) return refuse(SocksReply::Refused);
  if (request.Command == SocksVisit::Command::Associate) return associate();

  const auto resolved = [this, port = request.Target.Port](const Result<net::Ip>& address) {
    if (address) return connect({*address, port});
    sources_.Log.Warn("egress-resolve", "amneziawgnet: egress {}: resolve {}: {}", Quoted(tag_), target_,
                      address.error().Text);
    refuse(SocksReply::HostUnreachable);
  };
  if (!request.Target.Name.empty()) question_ = exit->Names->Resolve(request.Target.Name, resolved);
  else if (exit->Names->Reaches(request.Target.Ip)) resolved(request.Target.Ip);
  else
    resolved(Fail("tunnel has no route for {} (device addresses {})", request.Target.Ip.Text(),
                  exit->Names->Addresses()));
}

void EgressVisit::connect(const net::Endpoint& target) {
  const Exit* const exit = find(sources_, tag_);
  if (!exit) return refuse(SocksReply::Refused);
  auto stream = exit->Tunnel->Inside().Connect(target, dialTimeout);
  if (!stream) {
    sources_.Log.Warn("egress-dial", "amneziawgnet: egress {}: dial tunnel {}: {}", Quoted(tag_),
                      target.Text(), stream.error().Text);
    return refuse(SocksReply::Failed);
  }
  tunnel_ = *std::move(stream);
  tunnel_->OnChange([this] { checkTunnel(); });
}

void EgressVisit::checkTunnel() {
  if (const auto failure = tunnel_->Failure()) {
    sources_.Log.Warn("egress-dial", "amneziawgnet: egress {}: dial tunnel {}: {}", Quoted(tag_), target_,
                      failure->Text);
    return refuse(SocksReply::Failed);
  }
  if (!tunnel_->IsConnected()) return;
  core_->Write(AnswerOf(SocksReply::Granted));
  const auto ignore = [](std::size_t) {};
  copy_ = std::make_unique<TwoWayCopy>(sources_.Loop, std::move(core_), std::move(tunnel_),
                                       TwoWayCopy::Hooks{ignore, ignore, [this] { ended_(); }},
                                       TwoWayCopy::AtOnce);
}

void EgressVisit::associate() {
  auto association = EgressAssociation::Open(sources_, tag_);
  if (!association) {
    sources_.Log.Warn("egress-bind", "amneziawgnet: egress {}: udp bind: {}", Quoted(tag_),
                      association.error().Text);
    return refuse(SocksReply::Failed);
  }
  association_ = *std::move(association);
  core_->Write(AnswerOf(SocksReply::Granted, association_->Local()));
}

void EgressVisit::refuse(SocksReply reply) {
  core_->Write(AnswerOf(reply));
  core_->CloseWrite();
  ended_();
}

}  // namespace servers::amneziawg
