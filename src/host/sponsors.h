// The panel's sponsors, for the login page. Thread-safe.
//
// The source is a JSON document with the members "contact" and "sponsors". A sponsor's "logo" is a path such
// as "/sponsors/logo/NAME", below the source's own host.
#pragma once

#include "base/json/fields.h"
#include "host/remote_documents.h"

namespace host {

struct Sponsor {
  std::string Name;
  std::string Url;
  std::string Text;
  std::string Logo;
  UnixMs StartsAt = 0;
  UnixMs EndsAt = 0;  // 0 for never

  static std::span<const Field> Fields();
};

struct SponsorList {
  std::string Contact;
  std::vector<Sponsor> Sponsors;

  static std::span<const Field> Fields();
};

struct Logo {
  std::string Image;
  std::string ContentType;
};

class Sponsors {
 public:
  // `source` is the document's URL. If it is empty, every call fails.
  Sponsors(std::string source, RemoteDocuments& documents, Clock clock)
      : source_(std::move(source)), documents_(documents), clock_(std::move(clock)) {}

  // Returns the sponsors that are active now. May wait for the source; see RemoteDocuments.
  Result<SponsorList> GetSponsors(const Context& context);

  // `name` is the file name in the logo path of an active sponsor. Other names are refused.
  Result<Logo> GetSponsorLogo(const Context& context, const std::string& name);

 private:
  const std::string source_;
  RemoteDocuments& documents_;
  const Clock clock_;
};

}  // namespace host
