/*
 * Stores external share links and subscription URLs for clients. SetExternalLinksByEmail replaces
 * a client's whole list, after normalize has checked each link, and carries over what is known
 * about fetches. That state comes from RecordExternalSubscriptionFetch, and
 * ListExternalSubscriptions sums it up by URL across clients.
 */
#include "store/clients/external_links.h"

#include "base/text/text.h"
#include "db/record.h"
#include "model/clients/rules.h"
#include "model/links/reader.h"
#include "model/meanings.h"
#include "net/http_url.h"
#include "store/directory/rows.h"

namespace store {
namespace {

bool isHTTPURL(const std::string& text) {
  const auto url = net::HttpUrl::Parse(text);
  return url && url->IsHttp() && !url->Host.empty();
}

Result<ClientExternalLink> normalize(const ExternalLinkInput& input) {
  ClientExternalLink link{.Kind = Trim(input.Kind),
                          .Value = Trim(input.Value),
                          .Remark = Trim(input.Remark),
                          .Enable = input.Enable,
                          .ExpiryTime = input.ExpiryTime,
                          .NamePrefix = input.NamePrefix};
  if (link.Kind.empty()) link.Kind = "link";
  if (link.Kind == "link") {
    // Parsing only checks the link; what is stored is the trimmed text.
    if (!ParseLink(link.Value))
      return FailAt({"value", "format"}, "unsupported or invalid share link: {}\n", link.Value);
  } else if (link.Kind != "subscription") {
    return FailAt({"kind", "oneof"}, "unknown external link kind: {}\n", link.Kind);
  } else if (!isHTTPURL(link.Value)) {
    return FailAt({"value", "format"}, "external subscription must be an http(s) URL: {}\n", link.Value);
  }
  // Only a negative time is refused here. SetExternalLinksByEmail checks the end further, because
  // it knows the one stored before.
  if (link.ExpiryTime < 0)
    return FailAt({"expiryTime", "min", "0"},
                  "external link expiryTime must be 0 (never) or a future unix millisecond timestamp: {}\n",
                  link.ExpiryTime);
  return link;
}

}  // namespace

std::span<const Field> ExternalLinkInput::Fields() {
  static constexpr Field fields[] = {
      Key<&ExternalLinkInput::Kind>("kind").Means("link or subscription; empty: link"),
      Key<&ExternalLinkInput::Value>("value"),
      Key<&ExternalLinkInput::Remark>("remark"),
      Key<&ExternalLinkInput::Enable>("enable"),
      Key<&ExternalLinkInput::ExpiryTime>("expiryTime").Means(InUnixMsOrNever),
      Key<&ExternalLinkInput::NamePrefix>("namePrefix"),
  };
  return fields;
}

Result<std::vector<ClientExternalLink>> GetExternalLinksForRecord(db::Handle& handle, std::int64_t clientId) {
  return db::Find<ClientExternalLink>(handle, "WHERE client_id = ? ORDER BY sort_index, id", clientId);
}

Result<void> SetExternalLinksByEmail(Write& write, const std::string& email,
                                     const std::vector<ExternalLinkInput>& links) {
  if (Trim(email).empty()) return Fail("client email is required\n");
  const std::int64_t clientId = TRY(GetRecordByEmail(write, email)).Id;
  std::vector<ClientExternalLink> rows;
  // Links with a blank value are skipped, so a list of blanks clears the client's links. An
  // invalid link fails here, before the old rows are deleted.
  for (const ExternalLinkInput& link : links)
    if (!Trim(link.Value).empty()) rows.push_back(TRY(normalize(link)));

  std::map<std::pair<std::string, std::string>, ClientExternalLink> stored;
  // Of stored rows with the same kind and value, the first in sort order counts.
  for (ClientExternalLink& row : TRY(GetExternalLinksForRecord(write, clientId)))
    stored.try_emplace({row.Kind, row.Value}, row);
  for (std::size_t i = 0; i < rows.size(); ++i) {
    ClientExternalLink& row = rows[i];
    row.ClientId = clientId;
    // Numbered after the blanks are gone: A, blank, B get 0 and 1 for A and B.
    row.SortIndex = static_cast<std::int64_t>(i);
    row.CreatedAt = write.Now;
    const auto old = stored.find({row.Kind, row.Value});
    TRY(CheckGivenEnd(row.ExpiryTime, old == stored.end() ? 0 : old->second.ExpiryTime));
    if (old == stored.end()) continue;
    // The rows are inserted anew, so without this a mere reordering would erase the outcome of the
    // last fetch.
    row.LastFetchAt = old->second.LastFetchAt;
    row.LastFetchError = old->second.LastFetchError;
  }
  TRY(write.Execute("DELETE FROM client_external_links WHERE client_id = ?", clientId));
  return db::InsertAll(write, rows);
}

Result<std::vector<ExternalSubscription>> ListExternalSubscriptions(db::Handle& handle) {
  std::vector<ExternalSubscription> subscriptions;
  // Clients with the same URL share one entry. MAX over 1 and 0 means at least one: with one row
  // disabled and another enabled the URL is enabled, and a single row with a fetch and no error
  // makes it delivered.
  for (auto& [url, enabled, delivered] : TRY((handle.Query<std::string, std::int64_t, std::int64_t>(
           "SELECT TRIM(value), MAX(CASE WHEN enable THEN 1 ELSE 0 END), "
           "MAX(CASE WHEN last_fetch_at > 0 AND COALESCE(last_fetch_error, '') = '' THEN 1 ELSE 0 END) "
           "FROM client_external_links WHERE kind = 'subscription' GROUP BY TRIM(value) ORDER BY 1"))))
    subscriptions.push_back({std::move(url), enabled > 0, delivered > 0});
  return subscriptions;
}

Result<void> RecordExternalSubscriptionFetch(Write& write, const std::string& url, const std::string& error) {
  // One fetch updates the rows of each client that holds this URL. An empty error makes
  // ListExternalSubscriptions report it as delivered.
  return write.Execute(
      "UPDATE client_external_links SET last_fetch_at = ?, last_fetch_error = ? "
      "WHERE kind = 'subscription' AND value = ?",
      write.Now, error, url);
}

}  // namespace store
