#include "changes/traffic/core_traffic.h"

#include "base/logging/logger.h"
#include "core/queries.h"
#include "model/clients/emails_of.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

constexpr UnixMs onlineWindow = 20'000;

std::vector<std::string> activeInbounds(const std::vector<core::Traffic>& tags) {
  std::vector<std::string> active;
  for (const core::Traffic& traffic : tags)
    if (traffic.IsInbound && HasMoved(traffic)) active.push_back(traffic.Tag);
  return active;
}

}  // namespace

std::optional<TrafficNews> XrayTrafficJob::Run() {
  if (!sources_.Xray.IsXrayRunning()) {
    // Its last traffic may not be booked yet, and the panel's own servers serve on.
    sources_.Charge.SettleTraffic();
    sources_.Xray.Online().RefreshLocalOnline({}, {}, clock_(), 0);
    return std::nullopt;
  }
  auto traffic = sources_.Xray.GetXrayTraffic();
  sources_.Charge.SettleTraffic();
  if (!traffic) return std::nullopt;
  sources_.Report.Add(*traffic);

  TrafficNews news{.Tags = std::move(traffic->Tags), .Moved = std::move(traffic->Clients)};
  std::erase_if(news.Moved, std::not_fn(HasMoved));
  news.ActiveEmails = EmailsOf(news.Moved);
  addIdleClients(news.ActiveEmails);
  sources_.Xray.Online().RefreshLocalOnline(news.ActiveEmails, activeInbounds(news.Tags), clock_(),
                                            onlineWindow);
  return news;
}

// The charge has raised the last-online time of the clients that moved bytes; this does it for the others.
void XrayTrafficJob::addIdleClients(std::vector<std::string>& active) {
  const auto online = core::GetOnlineUsers(sources_.Xray.Latest());
  if (!online) return logger::Debug("get online users from xray api failed: {}", online.error().Text);
  if (!*online) return;
  const std::unordered_set<std::string> moved(active.begin(), active.end());
  std::vector<std::string> idle;
  for (const core::OnlineUser& user : **online)
    if (!user.Email.empty() && !moved.contains(user.Email)) idle.push_back(user.Email);
  if (idle.empty()) return;
  active.insert(active.end(), idle.begin(), idle.end());
  const auto bumped = sources_.Writer.Run([&](store::Write& write) {
    write.MustLast = false;
    return store::BumpClientsLastOnline(write, idle);
  });
  logger::WarnIfFailed(bumped, "bump last online for connected clients failed");
}

}  // namespace changes
