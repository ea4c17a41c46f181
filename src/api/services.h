// What the handlers of the API may use. The panel owns it all and outlives every request.
#pragma once

namespace db {
class Database;
}
namespace store {
class Settings;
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
  const web::Languages& Languages;
  const web::Sessions& Sessions;
  web::Hub& Hub;
};

}  // namespace api
