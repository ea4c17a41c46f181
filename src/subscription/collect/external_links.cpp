/*
 * Lists a client's usable external links and appends them to a subscription's content.
 * AddExternalLinks first gathers the rows of active clients, then asks the sources for all
 * external subscriptions in one call, and last walks the rows again in the same order to place the
 * results.
 */
#include "subscription/collect/external_links.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"
#include "model/links/forms.h"
#include "subscription/collect/external_sources.h"

namespace subscription {
namespace {

// An expiry of 0 or less means none. Otherwise the end is exclusive: with 1000, 999 still counts
// and 1000 doesn't.
bool isBefore(UnixMs now, UnixMs expiry) { return expiry <= 0 || now < expiry; }

// Returns the name that a link carries itself, or "".
std::string linkDisplayName(std::string_view link) {
  // A vmess link has its name in the member ps, others after the #, so x#My%20Node gives My Node.
  if (link.starts_with("vmess://"))
    return Trim(FindText(VmessLinkMembers(link).value_or(json::object()), "ps"));
  const std::size_t fragment = link.find('#');
  return fragment == link.npos ? "" : Trim(UrlDecode(link.substr(fragment + 1)));
}

std::string prefixedLinkName(const std::string& name, const std::string& prefix, const std::string& email) {
  // The prefix is used untrimmed: "DE " and "A" give "DE A", and without a name the email follows
  // it.
  if (Trim(prefix).empty()) return name;
  return prefix + (name.empty() ? Trim(email) : name);
}

}  // namespace

std::vector<const ClientExternalLink*> ListedExternalLinks(const store::Subscriber& subscriber, UnixMs now) {
  std::vector<const ClientExternalLink*> listed;
  for (const ClientExternalLink& row : subscriber.ExternalLinks)
    if (row.Enable && isBefore(now, row.ExpiryTime)) listed.push_back(&row);
  return listed;
}

bool IsActive(const ClientRecord& client, UnixMs now) {
  return client.Enable && isBefore(now, client.ExpiryTime);
}

void AddExternalLinks(Content& content, const std::vector<store::Subscriber>& subscribers,
                      ExternalSources& sources, UnixMs now) {
  std::vector<std::pair<const ClientExternalLink*, std::string>> rows;  // with their clients' emails
  std::vector<ExternalSources::Wanted> wanted;
  for (const store::Subscriber& subscriber : subscribers) {
    if (!IsActive(subscriber.Record, now)) continue;
    for (const ClientExternalLink* row : ListedExternalLinks(subscriber, now)) {
      rows.emplace_back(row, subscriber.Record.Email);
      if (row->Kind == "subscription")
        wanted.push_back({Trim(row->Value), row->LastFetchAt && row->LastFetchError.empty()});
    }
  }

  const auto fetched = wanted.empty() ? std::vector<ExternalSources::Links>() : sources.Get(wanted);
  // The results stand in the order of wanted, so each subscription row must take exactly one, even
  // a null, or later rows would get the links of others.
  auto next = fetched.begin();
  content.IsPartial = std::ranges::count(fetched, nullptr) > 0;
  for (const auto& [row, email] : rows) {
    if (row->Kind == "subscription") {
      const ExternalSources::Links source = *next++;
      if (!source) continue;
      for (const std::string& link : *source)
        content.External.push_back(
            {link, prefixedLinkName(linkDisplayName(link), row->NamePrefix, email), email});
    } else if (const std::string link = Trim(row->Value); !link.empty()) {
      const std::string remark = Trim(row->Remark);
      content.External.push_back({link, remark.empty() ? linkDisplayName(link) : remark, email});
    }
  }
}

}  // namespace subscription
