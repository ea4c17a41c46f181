#include "notify/telegram/clients/client_card.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "model/clients/emails_of.h"
#include "model/traffic/renewal.h"
#include "notify/figures.h"
#include "store/views/bots.h"
#include "store/views/overview.h"

namespace notify::telegram {
namespace {

constexpr std::int64_t minute = 60, hour = 60 * minute, day = 24 * hour;  // in seconds

using Remarks = std::unordered_map<std::int64_t, std::string>;

Result<void> describeClients(const Basics& basics, const std::vector<std::string>& emails, CardFacts& facts) {
  auto services = TRY(basics.Hindrances.ServicesOf(emails));
  for (const auto& [email, client] : TRY(store::GetCardDetails(basics.Database, emails)))
    facts.Clients[email] = {.IsEnabled = client.Enable,
                            .Inbounds = DescribeInbounds(facts.Remarks, client.InboundIds),
                            .Service = std::move(services[email])};
  return {};
}

std::string yesOrNo(const Texts& texts, bool is) {
  return texts.Plain(is ? "tgbot.messages.yes" : "tgbot.messages.no");
}

std::string counted(const Texts& texts, std::int64_t count, std::string_view unit) {
  return fmt::format("{} {}", count, texts.Plain(unit));
}

std::string remaining(const Texts& texts, std::int64_t seconds) {
  std::string text;
  if (seconds >= day) text += counted(texts, seconds / day, "tgbot.days") + " ";
  if (seconds % day >= hour) text += counted(texts, seconds % day / hour, "tgbot.hours") + " ";
  if (seconds % hour >= minute) text += counted(texts, seconds % hour / minute, "tgbot.minutes");
  return text;
}

Html expiryLine(const Texts& texts, const ClientTraffic& client, UnixMs now) {
  const auto on = [&](const std::string& time) { return texts("tgbot.messages.expire", {{"Time", time}}); };
  const auto in = [&](const std::string& time) { return texts("tgbot.messages.expireIn", {{"Time", time}}); };
  if (client.ExpiryTime == 0) return on(texts.Plain("tgbot.unlimited"));
  if (client.ExpiryTime < 0) {
    const auto [count, unit] = InLargestUnit(-client.ExpiryTime);
    return in(counted(texts, count, unit));
  }
  const std::int64_t left = client.ExpiryTime / 1000 - now / 1000;
  if (left < hour && client.Enable)
    return in(counted(texts, std::max<std::int64_t>(left, 0) / minute, "tgbot.minutes"));
  if (left <= 2 * day && client.Enable) return in(counted(texts, left / hour, "tgbot.hours"));
  const std::string date = texts.Time(client.ExpiryTime);
  return on(left > 0 ? fmt::format("{} ({})", date, remaining(texts, left)) : date);
}

std::vector<std::string> hindrancesOf(const Texts& texts, const CardFacts& facts,
                                      const ClientService& service) {
  std::vector<std::string> hindrances;
  for (const Hindrance& one : service.Hindrances) {
    const std::string where = DescribeInbounds(facts.Remarks, one.Inbounds);
    hindrances.push_back(texts.Plain("hindrance." + one.Reason) + (where.empty() ? "" : ": ") + where);
  }
  return hindrances;
}

bool isOfServers(const Hindrance& one) {
  constexpr std::string_view reasons[] = {Hindrance::InboundOff, Hindrance::CoreStopped,
                                          Hindrance::ServerAway, Hindrance::LeftOut};
  return std::ranges::count(reasons, one.Reason) > 0;
}

// The client needn't know what is wrong with his servers, but whether he has others.
std::string serverAdvice(const Texts& texts, const CardFacts& facts, const ClientService& service) {
  if (!service.IsServed) return texts.Plain("advice.server");
  std::vector<std::int64_t> broken;
  for (const Hindrance& one : service.Hindrances)
    if (isOfServers(one)) broken.insert(broken.end(), one.Inbounds.begin(), one.Inbounds.end());
  return texts.Plain("advice.servers", {{"Names", DescribeInbounds(facts.Remarks, broken)}});
}

std::vector<std::string> adviceFor(const Texts& texts, const CardFacts& facts, const ClientService& service) {
  std::vector<std::string> advice;
  for (const Hindrance& one : service.Hindrances)
    if (!isOfServers(one)) advice.push_back(texts.Plain("advice." + one.Reason));
  if (std::ranges::any_of(service.Hindrances, isOfServers))
    advice.insert(advice.begin(), serverAdvice(texts, facts, service));
  return advice;
}

// A renewal also lets in whom the operator has switched off.
bool comesBack(const ClientService& service, const ClientTraffic& client) {
  const auto isOff = [](const Hindrance& one) { return one.Reason == Hindrance::Off; };
  return std::ranges::any_of(service.Hindrances, isOff) && client.ExpiryTime > 0 && HasRenewalsLeft(client);
}

Html onlineLines(const Texts& texts, const CardFacts& facts, const ClientTraffic& client) {
  const bool isOnline = facts.Online.contains(client.Email);
  Html lines =
      texts("tgbot.messages.online", {{"Status", texts.Plain(isOnline ? "tgbot.online" : "tgbot.offline")}});
  if (!isOnline && client.LastOnline > 0)
    lines += texts("tgbot.messages.lastOnline", {{"Time", texts.Time(client.LastOnline)}});
  return lines;
}

Html trafficLines(const Texts& texts, const ClientTraffic& client) {
  const std::string quota = client.Total == 0 ? texts.Plain("tgbot.unlimited") : FormatAmount(client.Total);
  return texts("tgbot.messages.upload", {{"Upload", FormatAmount(client.Up)}}) +
         texts("tgbot.messages.download", {{"Download", FormatAmount(client.Down)}}) +
         texts("tgbot.messages.total", {{"UpDown", FormatAmount(client.Up + client.Down)}, {"Total", quota}});
}

}  // namespace

Html InboundsLine(const Texts& texts, const std::string& names) {
  return Html(fmt::format("🔗 {}: {}\r\n", texts.Plain("tgbot.inbounds"), names));
}

std::string DescribeInbounds(const Remarks& remarks, const std::vector<std::int64_t>& ids) {
  std::vector<std::string> names;
  for (const std::int64_t id : ids) {
    const auto found = remarks.find(id);
    const bool hasRemark = found != remarks.end() && !found->second.empty();
    names.push_back(hasRemark ? found->second : fmt::format("#{}", id));
  }
  return Join(names, ", ");
}

void AddCardFacts(const Basics& basics, const std::vector<ClientTraffic>& clients, CardFacts& facts) {
  logger::WarnIfFailed(describeClients(basics, EmailsOf(clients), facts),
                       "Cannot read the clients for their cards");
}

CardFacts LoadCardFacts(const Basics& basics, const std::vector<ClientTraffic>& clients) {
  CardFacts facts{.Now = basics.Now()};
  if (auto remarks = store::GetInboundRemarks(basics.Database)) facts.Remarks = *std::move(remarks);
  else logger::Warning("Cannot read the inbounds for the cards: {}", remarks.error().Text);
  if (!clients.empty()) AddCardFacts(basics, clients, facts);
  if (basics.Xray.IsXrayRunning())
    for (std::string& email : basics.Xray.Online().GetOnlineClients()) facts.Online.insert(std::move(email));
  return facts;
}

Html ClientCard(const Texts& texts, const CardFacts& facts, const ClientTraffic& client,
                const CardLines& lines) {
  const auto known = facts.Clients.find(client.Email);
  const bool isKnown = known != facts.Clients.end();
  Html card = texts("tgbot.messages.email", {{"Email", client.Email}});
  if (isKnown && !known->second.Inbounds.empty()) card += InboundsLine(texts, known->second.Inbounds);
  const ClientService service = isKnown ? known->second.Service : ClientService();
  const auto told = lines.Advice ? adviceFor(texts, facts, service) : hindrancesOf(texts, facts, service);
  for (const std::string& one : told)
    card += Html(fmt::format("{} {}\r\n", service.IsServed ? "⚠️" : "⛔", one));
  if (!lines.Advice && comesBack(service, client))
    card += texts("tgbot.messages.comesBack", {{"Time", texts.Time(client.ExpiryTime)}});
  if (lines.Enabled && told.empty())
    card += texts("tgbot.messages.enabled", {{"Enable", isKnown ? yesOrNo(texts, known->second.IsEnabled)
                                                                : texts.Plain("tgbot.wentWrong")}});
  if (lines.Online) card += onlineLines(texts, facts, client);
  if (lines.Active && told.empty())
    card += texts("tgbot.messages.active", {{"Enable", yesOrNo(texts, client.Enable)}});
  if (lines.Expiry) card += expiryLine(texts, client, facts.Now);
  if (lines.Traffic) card += trafficLines(texts, client);
  if (lines.Refreshed) card += texts("tgbot.messages.refreshedOn", {{"Time", texts.Time(facts.Now)}});
  return card;
}

}  // namespace notify::telegram
