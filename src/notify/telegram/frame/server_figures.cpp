#include "notify/telegram/frame/server_figures.h"

#include "base/process/version.h"
#include "base/text/text.h"
#include "base/time/time_zone.h"
#include "notify/figures.h"

namespace notify::telegram {
namespace {

Html addresses(const Texts& texts) {
  const InterfaceAddresses addresses = GetInterfaceAddresses(LoopbackInterface::Include);
  if (addresses.V4.empty() && addresses.V6.empty())
    return texts("tgbot.messages.ip", {{"IP", texts.Plain("tgbot.unknown")}});
  return texts("tgbot.messages.ipv4", {{"IPv4", Join(addresses.V4, " ")}}) +
         texts("tgbot.messages.ipv6", {{"IPv6", Join(addresses.V6, " ")}});
}

Html uptime(const Texts& texts, const host::Status& status) {
  const bool isKnown = status.MetricAvailable("uptime");
  return texts("tgbot.messages.serverUpTime",
               {{"UpTime", isKnown ? std::to_string(status.Uptime / 86'400) : "—"},
                {"Unit", isKnown ? texts.Plain("tgbot.days") : ""}});
}

Html load(const Texts& texts, const host::Status& status) {
  std::vector<double> loads = status.Loads;
  loads.resize(3);
  const auto written = [&](std::size_t i) { return fmt::format("{:.2f}", loads[i]); };
  return texts("tgbot.messages.serverLoad",
               {{"Load1", written(0)}, {"Load2", written(1)}, {"Load3", written(2)}});
}

}  // namespace

Html ServerFigures(const Basics& basics, const host::Status& status) {
  const Texts& texts = basics.Texts;
  const std::int64_t sent = status.NetTraffic.Sent, received = status.NetTraffic.Recv;
  return texts("tgbot.messages.hostname", {{"Hostname", HostName()}}) +
         texts("tgbot.messages.version", {{"Version", GetPanelVersion()}}) +
         texts("tgbot.messages.xrayVersion", {{"XrayVersion", status.Xray.Version}}) + addresses(texts) +
         uptime(texts, status) + load(texts, status) +
         texts("tgbot.messages.serverMemory",
               {{"Current", FormatAmount(status.Mem.Current)}, {"Total", FormatAmount(status.Mem.Total)}}) +
         texts("tgbot.messages.onlinesCount", {{"Count", std::to_string(CountOnlineClients(basics.Xray))}}) +
         texts("tgbot.messages.tcpCount", {{"Count", std::to_string(status.TcpCount)}}) +
         texts("tgbot.messages.udpCount", {{"Count", std::to_string(status.UdpCount)}}) +
         texts("tgbot.messages.traffic", {{"Total", FormatAmount(sent + received)},
                                          {"Upload", FormatAmount(sent)},
                                          {"Download", FormatAmount(received)}}) +
         texts("tgbot.messages.xrayStatus", {{"State", status.Xray.State}});
}

std::string CurrentTime(const Basics& basics) { return basics.Texts.Time(basics.Now()); }

Html RefreshedOn(const Basics& basics) {
  return basics.Texts("tgbot.messages.refreshedOn", {{"Time", CurrentTime(basics)}});
}

}  // namespace notify::telegram
