/*
 * Gathers what is known about a subscription into one JSON object and answers with it as a web
 * page or as plain JSON. Context builds the object from traffic, metadata, settings and links, and
 * both Html and Info take it as input. Html tries the operator's template first and otherwise puts
 * the object as a script into the built-in page, so the two show the same data.
 */
#include "subscription/serving/page.h"

#include <unordered_set>

#include "base/encoding/encoding.h"
#include "base/text/text.h"
#include "net/url.h"
#include "store/traffic/counters.h"
#include "web/base_path.h"
#include "web/shell.h"

namespace subscription {
namespace {

constexpr const char* html = "text/html; charset=utf-8";

std::string joinPathWithID(const std::string& prefix, const std::string& subId) {
  return prefix + (prefix.ends_with('/') ? "" : "/") + UrlEncode(subId);
}

json::object usageOf(const Content& content) {
  const ClientTraffic& traffic = content.Traffic;
  const std::int64_t used = store::UsedTraffic(traffic.Up, traffic.Down);
  // A total of zero or less means no limit, shown as "∞" with an empty remainder. With a limit the
  // remainder stops at zero: 12 used of 10 leaves 0, not -2.
  const bool isLimited = traffic.Total > 0;
  return {
      {"enabled", traffic.Enable},
      {"download", FormatTraffic(traffic.Down)},
      {"upload", FormatTraffic(traffic.Up)},
      {"used", FormatTraffic(used)},
      {"total", isLimited ? FormatTraffic(traffic.Total) : "∞"},
      {"remained", isLimited ? FormatTraffic(std::max<std::int64_t>(traffic.Total - used, 0)) : ""},
      {"downloadByte", traffic.Down},
      {"uploadByte", traffic.Up},
      {"totalByte", traffic.Total},
      {"expire", traffic.ExpiryTime / 1000},
      {"lastOnline", content.LastOnline},
      {"hindrance", content.Service.Hindrances.empty() ? "" : content.Service.Hindrances.front().Reason},
      {"hinderedServers", Join(content.HinderedServers, ", ")},
  };
}

// No text in it can end the script element.
std::string scriptJson(const json::object& data) {
  std::string escaped;
  for (const char c : SortedJson(data))
    if (c == '<' || c == '>' || c == '&') escaped += fmt::format("\\u{:04x}", static_cast<int>(c));
    else escaped += c;
  return escaped;
}

}  // namespace

Result<json::object> Page::Context(const Content& content, const std::vector<ShareLink>& links,
                                   const Metadata& metadata, std::string_view scheme) const {
  const AllSetting now = TRY(sources_.Settings.GetAllSetting());
  const std::string& subId = content.Owner.SubID;
  const std::string base = TRY(sources_.Settings.BuildSubURIBase(content.PublicHost, scheme));
  // A configured address replaces the server's own base and path entirely; the ID is appended to
  // either.
  const auto url = [&](const std::string& configured, const std::string& path) {
    return joinPathWithID(
        configured.empty() ? base + web::EscapeBasePath(net::NormalizeBasePath(path)) : configured, subId);
  };

  // The two lists grow together, so equal positions belong to the same link. The operator's
  // template relies on that when it pairs them.
  std::vector<std::string> lines, emails;
  for (const ShareLink& link : links) {
    // An external subscription may hold any line, and an operator's page may turn it into a hyperlink.
    if (link.Link.empty() || net::RunsScript(link.Link)) continue;
    lines.push_back(link.Link);
    emails.push_back(link.Email);
  }
  // Without links the owner's email still lets the page tell whether the client is online.
  if (emails.empty()) emails.push_back(content.Owner.Email);

  json::object context = usageOf(content);
  context.insert({
      {"sId", subId},
      {"isOnline", sources_.IsAnyOnline(emails)},
      {"subTitle", metadata.Title},
      {"subSupportUrl", metadata.SupportUrl},
      {"announce", metadata.Announce},
      {"subUpdates", now.SubUpdates},
      {"timeZone", content.Zone.Name()},
      {"datepicker", now.Datepicker.empty() ? "gregorian" : now.Datepicker},
      {"links", json::value_from(lines)},
      {"emails", json::value_from(emails)},
  });
  // Whether a format is offered, and under which path, follows the settings at the start, because
  // the server's routes were built from those. Only the external address is read anew. A disabled
  // format gets an empty string, so its key is always there.
  for (const FormatSettings& format : SubscriptionFormats())
    context[format.UrlKey] = started_.*format.Enable ? url(now.*format.Uri, started_.*format.Path) : "";
  return context;
}

web::Response Page::Html(const json::object& context) {
  // A blank request stands in for the visitor's, whose headers thus have no influence on how the
  // shell is read.
  web::Response page = web::SendFile(sources_.FrontEnd, "subpage.html", web::Request());
  if (page.Status != 200)
    return {.Status = 500, .ContentType = "text/plain; charset=utf-8", .Body = "missing embedded subpage"};

  // The folder is read for each page, so a new setting works without a restart. If Render returns
  // nothing, the built-in page below serves.
  if (const auto folder = sources_.Settings.Get<&AllSetting::SubThemeDir>().value_or(""); !folder.empty())
    if (auto own = theme_.Render(folder, context)) return {.ContentType = html, .Body = *std::move(own)};

  // A proxy may serve the page under another path, so it seeks its parts beside itself.
  constexpr const char* here = "./";
  const std::string script =
      fmt::format(R"(<script>window.TOLVI_BASE_PATH="{}";window.__SUB_PAGE_DATA__={};</script>)", here,
                  scriptJson(context));
  return {.ContentType = html, .Body = web::FillShell(page.Lasting, here, script)};
}

web::Response Page::Info(json::object context) {
  context.erase("links");
  json::array emails;
  // The empty string is there from the start, so blank emails are dropped like repeated ones: "a",
  // "", "a" becomes "a". The set holds views, which is why the context gets its new list only
  // after the loop.
  std::unordered_set<std::string_view> seen{""};
  for (const json::value& email : Elements(context, "emails"))
    if (seen.insert(email.get_string()).second) emails.push_back(email);
  context["emails"] = std::move(emails);
  return {.ContentType = "application/json; charset=utf-8", .Body = SortedJson(context)};
}

}  // namespace subscription
