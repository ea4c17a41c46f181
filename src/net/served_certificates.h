// What the certificates of servers tell their clients: which names work, until when, and whether apps accept
// them by themselves.
//
//   net::ServedCertificates certificates(SystemClock);
//   const auto own = certificates.Find("/etc/ssl/panel.pem");
//   if (own && !own->IsTrusted) ...  // apps need its hash
#pragma once

#include "base/json/fields.h"
#include "base/threads/guarded.h"
#include "base/time/time.h"

namespace net {

struct ServedCertificate {
  std::string Sha256;  // of its DER form, in lower-case hex
  std::vector<std::string> Names;  // and addresses; "*.example.com" stands for any one label before the rest
  UnixMs NotAfter = 0;
  UnixMs RenewBy = 0;  // a renewal that hasn't come by then has probably failed; 0 if unknown
  bool IsTrusted = false;  // an authority that this machine trusts vouches for it, or did until its end

  // Hashes of those that had its place before, the latest first. Known only of stored certificates.
  std::vector<std::string> Earlier;

  // Whether clients may ask for the server by this name or address.
  bool IsFor(std::string_view host) const;

  bool operator==(const ServedCertificate&) const = default;
  static std::span<const Field> Fields();
};

// Reads certificates, and those in files again once the file changes, also when a link or a renamed file has
// taken its place. Thread-safe.
class ServedCertificates {
 public:
  explicit ServedCertificates(Clock clock) : clock_(std::move(clock)) {}

  // `source` is the path of a PEM file, or PEM text. Returns nullopt if it holds no certificate that a server
  // could show.
  std::optional<ServedCertificate> Find(const std::string& source);

 private:
  struct Entry {
    std::string Version;  // tells the file from its other versions
    UnixMs ReadAt = 0;
    std::optional<ServedCertificate> Certificate;
  };

  const Clock clock_;
  Guarded<std::map<std::string, Entry>> files_;  // by path or text
};

}  // namespace net
