/*
 * Serves the sponsors and their logos out of one remote JSON document, which RemoteDocuments
 * fetches and caches. GetSponsors parses the body anew on each call, so that periods are judged by
 * the present time even when the body comes from the cache. GetSponsorLogo builds on it: a logo is
 * fetched only while an active sponsor names its path, and then from the origin of the source.
 */
#include "host/sponsors.h"

#include "net/url.h"

namespace host {
namespace {

constexpr std::string_view logoFolder = "/sponsors/logo/";

// By the extension alone: the remote source must not choose the content type of the panel's response.
const char* contentTypeOf(std::string_view name) {
  if (name.ends_with(".png")) return "image/png";
  if (name.ends_with(".webp")) return "image/webp";
  if (name.ends_with(".jpg")) return "image/jpeg";
  return nullptr;
}

bool isFileName(std::string_view name) {
  // The parameter is an unsigned char because std::isalnum is undefined for negative values, which
  // a plain char may have beyond ASCII.
  return !name.starts_with('.') && std::ranges::all_of(name, [](unsigned char c) {
    return std::isalnum(c) || c == '.' || c == '-' || c == '_';
  });
}

}  // namespace

std::span<const Field> Sponsor::Fields() {
  static constexpr Field fields[] = {
      Key<&Sponsor::Name>("name"), Key<&Sponsor::Url>("url"),           Key<&Sponsor::Text>("text"),
      Key<&Sponsor::Logo>("logo"), Key<&Sponsor::StartsAt>("startsAt"), Key<&Sponsor::EndsAt>("endsAt"),
  };
  return fields;
}

std::span<const Field> SponsorList::Fields() {
  static constexpr Field fields[] = {Key<&SponsorList::Contact>("contact"),
                                     Nested<&SponsorList::Sponsors>("sponsors")};
  return fields;
}

Result<SponsorList> Sponsors::GetSponsors(const Context& context) {
  if (source_.empty()) return Fail("no source of sponsors");
  auto list = TRY(FromJson<SponsorList>(TRY(documents_.Fetch(context, source_))));
  const UnixMs now = clock_();
  // A period includes its start but not its end: with StartsAt 100 and EndsAt 200, a sponsor is
  // shown at 100 and at 199, and gone at 200.
  std::erase_if(list.Sponsors, [&](const Sponsor& sponsor) {
    return sponsor.StartsAt > now || (sponsor.EndsAt != 0 && sponsor.EndsAt <= now);
  });
  // The page links to them, so nothing but web addresses.
  for (Sponsor& sponsor : list.Sponsors) sponsor.Url = net::SanitizeHTTPURL(sponsor.Url).value_or("");
  return list;
}

Result<Logo> Sponsors::GetSponsorLogo(const Context& context, const std::string& name) {
  const char* type = contentTypeOf(name);
  const std::string path = std::string(logoFolder) + name;
  const SponsorList list = TRY(GetSponsors(context));
  const bool known = std::ranges::find(list.Sponsors, path, &Sponsor::Logo) != list.Sponsors.end();
  // All three checks come before the fetch, so that a caller can't make the panel ask the source
  // for a path of their own choice. A name with a slash fails even if the document lists it.
  if (!type || !isFileName(name) || !known) return Fail("unknown sponsor logo");
  return Logo{TRY(documents_.Fetch(context, net::OriginOf(source_) + path)), type};
}

}  // namespace host
