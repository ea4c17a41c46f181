// What the handlers of the API may use. The panel owns it all and outlives every request.
#pragma once

#include <chrono>

#include "api/notifiers.h"

namespace db {
class Database;
}
namespace store {
class ApiTokens;
class Settings;
class SettingsPage;
class Users;
class Writer;
}  // namespace store
namespace web {
class Hub;
class Languages;
class Sessions;
}  // namespace web

namespace api {

struct Services {
  db::Database& Database;
  store::Writer& Writer;
  store::Settings& Settings;
  store::SettingsPage& SettingsPage;
  store::Users& Users;
  store::ApiTokens& ApiTokens;
  const web::Languages& Languages;
  const web::Sessions& Sessions;
  web::Hub& Hub;

  // Calls that go up. An absent one does nothing.
  api::Notifiers Notifiers = {};
  std::function<Result<void>()> RestartXray = {};  // only when its configuration changed
  std::function<void(std::chrono::milliseconds delay)> RestartPanel = {};  // returns at once
};

}  // namespace api
