// Makes Happ's encrypted links to the subscriptions of clients. Nothing is stored or sent anywhere.
// Thread-safe.
#pragma once

#include "base/threads/context.h"
#include "store/panel/settings.h"
#include "subscription/happ/encryption.h"

namespace subscription {

class HappService {
 public:
  // The app's key is read for each link, from "happ.pem" and "happ.sha256" in `keysFolder`.
  HappService(db::Database& database, const store::Settings& settings, std::string keysFolder)
      : database_(database), settings_(settings), keysFolder_(std::move(keysFolder)) {}

  // `host` is the name under which the caller reached the panel. Fails with HappSourceTooLong, or with "happ
  // link unavailable"; the reason goes to the log only.
  Result<std::string> Generate(const Context& caller, std::int64_t clientId, const std::string& host) const;

 private:
  struct Refusal;
  template <class T>
  using OrRefusal = tl::expected<T, Refusal>;

  OrRefusal<std::string> generate(const Context& caller, std::int64_t clientId,
                                  const std::string& host) const;
  OrRefusal<void> checkEnabled() const;
  OrRefusal<std::string> currentSource(std::int64_t clientId, const std::string& host) const;
  Result<std::string> encrypt(const std::string& source) const;

  db::Database& database_;
  const store::Settings& settings_;
  const std::string keysFolder_;
};

}  // namespace subscription
