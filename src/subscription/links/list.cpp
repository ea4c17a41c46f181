/*
 * Writes the entries of a content as share links. GetLink picks the writer for the inbound's
 * protocol, and ListLinks calls it for each entry, appends the external links under their given
 * names and puts the info entry in front. SingleLinks and PlainBody turn that list into bare links
 * or a text body.
 */
#include "subscription/links/list.h"

#include "base/encoding/encoding.h"
#include "base/text/host_port.h"
#include "model/links/forms.h"
#include "subscription/links/protocol_links.h"
#include "subscription/links/syntax.h"

namespace subscription {
namespace {

// Telegram's links have no name.
std::vector<std::string> genMtprotoLink(const Entry& entry, Names&) {
  if (entry.Client.Secret.empty()) return {};
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints) {
    // IPv6 addresses lose their brackets here because the address is a parameter of its own, not
    // part of a host and port. An endpoint without a port is written with 0.
    const LinkParams params{{"server", std::string(WithoutBrackets(endpoint.Address))},
                            {"port", std::to_string(endpoint.Port.value_or(0))},
                            {"secret", entry.Client.Secret}};
    links.push_back(AppendQueryAndFragment("tg://proxy", params, ""));
  }
  return links;
}

using Writer = std::vector<std::string> (*)(const Entry& entry, Names& names);

constexpr std::pair<std::string_view, Writer> writers[] = {
    {"vless", GenVlessLink},         {"vmess", GenVmessLink},
    {"trojan", GenTrojanLink},       {"shadowsocks", GenShadowsocksLink},
    {"hysteria", GenHysteriaLink},   {"tuic", GenTuicLink},
    {"wireguard", GenWireguardLink}, {"amneziawg", GenAmneziaWGLink},
    {"mtproto", genMtprotoLink}};

constexpr std::string_view vmessScheme = "vmess://";

// A link that can't be decoded stays as it is.
std::string applyVmessRemark(const std::string& link, const std::string& name) {
  auto members = VmessLinkMembers(link);
  if (!members) return link;
  (*members)["ps"] = name;
  return fmt::format("{}{}", vmessScheme, Base64Encode(SortedJson(*std::move(members))));
}

std::string applyRemarkToLink(const std::string& link, const std::string& name) {
  if (name.empty()) return link;
  // Must come before the general case: a vmess link keeps its name in the member "ps" of its
  // encoded JSON, not after a "#".
  if (link.starts_with(vmessScheme)) return applyVmessRemark(link, name);
  return link.substr(0, link.find('#')) + '#' + EscapeLinkFragment(name, PathEscape);
}

ShareLink infoLink(const InfoEntry& info) {
  // Points at the app's own machine, as the entry exists only to show its name in the list of
  // servers.
  return {.Link = "socks://127.0.0.1:1080#" + UrlEncode(info.Name)};
}

}  // namespace

std::optional<std::vector<ShareLink>> ListLinks(Content& content) {
  std::vector<ShareLink> links;
  for (const Entry& entry : content.Entries) {
    std::vector<std::string> written = GetLink(entry, content.Names);
    // The blank keeps the client's place and email. It also makes the list non-empty, so a client
    // whose only inbound has no link still gets a body.
    if (written.empty()) written.emplace_back();
    for (std::string& link : written) links.push_back({std::move(link), entry.Client.Email});
  }
  for (const ExternalLink& external : content.External)
    links.push_back({applyRemarkToLink(external.Link, external.Name), external.Email});

  // Asked once all links are gathered, because the answer depends on their number.
  const bool hasInfo = content.Info.Leads(links.size());
  if (links.empty() && !hasInfo && !content.HasInactiveLink) return std::nullopt;
  if (hasInfo) links.insert(links.begin(), infoLink(content.Info));
  return links;
}

std::vector<std::string> SingleLinks(Content& content) {
  std::vector<std::string> single;
  if (auto links = ListLinks(content))
    for (ShareLink& link : *links)
      if (!link.Link.empty()) single.push_back(std::move(link.Link));
  return single;
}

std::string PlainBody(const std::vector<ShareLink>& links) {
  std::string body;
  for (const ShareLink& link : links) body.append(link.Link) += '\n';
  return body;
}

std::vector<std::string> GetLink(const Entry& entry, Names& names) {
  // Decided before the protocol, as no writer has links for this transport.
  if (entry.Inbound->Network == "xdrive") return {};
  for (const auto& [protocol, write] : writers)
    if (protocol == entry.Inbound->Row.Protocol) return write(entry, names);
  return {};
}

}  // namespace subscription
